/*
 * Turns the words of a prompt and the music around it into parts for the offline renderer.
 * soundMeant reads the prompt first: drums go to drumBeat, while any other sound starts from a
 * preset patch that the words then colour. That patch plays a noise, a single given note, a held
 * chord or a phrase of whole bars, whichever fits first. Times are in seconds throughout, and
 * pitches count semitones.
 */
import { SCALES } from "@corvane/agent-contracts";
import {
  copySynthFactoryPresetPatch,
  DEFAULT_SYNTH_PATCH,
  mergeSynthPatch,
  SYNTH_FACTORY_BASS_SUB_ID,
  SYNTH_FACTORY_FX_NOISE_ID,
  SYNTH_FACTORY_KEYS_POLY_ID,
  SYNTH_FACTORY_LEAD_DETUNED_ID,
  SYNTH_FACTORY_PAD_WIDE_ID,
  SYNTH_FACTORY_PLUCK_FILTER_ID,
  type SynthPatch,
  type SynthPatchUpdate,
} from "@corvane/sound-catalog";
import type { Part } from "./offlineRenderer.ts";
import { type Category, type Drum, soundMeant } from "./soundMeant.ts";
import { type SynthNote, synthPart } from "./synthPart.ts";

/** A sound for words: the words choose the patch, and the music around it the notes. */
export interface WantedSound {
  readonly prompt: string;
  /**
   * Goes before what the prompt names: with a category given, even the word "kick" makes no drum
   * part.
   */
  readonly category?: Category;
  readonly seconds: number;
  /** A single note of this pitch; without one, a phrase that fits the music. */
  readonly note?: number;
  readonly tempoBpm: number;
  /**
   * Counted in quarter notes, so 6/8 has 3 and 7/8 has 3.5; twice this is the number of eighths in
   * a bar.
   */
  readonly beatsPerBar: number;
  /** In 6/8 and the like, a felt beat has three. */
  readonly eighthsPerFeltBeat: 2 | 3;
  /** Such as "F# minor". */
  readonly key?: string;
  /** From 0 to 1: the same words give another phrase. */
  readonly chance: number;
}

const PRESETS: Readonly<Record<Category, string>> = {
  bass: SYNTH_FACTORY_BASS_SUB_ID,
  lead: SYNTH_FACTORY_LEAD_DETUNED_ID,
  pad: SYNTH_FACTORY_PAD_WIDE_ID,
  pluck: SYNTH_FACTORY_PLUCK_FILTER_ID,
  keys: SYNTH_FACTORY_KEYS_POLY_ID,
  fx: SYNTH_FACTORY_FX_NOISE_ID,
};
/**
 * The C from which a phrase counts its key: F# on a bass is 36 + 6 = 42.
 */
const CATEGORY_NOTES: Readonly<Record<Category, number>> = {
  bass: 36,
  lead: 72,
  pad: 60,
  pluck: 60,
  keys: 60,
  fx: 60,
};

/**
 * Applied from top to bottom, so in a "warm bright pad" the 9000 Hz cutoff comes after the 900 Hz
 * one. Parts of words count as well: "swelling" is slow.
 */
const COLOURS: readonly (readonly [RegExp, SynthPatchUpdate])[] = [
  [/dark|warm|soft|mellow|muffled|lo-?fi/i, { filter: { enabled: true, cutoffHz: 900 } }],
  [/bright|sharp|crisp|airy|glass/i, { filter: { enabled: true, cutoffHz: 9000 } }],
  [/wide|huge|thick|lush|super/i, { oscA: { unison: { voices: 4, detuneCents: 16, spread: 0.8 } } }],
  [/noisy|dusty|breath|grit|dirty/i, { noise: { enabled: true, level: 0.12 } }],
  [/slow|swell|evolving|gentle/i, { amp: { envelope: { attackMs: 700 } } }],
  [/short|tight|staccato|punchy/i, { amp: { envelope: { decayMs: 180, sustain: 0, releaseMs: 80 } } }],
];

export function composeSound(wanted: WantedSound): Part[] {
  const { seconds, note, chance } = wanted;
  const meant = soundMeant(wanted.prompt);
  const category = wanted.category ?? meant.sound;
  // "A snare hit on every second beat" speaks of a hit, but "every" makes it a pattern.
  const isSingle = meant.is("single") && !meant.is("repeated");
  if (typeof category !== "string") return drumBeat(wanted, category, isSingle);
  // Tests the prompt without its unwanted things, so "a pad, no noisy drums" adds no noise to the
  // pad.
  const patch = COLOURS.filter(([words]) => words.test(meant.wanted)).reduce(
    (made, [, colour]) => mergeSynthPatch(made, colour),
    copySynthFactoryPresetPatch(PRESETS[category]),
  );
  const isRising = meant.is("rising");
  // Rising goes before struck, so "a riser into an impact" grows and doesn't die away.
  const isStruck = !isRising && meant.is("struck");
  // An effect that neither rises nor is struck becomes a plain pitched note when a note is given.
  if (category === "fx" && (isRising || isStruck || note === undefined)) {
    if (!isStruck) return [noise(patch, seconds, isRising)];
    const dying = mergeSynthPatch(patch, { amp: { envelope: { attackMs: 1, decayMs: 1500, sustain: 0 } } });
    // An impact gets a low boom under its noise; a crash or cymbal stays noise alone.
    return [noise(dying, seconds, false), ...(meant.is("cymbal") ? [] : [boom(seconds)])];
  }
  // The note ends after four fifths of the time, 1.6 s of 2 s, which gives its release room to
  // sound.
  if (note !== undefined) return [synthPart(patch, [{ pitch: note, startSeconds: 0, seconds: seconds * 0.8 }])];
  // An empty list means that nothing is held, and phrase then writes bars of notes.
  const held = meant.is("drone") ? FIFTH : isSingle ? (meant.is("chord") ? TRIAD : ROOT) : [];
  // Chance must stay below 1: 0.3 picks progression 1 and 0.99 picks 3, but 1 would point past the
  // last.
  return [synthPart(patch, phrase(wanted, category, held, Math.floor(chance * PROGRESSIONS.length)))];
}

/** One sound over the whole length: noise has no chords, and doesn't begin anew with each bar. */
function noise(patch: SynthPatch, seconds: number, isRising: boolean): Part {
  const held = mergeSynthPatch(patch, { oscA: { enabled: false } });
  // Half a turn of the wave, from its lowest point to its highest: envelopes end after five seconds.
  const rising = mergeSynthPatch(held, {
    amp: { envelope: { sustain: 1 } },
    noise: { level: 0.5 },
    lfo1: { enabled: true, rateMode: "free", waveform: "sine", rateHz: 0.5 / seconds, phaseDeg: 270, fadeInMs: 0 },
    modMatrix: [
      { source: "env2", target: "filterCutoff", depth: 0 },
      { source: "lfo1", target: "filterCutoff", depth: 0.2 },
      { source: "lfo1", target: "noiseLevel", depth: 0.49 },
    ],
  });
  // One note spans the whole length, so the wave gets through just its rising half: for 20 seconds
  // the rate is 0.025 Hz, a turn of 40 seconds.
  return synthPart(isRising ? rising : held, [{ pitch: 60, startSeconds: 0, seconds }]);
}

/**
 * KICK is defined further down, which works because it is read only when this is called.
 */
const boom = (seconds: number): Part =>
  synthPart(mergeSynthPatch(KICK, { amp: { envelope: { decayMs: 1500 } } }), [{ pitch: 33, startSeconds: 0, seconds }]);

const MAJOR = [0, 2, 4, 5, 7, 9, 11];
const MINOR = [0, 2, 3, 5, 7, 8, 10];
const NOTES = ["C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"];
/**
 * NOTES knows the black keys by their sharps only, so flats are translated before the lookup.
 */
const FLATS: Readonly<Record<string, string>> = { Db: "C#", Eb: "D#", Gb: "F#", Ab: "G#", Bb: "A#" };
/** By steps of the scale, a chord a bar. */
const PROGRESSIONS = [
  [0, 5, 3, 4],
  [0, 3, 5, 4],
  [0, 4, 5, 3],
  [0, 2, 3, 4],
];

/** What is held from beginning to end, by steps of the scale too. */
const ROOT = [0];
const FIFTH = [0, 4];
const TRIAD = [0, 2, 4];

function phrase(
  { tempoBpm, beatsPerBar, eighthsPerFeltBeat, key = "", seconds }: WantedSound,
  category: Category,
  held: readonly number[],
  choice: number,
): SynthNote[] {
  const beat = 60 / tempoBpm;
  // A black key has both of its names in a song's settings, as in "F#/G♭ Minor".
  const [, name = "A", quality = ""] = /^([A-G](?:#|b)?)(?:\/\S+)?\s*(.*)$/.exec(key.trim()) ?? [];
  // Must have seven notes, since pitch counts in sevens. This lookup goes before the test for a
  // leading "m", by which "Mixolydian" would pass for minor.
  const seven = SCALES.find(({ name, intervals }) => intervals.length === 7 && name === quality)?.intervals;
  // No key at all gives A minor; a bare "C" gives C major.
  const scale = seven ?? (/^(m(?!aj)|blues)/i.test(quality) || key === "" ? MINOR : MAJOR);
  const root = CATEGORY_NOTES[category] + NOTES.indexOf(FLATS[name] ?? name) - (category === "lead" ? 12 : 0);
  // Steps past the seventh go on an octave higher: step 9 is the scale's step 2 plus 12 semitones.
  const pitch = (step: number) => root + scale[step % 7] + 12 * Math.floor(step / 7);
  if (held.length > 0) return held.map((step) => ({ pitch: pitch(step), startSeconds: 0, seconds }));
  // Rounded up, so the last bar may be cut short: 5 seconds of 2-second bars make 3, and the
  // filter at the end drops the notes that would start too late.
  const bars = Math.ceil(seconds / (beat * beatsPerBar));
  return Array.from({ length: bars }, (_, bar) => {
    const step = PROGRESSIONS[choice][bar % 4];
    const start = bar * beatsPerBar * beat;
    if (category === "pad" || category === "keys") {
      // Stops just short of the bar, after 3.88 s of 4 s, so that one chord ends before the next
      // begins.
      const held = beatsPerBar * beat * 0.97;
      return TRIAD.map((third) => ({
        pitch: pitch(step + third),
        startSeconds: start,
        seconds: held,
        velocity: 85,
      }));
    }
    // The bass stays on the chord's root while other sounds run up and down the chord; the run
    // starts anew with each bar.
    return Array.from({ length: beatsPerBar * 2 }, (_, eighth) => ({
      pitch: category === "bass" ? pitch(step) : pitch(step + [0, 2, 4, 7, 4, 2][eighth % 6]),
      startSeconds: start + (eighth * beat) / 2,
      seconds: beat * 0.42,
      velocity: eighth % eighthsPerFeltBeat === 0 ? 105 : 80,
    }));
  })
    .flat()
    .filter(({ startSeconds }) => startSeconds < seconds);
}

/**
 * The envelopes come after the spread, so an `amp` or `env2` in the change would be lost.
 */
const struck = (change: SynthPatchUpdate, decayMs: number): SynthPatch =>
  mergeSynthPatch(DEFAULT_SYNTH_PATCH, {
    ...change,
    amp: { envelope: { attackMs: 1, decayMs, sustain: 0, releaseMs: 40 } },
    env2: { envelope: { attackMs: 0, decayMs: 60, sustain: 0, releaseMs: 20 } },
  });

/**
 * The second envelope bends the pitch, which drops within the first 60 ms of the hit.
 */
const KICK = struck({ modMatrix: [{ source: "env2", target: "oscAPitch", depth: 1 }], masterLevel: 0.5 }, 260);
const SNARE = struck({ noise: { enabled: true, level: 0.7 }, oscA: { level: 0.3 }, masterLevel: 0.25 }, 160);
const HAT = struck(
  {
    oscA: { enabled: false },
    noise: { enabled: true, level: 0.6 },
    filter: { enabled: true, mode: "highpass", cutoffHz: 7000 },
    masterLevel: 0.15,
  },
  45,
);

function drumBeat(
  { seconds, tempoBpm, beatsPerBar, eighthsPerFeltBeat: felt, chance }: WantedSound,
  drums: ReadonlySet<Drum>,
  isSingle: boolean,
): Part[] {
  const beat = 60 / tempoBpm;
  // What is shorter than a bar might end before its first hit.
  const isOneHit = drums.size === 1 && (seconds < 0.99 * beat * beatsPerBar || isSingle);
  // The pattern gets the eighth's place within its bar. A lone hit skips the pattern and takes
  // eighth 0, since a snare's own pattern would begin later.
  const hits = (pitch: number, isHit: (eighth: number) => boolean) =>
    Array.from({ length: Math.ceil((seconds / beat) * 2) }, (_, eighth) => eighth)
      .filter((eighth) => (isOneHit ? eighth === 0 : isHit(eighth % (beatsPerBar * 2))))
      .map((eighth) => ({
        pitch,
        startSeconds: (eighth * beat) / 2,
        seconds: 0.2,
        velocity: eighth % felt === 0 ? 110 : 85,
      }))
      .filter(({ startSeconds }) => startSeconds < seconds);
  // In 4/4 the kick falls on the eighths 0, 4 and 5, or 0, 3 and 4 from a chance of 0.5 on. In 6/8
  // the bar ends before eighth 6, which leaves 0 and either 5 or 2.
  const offbeat = chance < 0.5 ? 5 : felt === 3 ? 2 : 3;
  const parts: Record<Drum, Part> = {
    kick: synthPart(
      KICK,
      hits(33, (eighth) => eighth === 0 || eighth === 2 * felt || eighth === offbeat),
    ),
    snare: synthPart(
      SNARE,
      hits(55, (eighth) => eighth % (2 * felt) === felt),
    ),
    hat: synthPart(
      HAT,
      hits(60, () => true),
    ),
  };
  // Parts come in the order in which the set holds the drums.
  return Array.from(drums, (drum) => parts[drum]);
}

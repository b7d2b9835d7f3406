/*
 * Turns a preset of the sound bank into the flat list of samples that the manifest holds. Each
 * zone of the preset is paired with the zones of its instrument, and a pair counts only where
 * their keys and velocities overlap. That overlap is cut into steps where one value would be too
 * coarse, and each step becomes one sample, with its generators worked out for a note at the
 * step's middle. Values equal to the sampler's usual ones are mostly left out.
 */
import { type BasicPreset, type BasicSample, GeneratorTypes } from "spessasynth_core";
import { OPEN_CENTS, sampleMotion } from "./sampleMotion.ts";
import { generatorValue, type PlayedNote, unplayedValue, velocityDepth, type ZonePair } from "./zoneGenerators.ts";

/** One sample of an instrument as the studio's sampler reads it: everything about it lies side by side. */
export interface ManifestSample {
  readonly path: string;
  readonly presetId: string;
  readonly noteName: string;
  readonly midiNote: number;
  readonly keyLow: number;
  readonly keyHigh: number;
  readonly velocityLow: number;
  readonly velocityHigh: number;
  readonly sampleRate?: number;
  /**
   * The four loop fields are either all there or all missing.
   */
  readonly loopMode?: "forward";
  readonly loopSource?: "sf2";
  readonly loopStartFrame?: number;
  readonly loopEndFrame?: number;
  /** The generators, by their names in the manifest. */
  readonly [generator: string]: unknown;
}

interface Range {
  readonly min: number;
  readonly max: number;
}

/** What follows the velocity or the key is written as steps, since the manifest has one value a sample. */
const VELOCITY_STEP = 32;
const KEY_STEP = 6;
/**
 * Measures the filter's cents as well as the envelope's timecents; in both, 1200 is a doubling, so
 * 1000 is a factor of about 1.78.
 */
const AUDIBLE_CENTS = 1000;
/** Players take only this part of an attenuation, but all that follows the key. */
const HEARD_ATTENUATION = 0.4;
const NOTE_NAMES = ["C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"];

/**
 * Key 60 gives "C4" and key 0 gives "C-1".
 */
export const noteName = (key: number): string => `${NOTE_NAMES[key % 12]}${Math.floor(key / 12) - 1}`;

export function presetSamples(
  preset: BasicPreset,
  presetId: string,
  pathOf: (sample: BasicSample) => string,
): ManifestSample[] {
  return preset.zones.flatMap((presetZone) => {
    const { instrument } = presetZone;
    return instrument.zones.flatMap((zone) => {
      const keys = shared(presetZone.keyRange, zone.keyRange);
      const velocities = shared(presetZone.velRange, zone.velRange);
      if (!keys || !velocities) return [];
      const zones: ZonePair = { preset: [preset.globalZone, presetZone], instrument: [instrument.globalZone, zone] };
      // Every key step meets every velocity step: 2 and 4 make 8 samples, which share one file.
      // The steps don't overlap, so a note finds just one of them in a pair of zones.
      const steps = keySteps(zones, keys).flatMap((key) =>
        velocitySteps(zones, velocities).map((velocity) => ({ key, velocity })),
      );
      return steps.map(({ key, velocity }) => {
        const note = { key: middleOf(key), velocity: middleOf(velocity) };
        return {
          path: pathOf(zone.sample),
          presetId,
          keyLow: key.min,
          keyHigh: key.max,
          velocityLow: velocity.min,
          velocityHigh: velocity.max,
          ...pitchAndLoop(zones, zone.sample, note),
          ...sound(zones, note),
        };
      });
    });
  });
}

/** A range of −1 means "from 0". */
function shared(one: Range, other: Range): Range | undefined {
  // Both ends belong to a range: −1 to 127 and 36 to 60 share 36 to 60, while 0 to 59 and 60 to
  // 127 share nothing.
  const [min, max] = [Math.max(0, one.min, other.min), Math.min(one.max, other.max)];
  return min <= max ? { min, max } : undefined;
}

const middleOf = ({ min, max }: Range): number => Math.round((min + max) / 2);

function velocitySteps(zones: ZonePair, velocities: Range): Range[] {
  const depth =
    (velocityDepth(zones, GeneratorTypes.initialFilterFc) ?? 0) +
    (velocityDepth(zones, GeneratorTypes.modEnvToFilterFc) ?? 0);
  // With a depth of 2400 cents, velocities 0 to 127 become four steps of 32.
  return depth < AUDIBLE_CENTS ? [velocities] : divided(velocities, VELOCITY_STEP);
}

function keySteps(zones: ZonePair, keys: Range): Range[] {
  const perKey = Math.max(
    Math.abs(unplayedValue(zones, GeneratorTypes.keyNumToVolEnvHold)),
    Math.abs(unplayedValue(zones, GeneratorTypes.keyNumToVolEnvDecay)),
  );
  // What counts is the difference between the outermost keys: 50 timecents a key over 48 to 59
  // make 550, which stays one step, but over 0 to 127 they make 6350.
  return perKey * (keys.max - keys.min) < AUDIBLE_CENTS ? [keys] : divided(keys, KEY_STEP);
}

function divided({ min, max }: Range, longest: number): Range[] {
  const count = Math.ceil((max - min + 1) / longest);
  // Each step ends right before the next begins, so rounding leaves no gap. Keys 0 to 127 in steps
  // of at most 6 make 22, beginning with 0 to 5, 6 to 11 and 12 to 16.
  const at = (step: number) => min + Math.round(((max - min + 1) * step) / count);
  return Array.from({ length: count }, (_, step) => ({ min: at(step), max: at(step + 1) - 1 }));
}

function pitchAndLoop(zones: ZonePair, sample: BasicSample, note: PlayedNote) {
  const value = (name: keyof typeof GeneratorTypes) => generatorValue(zones, GeneratorTypes[name], note);
  const root = value("overridingRootKey");
  // Key 0 is a valid root, so only a negative value falls back to the sample's own key.
  const midiNote = root >= 0 ? root : sample.originalKey;
  const fineTune = value("fineTune") + sample.pitchCorrection;
  // Mode 3, which loops until the key is released, has this bit too and is written like mode 1.
  const isLooped = (value("sampleModes") & 1) === 1;
  // A coarse offset counts 32768 frames: a loop start of 1000 with offset 20 and coarse offset 1
  // lies at 33788.
  return {
    midiNote,
    noteName: noteName(midiNote),
    sampleRate: sample.sampleRate,
    ...(isLooped && {
      loopMode: "forward" as const,
      loopSource: "sf2" as const,
      loopStartFrame: sample.loopStart + value("startloopAddrsOffset") + 32768 * value("startloopAddrsCoarseOffset"),
      loopEndFrame: sample.loopEnd + value("endloopAddrsOffset") + 32768 * value("endloopAddrsCoarseOffset"),
    }),
    // Layers of one sample begin at different places, or they would add up to one loud one.
    ...given({ startFrame: value("startAddrsOffset") + 32768 * value("startAddrsCoarseOffset") }, 0),
    ...given({ coarseTune: value("coarseTune"), fineTune }, 0),
    ...given({ scaleTuning: value("scaleTuning") }, 100),
  };
}

function sound(zones: ZonePair, note: PlayedNote) {
  const value = (name: keyof typeof GeneratorTypes) => generatorValue(zones, GeneratorTypes[name], note);
  // Key 60 keeps the time as it is. At key 72, −1200 with 100 a key becomes −2400: a quarter of a
  // second instead of half of one.
  const followKey = (time: number, name: "keyNumToVolEnvHold" | "keyNumToVolEnvDecay") =>
    time + (60 - note.key) * value(name);
  const velocityAttenuation = velocityDepth(zones, GeneratorTypes.initialAttenuation);
  const { cutoff, generators } = sampleMotion(value, note.key);
  // A filter that begins fully open still needs its cutoff written if something moves it,
  // downwards too.
  const isFilterMoved = [generators.modEnvToFilter, generators.modLfoToFilter].some((cents) => cents);
  return {
    ...given(
      {
        initialAttenuation: loudestAttenuation(zones, note),
        pan: Math.min(1, Math.max(-1, value("pan") / 500)),
        exclusiveClass: value("exclusiveClass"),
        volEnvSustain: value("sustainVolEnv"),
        reverbSend: value("reverbEffectsSend") / 10,
        chorusSend: value("chorusEffectsSend") / 10,
      },
      0,
    ),
    ...given(
      {
        volEnvDelay: value("delayVolEnv"),
        volEnvAttack: value("attackVolEnv"),
        volEnvHold: followKey(value("holdVolEnv"), "keyNumToVolEnvHold"),
        volEnvDecay: followKey(value("decayVolEnv"), "keyNumToVolEnvDecay"),
      },
      -12000,
    ),
    // Without one the sampler takes a whole second.
    volEnvRelease: rounded(value("releaseVolEnv")),
    ...(velocityAttenuation !== undefined && { velocityDepth: velocityAttenuation }),
    ...generators,
    ...((cutoff < OPEN_CENTS || isFilterMoved) && { filterCutoffHz: rounded(8.176 * 2 ** (cutoff / 1200)) }),
    // It makes the sound quieter also where the filter is open.
    filterQDb: rounded(Math.max(0, value("initialFilterQ")) / 10),
  };
}

/** Of the hardest note: what its velocity takes off, the sampler knows by itself. */
function loudestAttenuation(zones: ZonePair, { key }: PlayedNote): number {
  const type = GeneratorTypes.initialAttenuation;
  const own = unplayedValue(zones, type);
  // The key's part is divided by what players will multiply it with. If 100 becomes 120 by the
  // key, 150 is written, of which they take 60: 40 of the zone's own and the key's full 20.
  const byKey = generatorValue(zones, type, { key, velocity: 127 }) - own;
  return own + byKey / HEARD_ATTENUATION;
}

/** The values that differ from what the sampler takes by itself. */
function given(values: Record<string, number>, usual: number): Record<string, number> {
  // Rounded before it is compared, so 0.004 counts as 0 and is left out. A reader has to fill in
  // the same usual value, as samplerPart does with 100 for scaleTuning.
  const entries = Object.entries(values).map(([name, value]) => [name, rounded(value)] as const);
  return Object.fromEntries(entries.filter(([, value]) => value !== usual));
}

const rounded = (value: number): number => Math.round(value * 100) / 100;

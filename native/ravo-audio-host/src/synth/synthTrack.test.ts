/*
 * Plays notes on a `SynthTrack` at 48 kHz and measures the sound, voice counts and display values
 * that come out. Most tests take a track from `trackWith`, start notes, render long enough for
 * attacks, glides or releases to finish, and then compare. Time passes only through rendering, so
 * the frame counts between calls are part of what each test states. The tests about full pools
 * attach further tracks to the same pool, since voices belong to it and not to one track.
 */
import { SYNTH_MOD_DESTINATION_IDS, SYNTH_MOD_SOURCE_IDS, type SynthPatchUpdate } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { clickIn, peakOf } from "../dsp/testing/levels.ts";
import { SynthTrack } from "./synthTrack.ts";
import { CURATED_BUFFER_IDS, patchWith } from "./testing/patches.ts";
import { frequencyOf, noteAt, placeOf, recording, render, type Stereo } from "./testing/sound.ts";
import { frequencyNear } from "./testing/spectrum.ts";
import { SynthVoicePool } from "./voicePool.ts";

/**
 * With full sustain the level stays constant after the attack of 30 ms, or 1440 frames, so later
 * measurements depend neither on the envelope nor on their exact moment.
 */
const LOUD: SynthPatchUpdate = {
  oscA: { level: 1 },
  masterLevel: 0.5,
  amp: { envelope: { attackMs: 30, sustain: 1, releaseMs: 100 } },
};
const PLUCK = "synth_oneshot_pluck_c4";

function trackWith(...changes: readonly SynthPatchUpdate[]) {
  const pluck = recording(CURATED_BUFFER_IDS[PLUCK], 2);
  // Four voices are few enough for a test to fill the pool. The lookup knows a single recording;
  // any other id gives undefined, which an oscillator plays as silence.
  const pool = new SynthVoicePool(4, 48000, (id) => (id === pluck.id ? pluck : undefined));
  const track = new SynthTrack(pool);
  track.setPatch(patchWith(LOUD, ...changes), 0);
  return { track, pool };
}

/** Half a second, with something happening after a quarter. */
function during(track: SynthTrack, happens: () => void): Stereo {
  // Both numbers are whole multiples of the 64-frame stretch: 12032 is 188 of them and 24064 is
  // 376. The comparison is exact, so another moment must also be a frame that `render` passes to
  // the callback.
  return render(track, 24064, (frame) => {
    if (frame === 12032) happens();
  });
}

const filter = { enabled: true, cutoffHz: 300, q: 4 };
const lfo1 = { enabled: true, rateHz: 1, phaseDeg: 90 };
/**
 * Changing between this and a waveform tests the oscillator's source change. At 64 frames a
 * stretch, its presence falls by 64 / 240, so it reaches 0 after four stretches, the fifth takes
 * the new source, and four more bring it back: 576 frames, well inside the measured window.
 */
const sample = { mode: "sample", sampleRef: { kind: "curated", sourceId: PLUCK }, rootMidiNote: 60 } as const;

test.each<[string, SynthPatchUpdate, SynthPatchUpdate]>([
  ["a level", {}, { oscA: { level: 0.1 } }],
  ["the master level", {}, { masterLevel: 0.05 }],
  ["the pitch", {}, { oscA: { octave: 1, coarseSemitones: 5 } }],
  ["an oscillator that comes", {}, { oscB: { enabled: true, level: 0.8 } }],
  ["an oscillator that goes", {}, { oscA: { enabled: false } }],
  ["the sub oscillator", {}, { sub: { enabled: true, level: 0.8 } }],
  ["more voices", {}, { oscA: { unison: { voices: 4, detuneCents: 20, spread: 1 } } }],
  ["a filter that comes", {}, { filter }],
  ["a filter that goes", { filter }, { filter: { enabled: false } }],
  ["the filter's mode", { filter }, { filter: { mode: "highpass" } }],
  ["the cutoff", { filter }, { filter: { cutoffHz: 9000 } }],
  ["the sustain level", {}, { amp: { envelope: { sustain: 0.2 } } }],
  ["a recording for a waveform", {}, { oscA: { source: sample } }],
  [
    "a waveform for a recording",
    { oscA: { source: sample } },
    { oscA: { source: { mode: "synth", waveformPosition: 0 } } },
  ],
  ["a route", { lfo1 }, { modMatrix: [{ source: "lfo1", target: "ampLevel", depth: -0.9 }] }],
  [
    "the LFO's waveform",
    { lfo1: { ...lfo1, phaseDeg: 0 }, modMatrix: [{ source: "lfo1", target: "ampLevel", depth: 0.5 }] },
    { lfo1: { waveform: "square" } },
  ],
])("a new patch changes %s without a click", (_, before, after) => {
  for (const rampMs of [0, 10]) {
    const { track } = trackWith(before);
    track.noteOn(noteAt(57));
    // The change is laid over `before`, so nothing else differs: a filter that goes keeps its
    // cutoff of 300 Hz.
    const changed = patchWith(LOUD, before, after);
    const { left } = during(track, () => track.setPatch(changed, rampMs));
    expect(clickIn(left, 11500, 14500)).toBeLessThan(-60);
  }
});

test("each note ends with its own note-off, and only with that", () => {
  const { track } = trackWith();
  track.noteOn({ ...noteAt(57), voiceId: 1 });
  track.noteOn({ ...noteAt(61), voiceId: 2 });
  track.noteOn({ ...noteAt(64), voiceId: 1, voiceScope: "monitor" });
  // The same name again: the first one must not be left behind.
  track.noteOn({ ...noteAt(69), voiceId: 1 });
  // These 200 ms outlast the release of 100 ms, so a released note is no longer counted. Three
  // remain: 61, 69 and the monitor's 64, which the reused id 1 didn't replace because its scope
  // differs.
  render(track, 9600);
  expect([track.countVoices(), track.countVoices("monitor")]).toEqual([3, 1]);
  track.noteOff(1);
  // No note has this id, so the count may fall by one only.
  track.noteOff(7);
  render(track, 9600);
  expect([track.countVoices(), track.countVoices("monitor")]).toEqual([2, 1]);
  track.releaseAll("monitor");
  render(track, 9600);
  expect([track.countVoices(), track.countVoices("monitor")]).toEqual([1, 0]);
});

test("a cut is silent within 5 ms, and neither it nor a short release clicks", () => {
  for (const [end, releaseMs] of [["cutAll", 0] as const, ["releaseAll", 0] as const, ["releaseAll", 5] as const]) {
    const { track } = trackWith({ amp: { envelope: { releaseMs } } });
    track.noteOn(noteAt(45));
    const { left } = during(track, () => track[end]());
    expect(peakOf(left, 12032 + 240)).toBe(0);
    // The first 100 frames, about 2 ms, must still sound: the end is a quick fade, not a jump to
    // zero, even with a release of 0 ms.
    expect(peakOf(left, 12032, 12032 + 100)).toBeGreaterThan(0.2);
    expect(clickIn(left, 11500, 13000)).toBeLessThan(-60);
  }
});

test("a full pool gives up its oldest released note first, then its oldest", () => {
  // The release of 5 seconds keeps notes 2 and 3 sounding after their note-offs, so they still
  // occupy voices when the other track wants some.
  const { track, pool } = trackWith({ amp: { envelope: { releaseMs: 5000 } } });
  const other = new SynthTrack(pool);
  for (let voiceId = 1; voiceId <= 4; voiceId++) track.noteOn({ ...noteAt(40 + voiceId), voiceId });
  track.noteOff(3);
  track.noteOff(2);
  const sounding = () => {
    // Gives the stolen notes 10 ms to fade out before the count.
    render(track, 480);
    return track.countVoices();
  };
  expect(other.noteOn({ ...noteAt(60), voiceId: 1 })).toBe(true);
  expect(other.noteOn({ ...noteAt(62), voiceId: 2 })).toBe(true);
  expect(sounding()).toBe(2);
  // Both released ones are gone, and of those that are held the first one goes.
  other.noteOn({ ...noteAt(64), voiceId: 3 });
  expect(sounding()).toBe(1);
  expect(track.describeModulation(1)?.voiceId).toBe(4);
  expect(other.countVoices()).toBe(3);
  expect(pool.stolenCount).toBe(3);
  other.clear();
  expect(pool.soundingCount).toBe(1);
});

test("notes that begin while as many others still fade out give way, and nothing else ends for them", () => {
  const { track, pool } = trackWith();
  const [second, third] = [new SynthTrack(pool), new SynthTrack(pool)];
  for (const each of [track, second, third]) {
    // A pass renders just its own track, for under 3 ms. The first track's notes, displaced by the
    // second's, are therefore not rendered again before the third begins. `noteOn` still returns
    // true there, although none of the third's notes remain.
    for (let voiceId = 1; voiceId <= 4; voiceId++) expect(each.noteOn({ ...noteAt(50 + voiceId), voiceId })).toBe(true);
    render(each, 128);
  }
  expect(second.countVoices()).toBe(4);
  expect(third.countVoices()).toBe(0);
});

test("automation holds over a new patch, and leaves the patch's own value behind", () => {
  const { track } = trackWith();
  track.noteOn(noteAt(57));
  const levelAfter = (change: () => void) => {
    change();
    // The first 50 ms let the attack and any glide finish; the peak is taken from the next 50.
    render(track, 2400);
    return peakOf(render(track, 2400).left);
  };
  expect(levelAfter(() => track.automate("masterLevel", 0.1))).toBeCloseTo(0.1, 2);
  expect(levelAfter(() => track.setPatch(patchWith(LOUD, { masterLevel: 0.8 }), 10))).toBeCloseTo(0.1, 2);
  expect(levelAfter(() => track.automate("no.such.parameter", 1))).toBeCloseTo(0.1, 2);
  expect(levelAfter(() => track.automate("masterLevel", undefined))).toBeCloseTo(0.8, 2);
});

test("the pitch wheel bends by two semitones unless the patch has another use for it", () => {
  // Without a route the full wheel adds 200 cents, so 440 Hz becomes about 493.9. Any route from
  // the wheel, even one to the pan, sets that built-in bend to 0.
  const pitchAfter = (change: SynthPatchUpdate) => {
    const { track } = trackWith(change);
    track.noteOn(noteAt(69));
    track.setPitchBend(1);
    render(track, 4800);
    return (semitones: number) => {
      const heard = frequencyNear(render(track, 9600).left, frequencyOf(69 + semitones), 48000);
      return 12 * Math.log2(heard / 440);
    };
  };
  expect(pitchAfter({})(2)).toBeCloseTo(2, 2);
  expect(pitchAfter({ modMatrix: [{ source: "pitchBend", target: "oscAPitch", depth: 0.5 }] })(12)).toBeCloseTo(12, 2);
  expect(pitchAfter({ modMatrix: [{ source: "pitchBend", target: "pan", depth: 0.5 }] })(0)).toBeCloseTo(0, 2);
});

test("a wheel moves what follows it, but not what a note sets only once", () => {
  const { track } = trackWith({
    modMatrix: [
      { source: "modWheel", target: "pan", depth: 0.5 },
      { source: "modWheel", target: "ampRelease", depth: 1 },
    ],
  });
  track.noteOn(noteAt(69));
  const sound = during(track, () => track.setModWheel(1));
  expect(placeOf(sound, 6000, 12000)).toBeCloseTo(0, 2);
  expect(placeOf(sound, 18000, 24000)).toBeCloseTo(1, 2);
  track.releaseAll();
  // The wheel was at 0 when the note began, so its release is still 100 ms, or 4800 frames. The
  // other 480 are a margin.
  render(track, 4800 + 480);
  expect(track.countVoices()).toBe(0);
});

test("an LFO runs with the transport and its tempo, or begins with each note", () => {
  const heard = (retrigger: boolean) => {
    const route = { source: "lfo1", target: "pan", depth: 0.5 } as const;
    const { track } = trackWith({ lfo1: { enabled: true, waveform: "triangle", retrigger }, modMatrix: [route] });
    const patch = patchWith(LOUD, { lfo1: { enabled: true, waveform: "triangle", retrigger }, modMatrix: [route] });
    // The list of parameters takes the period from `syncPeriodBeats`, a field of the engine's
    // patch, where 0 would mean a free rate.
    track.setPatch({ ...patch, lfo1: { ...patch.lfo1, rateMode: "sync", syncPeriodBeats: 4 } }, 0);
    track.setTempo(150);
    // Beat 9 is a quarter of the way through the period.
    track.locate(3.6, 9);
    // At 150 beats per minute, 0.2 seconds are half a beat. The free LFO is thus at beat 10 when
    // the sound ends, halfway through its period, where the triangle crosses 0. A retriggered one
    // has done an eighth of its period and stands at 0.5.
    render(track, 0.2 * 48000);
    track.noteOn(noteAt(69));
    const sound = render(track, 0.2 * 48000);
    return placeOf(sound, 0.19 * 48000, 0.2 * 48000);
  };
  expect(heard(false)).toBeCloseTo(0, 1);
  expect(heard(true)).toBeCloseTo(0.5, 1);
});

test("a note on an LFO's beat begins with the new cycle, whichever frame is nearest", () => {
  const { track } = trackWith();
  const square = { ...patchWith(LOUD).lfo1, enabled: true, waveform: "square", rateMode: "sync" } as const;
  track.setPatch({ ...patchWith(LOUD), lfo1: { ...square, syncPeriodBeats: 1 } }, 0);
  track.setTempo(107);
  track.locate(0, 0);
  // A beat lasts about 26915.9 frames, so the rounded frame lies just after some beats and just
  // before others, such as the fifth (134579 for 134579.44). Rounding from the start keeps the
  // errors from adding up.
  const beatFrame = (beat: number) => Math.round((beat * 60 * 48000) / 107);
  const values = Array.from({ length: 12 }, (_, beat) => {
    render(track, beatFrame(beat + 1) - beatFrame(beat));
    track.noteOn(noteAt(69));
    return track.describeModulation(1)!.sources.lfo1;
  });
  expect(values).toEqual(values.map(() => 1));
});

test("the displays get every value of the newest held note", () => {
  const { track } = trackWith({
    filter: { ...filter, keytrack: 1 },
    lfo1,
    modMatrix: [{ source: "velocity", target: "filterCutoff", depth: 0.1 }],
  });
  expect(track.describeModulation(3)).toBeUndefined();
  track.noteOn({ ...noteAt(72), voiceId: 8 });
  track.noteOn({ ...noteAt(60), voiceId: 9 });
  track.noteOff(9);
  // 720 frames are 15 ms: half of the attack, and 0.015 of a cycle at 1 Hz, which added to the
  // starting phase of 0.25 gives 0.265.
  render(track, 720);
  const shown = track.describeModulation(3)!;
  expect(shown).toMatchObject({
    trackId: 3,
    voiceId: 8,
    filterEnabled: true,
    envelopes: { amp: { stage: "attack", progress: 0.5, level: 0.5 }, env2: { stage: "decay" } },
  });
  expect(shown.sources).toMatchObject({ velocity: 1, keytrack: 1, ampEnv: 0.5, modWheel: 0, pitchBend: 0 });
  expect(shown.sources.lfo1).toBeCloseTo(1, 1);
  expect(shown.lfoPhases[0]).toBeCloseTo(0.265, 3);
  // Two octaves above the 300 Hz that are set, from keytracking and the velocity route together.
  expect(shown.destinations.filterCutoffHz).toBeCloseTo(1200, 0);
  expect(shown.destinations).toMatchObject({ oscALevel: 1, ampLevel: 0.5, pan: 0, oscAPitchCents: 0 });
  expect(shown.targetAmounts.filterCutoff).toBeCloseTo(0.1, 6);
  // Comparing arrays also checks the order of the keys, which must be that of the catalog.
  expect(Object.keys(shown.sources)).toEqual(SYNTH_MOD_SOURCE_IDS);
  expect(Object.keys(shown.targetAmounts)).toEqual(SYNTH_MOD_DESTINATION_IDS);
  const numbers = [shown.sources, shown.destinations, shown.targetAmounts].flatMap((values) => Object.values(values));
  expect(numbers.every(Number.isFinite)).toBe(true);
});

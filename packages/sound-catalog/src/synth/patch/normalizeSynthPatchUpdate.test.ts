/*
 * Shows what is left of an update once it is reduced to the keys it names: no defaults are filled
 * in for missing sections, and some values pass unchecked until the merge. Oscillator updates have
 * their own table.
 */
import { expect, test } from "vitest";
import { normalizeSynthPatchUpdate } from "./normalizeSynthPatchUpdate.ts";

const kick = { kind: "curated", sourceId: "kick-transient" };
const wild = { rateHz: 900, shape: "odd" };

// A filter's q of 90 and the wild LFO pass untouched, since only the merged patch limits them. The
// master level is settled at once: 1.5 becomes 1, and null becomes the default 0.2.
test.each([
  [7, {}],
  [undefined, {}],
  [{ version: 3, oscA: undefined }, {}],
  [{ masterLevel: 1.5 }, { masterLevel: 1 }],
  [{ masterLevel: null }, { masterLevel: 0.2 }],
  [{ noise: { level: 0.3 } }, { noise: { type: "white", level: 0.3 } }],
  [
    { filter: { q: 90, slope: 12, mode: undefined }, amp: {} },
    { filter: { q: 90 }, amp: {} },
  ],
  [{ lfo1: wild }, { lfo1: wild }],
  [{ modMatrix: "none" }, {}],
  [{ modMatrix: [] }, { modMatrix: [] }],
])("the update %j says %j", (update, expected) => {
  expect(normalizeSynthPatchUpdate(update)).toStrictEqual(expected);
});

// Numbers are rounded, then limited: an octave of 2.5 ends at 2, its maximum. A null octave stays
// null for the merge, but a null source is dropped.
test.each([
  [
    { octave: 2.5, coarseSemitones: -60 },
    { octave: 2, coarseSemitones: -48 },
  ],
  [
    { octave: null, level: 3 },
    { octave: null, level: 1 },
  ],
  [{ unison: { voices: 3.5 } }, { unison: { voices: 4 } }],
  [{ source: null, lastSynthWaveformPosition: 4 }, { lastSynthWaveformPosition: 3 }],
  [{ source: {} }, { source: {} }],
  [{ source: { mode: "synth", sampleRef: kick } }, { source: { mode: "sample", sampleRef: kick } }],
  [{ source: { sampleRef: null } }, { source: { mode: "sample" } }],
  [
    { source: { mode: "sample", rootMidiNote: 60.5, startMs: null, playbackMode: "loop", waveform: "saw" } },
    { source: { mode: "sample", rootMidiNote: 61, startMs: 0 } },
  ],
  [{ source: { waveformPosition: 4, startMs: 5 } }, { source: { waveformPosition: 3 } }],
  [
    { source: { mode: "off", waveformPosition: "2", waveform: "odd" } },
    { source: { waveformPosition: 0, waveform: "odd" } },
  ],
])("the oscillator update %j says %j", (oscA, expected) => {
  expect(normalizeSynthPatchUpdate({ oscA })).toStrictEqual({ oscA: expected });
});

/*
 * Checks which updates the schema takes, where it places the error in those it refuses, and what
 * its transform adds. The input schema is used for the first two, since it returns an update
 * unchanged; the last test uses the schema that normalises as well.
 */
import { expect, test } from "vitest";
import { synthPatchUpdateInputSchema, synthPatchUpdateSchema } from "./synthPatchUpdateSchema.ts";

const kick = { kind: "curated", sourceId: "kick-transient" };
const asset = { assetId: "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42", contentHash: "9f".repeat(32), byteLength: 8 };
const route = { source: "filterEnv", target: "filterCutoff", depth: 0.5 };

// Empty objects pass at every depth shown, and a source may leave out its mode. 377 routes are
// exactly the capacity, even when they are all the same one: repeats aren't refused here.
test.each([
  {},
  { oscA: { source: {} }, oscB: {} },
  { oscA: { source: { waveform: "saw" } } },
  { oscA: { source: { sampleRef: kick, rootMidiNote: 36 }, lastSampleSource: { mode: "sample" } } },
  { filter: { q: 12 }, sub: { octave: -2 }, env3: { envelope: { delayMs: 5000 } } },
  { modMatrix: Array(377).fill(route) },
])("accepts %j as it is", (update) => {
  // Strict equality also catches a key that was added with the value undefined.
  expect(synthPatchUpdateInputSchema.parse(update)).toStrictEqual(update);
});

// The path is that of the deepest value at fault. A stray key is reported on the object that holds
// it, hence the empty path for a version and "oscA.source" for a mix of both forms. Nine of the
// emoji are 18 units, over the limit of 16, though only nine code points.
test.each([
  [{ version: 3 }, ""],
  [{ masterLevel: null }, "masterLevel"],
  [{ filter: { q: 0.2 } }, "filter.q"],
  [{ lfo1: { syncDivision: "" } }, "lfo1.syncDivision"],
  // A patch that holds it couldn't be saved: there, too, a length is counted in UTF-16 units.
  [{ lfo1: { syncDivision: "🎵".repeat(9) } }, "lfo1.syncDivision"],
  [{ oscA: { octave: 0.5 } }, "oscA.octave"],
  [{ oscA: { source: { waveform: "pulse" } } }, "oscA.source.waveform"],
  [{ oscA: { source: { mode: "sample", rootMidiNote: 60.5 } } }, "oscA.source.rootMidiNote"],
  [{ oscA: { source: { sampleRef: { ...kick, sourceId: "old-kick" } } } }, "oscA.source.sampleRef.sourceId"],
  [{ oscA: { source: { sampleRef: { kind: "projectAsset", asset } } } }, "oscA.source.sampleRef.kind"],
  [{ oscA: { source: { waveform: "saw", startMs: 5 } } }, "oscA.source"],
  [{ oscA: { source: null } }, "oscA.source"],
  [{ oscA: { lastSampleSource: { sampleRef: kick } } }, "oscA.lastSampleSource.mode"],
  [{ modMatrix: [{ ...route, remove: false }] }, "modMatrix.0.remove"],
  [{ modMatrix: Array(378).fill(route) }, "modMatrix"],
])("refuses %j and says where", (update, path) => {
  // Only the first issue counts. A project asset breaks several rules of the sample reference at
  // once, and kind leads because it comes first in the shape. If an update were accepted, the
  // result would be undefined and match no path.
  expect(synthPatchUpdateInputSchema.safeParse(update).error?.issues[0].path.join(".")).toBe(path);
});

test("naming a sample switches the oscillator to it", () => {
  expect(synthPatchUpdateSchema.parse({ oscA: { source: { sampleRef: kick } } })).toStrictEqual({
    oscA: { source: { mode: "sample", sampleRef: kick } },
  });
});

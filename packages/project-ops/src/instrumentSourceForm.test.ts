/*
 * Checks the instrument source schema from both sides: what it makes of input it accepts, and at
 * which path and for what reason it refuses the rest.
 */
import { DEFAULT_SYNTH_PATCH, normalizeSynthPatch } from "@corvane/sound-catalog";
import { expect, it } from "vitest";
import { trackInstrumentSourceSchema } from "./instrumentSourceForm.ts";
import { uuid } from "./testing/project.ts";

const asset = { assetId: uuid("e", 1), contentHash: "0".repeat(64), byteLength: 9 };
const pad = { asset, label: "Kick" };
const sample = { mode: "sample", sampleRef: { kind: "embedded", sampleId: "s" } };
const sampledPatch = { ...DEFAULT_SYNTH_PATCH, oscB: { ...DEFAULT_SYNTH_PATCH.oscB, source: sample } };

// Pads that are all null leave no `drumPads` key at all, while a `tone` of 0 stays: only null
// counts as nothing.
it.each<[string, object, object]>([
  ["nothing", {}, {}],
  ["nothing but nulls", { synthPatch: null, samplerSample: null, drumPads: { 0: null, 127: null } }, {}],
  ["a pad", { tone: 0, drumPads: { 36: { asset, label: "  Kick " }, 38: null } }, { tone: 0, drumPads: { 36: pad } }],
  ["part of a patch", { synthPatch: { filter: { q: 1 } } }, { synthPatch: { filter: { q: 1 } } }],
  ["a patch with gaps", { synthPatch: { version: 2 } }, { synthPatch: normalizeSynthPatch(DEFAULT_SYNTH_PATCH) }],
])("reads %s", (_case, given, source) => {
  // Strict equality also fails on a key that is there but undefined, so emptied parts have to be
  // gone from the result.
  expect(trackInstrumentSourceSchema.parse(given)).toStrictEqual(source);
});

// The faults are compared as a whole list, so their order counts: the patch's value out of range
// comes before its unknown key.
it.each<[string, object, string[]]>([
  ["a pad beyond the notes", { drumPads: { 128: pad } }, ["drumPads.128: Drum pad keys must be MIDI notes 0-127"]],
  ["a pad's note as text", { drumPads: { "007": pad } }, ["drumPads.007: Drum pad keys must be MIDI notes 0-127"]],
  ["a blank label", { drumPads: { 36: { asset, label: " " } } }, ["drumPads.36.label: too_small"]],
  [
    "a patch out of range",
    { synthPatch: { filter: { q: 99 }, x: 1 } },
    ["synthPatch.filter.q: too_big", "synthPatch: unrecognized_keys"],
  ],
  ["a voice out of range", { synthVoice: { filterQ: 25 } }, ["synthVoice.filterQ: too_big"]],
  [
    "a sample of the preset library",
    { synthPatch: sampledPatch },
    [
      "synthPatch.oscA.source.sampleRef: Tracks cannot persist user-library sample blobs; apply the preset so samples become project assets.",
    ],
  ],
])("refuses %s", (_case, given, faults) => {
  // Input that is accepted by mistake gives an empty list here, and the comparison below then
  // fails.
  const issues = trackInstrumentSourceSchema.safeParse(given).error?.issues ?? [];
  // Messages are compared only for these codes, where the schema words them itself; other faults
  // are compared by code, such as `too_big`.
  const ownWords = ["custom", "invalid_key"];
  expect(
    issues.map(({ path, code, message }) => `${path.join(".")}: ${ownWords.includes(code) ? message : code}`),
  ).toEqual(faults);
});

/*
 * Pins down which operations `buildDeviceDeltaOps` picks for a change of device or sound. Small
 * changes should come out as parameter or patch operations, while a sampler's own sample, a
 * project asset or a removed sample end calls for a `track.update` with the whole instrument
 * source. Where the device itself changes, its assignment comes first.
 */
import { copySynthFactoryPresetPatch, normalizeSynthPatch, SYNTH_OSCILLATOR_SAMPLE_IDS } from "@corvane/sound-catalog";
import { expect, it } from "vitest";
import type { DeviceState } from "../deviceIdentity.ts";
import type { TrackInstrumentSettings } from "../records.ts";
import { testAsset } from "../testing/audioClips.ts";
import { uuid } from "../testing/project.ts";
import { buildDeviceDeltaOps } from "./deviceRestoreOps.ts";
import { SYNTH_CONTINUOUS_RELATIVE_PATHS } from "./synthPatchDifference.ts";

const trackId = uuid("a", 1);
const synth = { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth" } as const;
const sampler = { presetId: "Violin", instrumentId: "Violin", deviceKind: "sampler" } as const;
const patch = normalizeSynthPatch({});
/**
 * Swaps only the source of `oscA` in an otherwise default patch; the cast is there because
 * `source` is typed as a bare object.
 */
const withSource = (source: object) => ({ synthPatch: { ...patch, oscA: { ...patch.oscA, source } } as typeof patch });
const sample = (sampleRef: object) => ({ mode: "sample", sampleRef, rootMidiNote: 60, pitchTracking: true });
const curated = (index: number) => ({ kind: "curated", sourceId: SYNTH_OSCILLATOR_SAMPLE_IDS[index] });
const ownSample = { asset: testAsset, rootMidiNote: 60, label: "Kick" };

/**
 * Gives each operation as a pair of its type and remaining fields, without the track id that is
 * the same in all.
 */
const delta = (from: DeviceState, to: DeviceState) =>
  buildDeviceDeltaOps(trackId, from, to).map(({ type, ...op }) => {
    const { trackId: _, ...rest } = op as Record<string, unknown>;
    return [type, rest];
  });

it("knows the synthesizer's parameters that can be set by path", () => {
  // These paths decide which changes can go out as single parameters, so a change in their number
  // or at either end of the list shows up here.
  expect(SYNTH_CONTINUOUS_RELATIVE_PATHS).toHaveLength(43);
  expect([SYNTH_CONTINUOUS_RELATIVE_PATHS[0], SYNTH_CONTINUOUS_RELATIVE_PATHS.at(-1)]).toEqual([
    "oscA.level",
    "masterLevel",
  ]);
});

it.each<[string, DeviceState, TrackInstrumentSettings, TrackInstrumentSettings, unknown[]]>([
  [
    "one parameter",
    synth,
    { synthPatch: patch },
    { synthPatch: { ...patch, oscA: { ...patch.oscA, level: 0.2 } } },
    [["device.setParam", { path: "instrument.synth.oscA.level", value: 0.2 }]],
  ],
  [
    "several parameters",
    synth,
    { synthPatch: patch },
    { synthPatch: { ...patch, masterLevel: 0.3, filter: { ...patch.filter, q: 5 } } },
    [["device.setParams", { params: { "instrument.synth.filter.q": 5, "instrument.synth.masterLevel": 0.3 } }]],
  ],
  [
    "a sampler's macro",
    sampler,
    {},
    { tone: 0.2 },
    [["device.setParam", { path: "instrument.sampler.tone", value: 0.2 }]],
  ],
  ["no macro of a synthesizer", synth, {}, { tone: 0.2 }, []],
  [
    "another built-in sample, with its oscillator's mode",
    synth,
    withSource(sample(curated(0))),
    withSource(sample(curated(1))),
    [["device.applyPatch", { patch: { synthPatch: { oscA: { source: { sampleRef: curated(1), mode: "sample" } } } } }]],
  ],
  [
    "a patch that goes, and a voice",
    synth,
    { synthPatch: patch },
    { synthVoice: { waveform: "saw" } },
    [
      ["device.clearPatch", {}],
      ["device.applyPatch", { patch: { synthVoice: { waveform: "saw" } } }],
    ],
  ],
  [
    "a sample of its own, whole",
    sampler,
    {},
    { samplerSample: ownSample },
    [["track.update", { updates: { instrumentSource: { samplerSample: ownSample } } }]],
  ],
])("changes %s", (_, identity, from, to, operations) => {
  // Both states share one identity, so no `device.assign` is expected. One changed number gives
  // `device.setParam`, two give one `device.setParams`; a synthesizer's tone gives nothing,
  // because macros are sent only for samplers and drum kits.
  expect(delta({ ...identity, instrumentSource: from }, { ...identity, instrumentSource: to })).toEqual(operations);
});

it("brings an asset into a patch only with the whole source", () => {
  const asset = sample({ kind: "projectAsset", asset: testAsset });
  // The tone comes along in the same update, since the whole source is sent and no parameter
  // operation follows.
  const [operation, ...others] = delta(
    { ...synth, instrumentSource: withSource(sample(curated(0))) },
    { ...synth, instrumentSource: { ...withSource(asset), tone: 0.1 } },
  );
  expect(others).toEqual([]);
  expect(operation).toMatchObject([
    "track.update",
    {
      updates: {
        instrumentSource: { tone: 0.1, synthPatch: { oscA: { source: { sampleRef: { asset: testAsset } } } } },
      },
    },
  ]);
});

it("brings an asset into a patch that comes with another preset", () => {
  const instrumentSource = withSource(sample({ kind: "projectAsset", asset: testAsset }));
  // Unlike the factory patch in the last test, this one names a project asset, so the assignment
  // is followed by a `track.update` and not by `device.applyPatch`.
  expect(delta({ ...sampler }, { ...synth, instrumentSource })).toEqual([
    ["device.assign", synth],
    ["track.update", { updates: { instrumentSource } }],
  ]);
});

it("lets a sample that was cut off sound to its own end again", () => {
  // The two differ only in `endMs`: absent in the whole one, 700 in the cut one. A patch can only
  // set fields, so it would leave the 700 standing.
  const [whole, cut] = [{}, { endMs: 700 }].map((end) =>
    withSource({ ...sample(curated(0)), playbackMode: "oneShot", ...end }),
  );
  const to = { ...synth, instrumentSource: whole };
  expect(delta({ ...synth, instrumentSource: cut }, to)).toEqual([
    ["track.update", { updates: { instrumentSource: whole } }],
  ]);
});

it("takes a complete patch along with another preset", () => {
  // A complete patch for a newly assigned device goes out as it is, not as a difference from the
  // old one. The `!` relies on the catalog knowing this preset id.
  const synthPatch = copySynthFactoryPresetPatch("ravo.synth.factory.bass.01")!;
  expect(delta({ ...sampler }, { ...synth, instrumentSource: { synthPatch } })).toEqual([
    ["device.assign", synth],
    ["device.applyPatch", { patch: { synthPatch } }],
  ]);
});

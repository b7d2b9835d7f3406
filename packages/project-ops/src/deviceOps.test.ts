/*
 * Runs the device operations through applyProjectOperations and checks the stored track or the
 * error thrown. Most cases go through `change`, which builds a snapshot with one track, applies
 * the operations in order and returns that track. Small builders make the operations, and many
 * expected values come from the catalog's own patch functions instead of written-out patches. The
 * last test works on a whole snapshot, because it needs an automation lane beside the track.
 */
import {
  defaultSynthPatchForPreset,
  mergeSynthPatch,
  SYNTH_CONTINUOUS_PATHS,
  type SynthPatchUpdate,
  type SynthVoiceParamsUpdate,
} from "@corvane/sound-catalog";
import { describe, expect, it, test } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import { trackInstrumentSourceSchema } from "./instrumentSourceForm.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { TrackRecord } from "./records.ts";
import { testLane } from "./testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "./testing/project.ts";

const trackId = testTrack(1).id;
const macros = { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 };
const asset = { assetId: uuid("f", 1), contentHash: "a".repeat(64), byteLength: 10 };
const samplerSample = { asset, label: "Bell", rootMidiNote: 60 };

/**
 * The operations run as one batch, so the track that comes back is the state after the last one. A
 * refusal throws through here, which lets the refusal cases wrap the call.
 */
function change(track: Partial<TrackRecord>, ...operations: ProjectOperation[]): TrackRecord {
  return applyProjectOperations(testSnapshot({ tracks: [testTrack(1, track)] }), operations).snapshot.tracks[0]!;
}
const setParam = (path: string, value: number) => ({ type: "device.setParam", trackId, path, value }) as const;
const applyPatch = (patch: Record<string, unknown>) => ({ type: "device.applyPatch", trackId, patch }) as const;
const clearPatch = { type: "device.clearPatch", trackId } as const;

describe("small edits on a preset", () => {
  it.each<[presetId: string, synthVoice?: SynthVoiceParamsUpdate]>([
    ["ravo.synth.factory.lead.01"],
    ["Saw Wave"],
    ["Saw Wave", { waveform: "square", filterEnabled: true, filterCutoffHz: 900 }],
  ])("leave the rest of %s as it is", (presetId, synthVoice) => {
    // Each pair says the same thing twice: as an operation for the engine and as a patch update.
    // The expected result can then be computed without the engine.
    const edits: [ProjectOperation, SynthPatchUpdate][] = [
      [setParam("instrument.synth.filter.cutoffHz", 2000), { filter: { cutoffHz: 2000 } }],
      [setParam("instrument.synth.oscB.level", 0.3), { oscB: { level: 0.3 } }],
      [setParam("instrument.synth.oscA.octave", 1), { oscA: { octave: 1 } }],
      [applyPatch({ lfo1: { rateHz: 5 } }), { lfo1: { rateHz: 5 } }],
    ];
    // The voice settings go in beside the preset id because the engine also derives the preset's
    // patch from both.
    const preset = defaultSynthPatchForPreset(presetId, synthVoice);
    const expected = edits.reduce((patch, [, update]) => mergeSynthPatch(patch, update), preset);
    // The preset may stand in either field, since the engine looks at `presetId` first and then at
    // `instrumentId`.
    for (const identity of [{ presetId }, { instrumentId: presetId }]) {
      const track = { ...identity, instrumentSource: { synthVoice } };
      const { instrumentSource } = change(track, ...edits.map(([operation]) => operation));
      // The track may store just the changes to its preset, so they are laid over the preset's
      // patch before comparing. An edit that reset a neighbouring parameter would show up here.
      expect(mergeSynthPatch(preset, instrumentSource?.synthPatch)).toEqual(expected);
    }
  });
});

test("macros are brought into their range, and each edit makes a version", () => {
  // A level of 30 lies above the range and is stored as 24, while 0.1 and 0.2 lie within theirs
  // and stay. Versions count operations, not parameters: two operations take version 1 to 3,
  // though the second sets two values. Release and dynamics, which no edit names, come out as 0.5.
  const track = change({ deviceKind: "sampler" }, setParam("instrument.sampler.levelDb", 30), {
    type: "device.setParams",
    trackId,
    params: { "instrument.sampler.tone": 0.1, "instrument.sampler.attack": 0.2 },
  });
  expect(track).toMatchObject({ version: 3, instrumentSource: { ...macros, levelDb: 24, tone: 0.1, attack: 0.2 } });
});

test("a synth's parameters are stored so that an operation can write them back", () => {
  for (const path of SYNTH_CONTINUOUS_PATHS) {
    // Both values are finite but extreme, so this exercises the clamping at either end and not the
    // check for finite numbers.
    for (const value of [-1e9, 1e9]) {
      const [set, map] = [
        setParam(path, value),
        { type: "device.setParams", trackId, params: { [path]: value } } as const,
      ];
      // The single form and the map form must store the same thing, so a change to one path of the
      // engine has to be made in the other too.
      const [{ instrumentSource }, withMap] = [
        change({ deviceKind: "synth" }, set),
        change({ deviceKind: "synth" }, map),
      ];
      // The schema of the stored form is the judge here: an unclamped value kept as a change to a
      // preset would fail it.
      expect(trackInstrumentSourceSchema.safeParse(instrumentSource).error).toBeUndefined();
      expect(withMap.instrumentSource).toEqual(instrumentSource);
    }
  }
});

test("a patch is changed, replaced and removed", () => {
  const synth = {
    deviceKind: "synth",
    instrumentSource: { synthVoice: { gain: 0.1 }, synthPatch: { masterLevel: 0.3 } },
  } as const;
  const patchAfter = (...operations: ProjectOperation[]) => change(synth, ...operations).instrumentSource?.synthPatch;
  // A partial patch is merged, so the master level of 0.3 survives beside the new filter value.
  expect(patchAfter(applyPatch({ filter: { q: 2 } }))).toEqual({ masterLevel: 0.3, filter: { q: 2 } });
  // A complete patch replaces the track's instead of merging into it; strict agreement with
  // `whole` means that nothing of the earlier patch shows through.
  const whole = defaultSynthPatchForPreset("Saw Wave");
  expect(patchAfter(applyPatch({ synthPatch: whole }))).toEqual(whole);
  const kept = { ...macros, synthVoice: { gain: 0.1 } };
  // The clearing operation and an explicit null must do the same: the patch goes, while the
  // voice's gain of 0.1 stays.
  for (const removal of [clearPatch, applyPatch({ synthPatch: null })]) {
    expect(change(synth, removal)).toMatchObject({ version: 2, instrumentSource: kept });
    expect(patchAfter(removal)).toBeUndefined();
  }
  // Clearing asks for no particular kind of device, so it passes on a sampler without a patch and
  // still makes a new version.
  expect(change({ deviceKind: "sampler" }, clearPatch).version).toBe(2);
});

test("a track that was never given an instrument is the synthesizer or the sampler that it plays as", () => {
  const params = { "instrument.synth.filter.q": 2 };
  const edits = [
    setParam("instrument.synth.masterLevel", 0.3),
    { type: "device.setParams", trackId, params } as const,
    applyPatch({ lfo1: { rateHz: 5 } }),
  ];
  // With neither kind, preset nor sample, each of these edits counts as one on a synthesizer. The
  // result must equal that of a track which declares the kind.
  const { instrumentSource } = change({}, ...edits);
  expect(instrumentSource?.synthPatch).toMatchObject({ masterLevel: 0.3, filter: { q: 2 }, lfo1: { rateHz: 5 } });
  expect(instrumentSource).toEqual(change({ deviceKind: "synth" }, ...edits).instrumentSource);

  // The track's own sample makes it a sampler, so a macro is accepted without a declared kind, and
  // the sample stays.
  const sampler = change({ instrumentSource: { samplerSample } }, setParam("instrument.sampler.tone", 0.1));
  expect(sampler.instrumentSource).toMatchObject({ tone: 0.1, samplerSample });
});

// RockKit is drums by its preset alone. A bare track counts as a synthesizer for synth edits only,
// so a sampler macro finds it unset, and a sample outweighs a synth edit. The kind is checked
// before the parameter's existence, hence the family message for `instrument.synth.nothing`; a
// bare `tone` names no family and gets as far as the unknown-path error.
test.each<[Partial<TrackRecord>, ProjectOperation, string]>([
  [{ presetId: "RockKit" }, setParam("instrument.synth.masterLevel", 1), "targets synth but track deviceKind is drums"],
  [{}, setParam("instrument.sampler.tone", 1), "targets sampler but track deviceKind is unset"],
  [{ instrumentSource: { samplerSample } }, applyPatch({ masterLevel: 1 }), "(track is sampler)"],
  [{ deviceKind: "sampler" }, setParam("instrument.synth.nothing", 1), "targets synth but track deviceKind is sampler"],
  [{ deviceKind: "sampler" }, setParam("tone", 1), 'Unknown device parameter path "tone"'],
  [{ deviceKind: "sampler" }, applyPatch({ synthVoice: null }), 'synth patch fields require deviceKind "synth"'],
  [
    { trackKind: "audio" },
    clearPatch,
    "Audio tracks do not support instrument device operations; target a MIDI track instead.",
  ],
])("on a track with %j, %j is refused", (track, operation, message) => {
  // The helpers throw plain errors, so the name and code checked here show that the engine has
  // wrapped them while keeping their message.
  expect(() => change(track, operation)).toThrow(
    expect.objectContaining({ name: "ProjectOpError", code: "22023", message: expect.stringContaining(message) }),
  );
});

describe("assigning an instrument", () => {
  const assign = (fields: object): ProjectOperation => ({ type: "device.assign", trackId, ...fields });
  const drumPads = { 36: { asset, label: "Kick" } };

  // Each row holds the track, the assignment and the result. Pads survive when Tr808 is assigned
  // again and go when Room comes. The last two rows differ only in the instrument before: if it
  // was Piano already, nothing new came, so the sample stays and the instrument becomes null; if
  // it was null, Piano is new and ousts the sample.
  it.each<[Partial<TrackRecord>, object, Partial<TrackRecord>]>([
    [{}, { presetId: "Saw Wave" }, { presetId: "Saw Wave", instrumentId: "Saw Wave" }],
    [
      { presetId: "P" },
      { instrumentId: "Piano", deviceKind: "sampler" },
      { presetId: "P", instrumentId: "Piano", deviceKind: "sampler" },
    ],
    [
      { instrumentId: "Tr808", instrumentSource: { drumPads } },
      { instrumentId: "Tr808" },
      { instrumentId: "Tr808", instrumentSource: { drumPads } },
    ],
    [
      { instrumentId: "Tr808", instrumentSource: { drumPads } },
      { instrumentId: "Room" },
      { instrumentId: "Room", instrumentSource: {} },
    ],
    [
      { instrumentId: "Piano", instrumentSource: { samplerSample } },
      { presetId: "Piano" },
      { presetId: "Piano", instrumentId: null, instrumentSource: { samplerSample } },
    ],
    [
      { instrumentId: null, instrumentSource: { samplerSample } },
      { presetId: "Piano" },
      { presetId: "Piano", instrumentId: "Piano", instrumentSource: {} },
    ],
  ])("turns %j with %j into %j", (track, fields, expected) => {
    // Strict equality also rejects keys that are present but undefined, so fields that resolve to
    // nothing must be absent. The version rises even for the row that assigns the same instrument
    // again.
    expect(change(track, assign(fields))).toStrictEqual(testTrack(1, { ...expected, version: entityVersion(2) }));
  });

  it("leaves no lane behind", () => {
    const lane = testLane("wheel", { kind: "midi", trackId, controller: 1 });
    const snapshot = testSnapshot({ tracks: [testTrack(1, { deviceKind: "synth" })], automationLanes: [lane] });
    // The explicit `deviceKind` is what sets off the lane check.
    expect(() => applyProjectOperations(snapshot, [assign({ presetId: "RockKit", deviceKind: "drums" })])).toThrow(
      "Cannot update track deviceKind: would orphan automation lane wheel targeting MIDI CC 1",
    );
  });
});

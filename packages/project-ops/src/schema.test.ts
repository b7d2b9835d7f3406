/*
 * Runs hand-written operations through the schemas and compares what comes out. Small builders
 * make clip, project and effect operations with one part varied, and `faultsOf` boils each result
 * down to short strings that the big table lists. The remaining tests call `validateOps` for what
 * it throws and returns, then the request and the persisted payload schemas. All of it shares the
 * ids, the ten-second asset and the audio state declared at the top, so a change to their numbers
 * shifts what many rows expect.
 */
import { TRACK_EFFECT_KINDS } from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import { ClockError } from "./clocks.ts";
import {
  applyProjectOpsRequestSchema,
  persistedProjectOperationPayloadSchema,
  projectOperationSchema,
  validateOps,
} from "./schema.ts";
import { uuid } from "./testing/project.ts";

const [trackId, clipId] = [uuid("a", 1), uuid("c", 1)];

/**
 * The ten seconds are what the audio states below are measured against.
 */
const asset = { assetId: uuid("e", 1), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 10 };
/**
 * Ends at 4 + 6.0000005 = 10.0000005 seconds, a hair past the asset's 10, and is still expected to
 * pass. It pins down that the comparison allows for rounding, so don't tidy the number to 6.
 */
const audioState = {
  version: 1,
  sourceStartSeconds: 4,
  sourceDurationSeconds: 6.0000005,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 0,
};
/**
 * Ends at 10.00001 seconds. Together with `audioState` this brackets the allowance: half a
 * millionth of a second over is accepted, ten millionths are not.
 */
const tooLong = { ...audioState, sourceDurationSeconds: 6.00001 };

/**
 * The given fields are spread last and typed as a bare object, so a row can pass wrong types and
 * unknown keys without the compiler objecting.
 */
const createClip = (clip: object) => ({ type: "clip.create", clip: { id: clipId, trackId, ...clip } });
const updateClip = (patch: object) => ({ type: "clip.update", clipId, patch });
const updateProject = (updates: object) => ({ type: "project.update", updates });
/**
 * The type is put together from its suffix: `effect("add", …)` gives `effect.add`, always on the
 * same track.
 */
const effect = (type: string, fields: object) => ({ type: `effect.${type}`, trackId, ...fields });

/** Each issue as its path and its message, or its code where the wording is the schema library's. */
function faultsOf(operation: unknown): string[] {
  // A valid operation has no error, hence an empty list. A fault of the operation itself has an
  // empty path and so starts with a colon, as in ": invalid_type". Only custom issues show their
  // message, which keeps the table independent of most of the library's wording.
  const issues = projectOperationSchema.safeParse(operation).error?.issues ?? [];
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

/**
 * Has no path of its own because it is reported on whichever half is missing: `clip.audioState`
 * when only the asset is there, `clip.asset` when only the state is.
 */
const PAIR = "Asset-backed clip.create requires audioState and audioState requires an asset";
const CLEAR_ASSET = "patch.audioState: Clearing an audio asset also requires audioState: null";
const CLEAR_STATE = "patch.asset: Clearing audioState also requires asset: null";
const NO_ASSET = "patch.asset: audioState requires an audio asset";
/**
 * Begins below the clip or patch; the rows prepend `clip.` or `patch.`, as the same rule holds for
 * creating and updating.
 */
const BEYOND = "audioState.sourceDurationSeconds: Audio source range exceeds asset duration";

// Checking has two layers: the base form, then the refinement across fields. A value out of range
// or a further key leaves the second layer running, so a `startBeat` of -1 is listed along with
// the source range fault. A value of the wrong type stops it: with `startBeat: "1"` the missing
// audio state goes unreported.
describe("a project operation", () => {
  // Each row holds a name, an operation and its faults in order. Names such as `constructor` and
  // `toString` are used on purpose: every object inherits them, so a plain lookup in a table of
  // known names would find something and let them through. The row with too long an order expects
  // its fault at index 9, since the nine effect kinds fill 0 to 8; likewise index 9 is the last
  // place for an effect and 10 is too big.
  it.each<[string, unknown, string[]]>([
    ["no record", [], [": invalid_type"]],
    ["an unknown type", { type: "constructor" }, ["type: invalid_union"]],
    ["a further key", { type: "clip.delete", clipId, force: true }, [": unrecognized_keys"]],

    ["an asset without a state", createClip({ asset }), [`clip.audioState: ${PAIR}`]],
    ["a state without an asset", createClip({ audioState }), [`clip.asset: ${PAIR}`]],
    ["a stretch as long as its asset", createClip({ asset, audioState }), []],
    ["a stretch beyond its asset", createClip({ asset, audioState: tooLong }), [`clip.${BEYOND}`]],
    [
      "an asset of unknown length",
      createClip({ asset: { ...asset, durationSeconds: undefined }, audioState: tooLong }),
      [],
    ],
    [
      "faults of both layers",
      createClip({ startBeat: -1, color: 3, asset, audioState: { ...tooLong, gainDb: 99 } }),
      ["clip.startBeat: too_small", "clip.audioState.gainDb: too_big", "clip: unrecognized_keys", `clip.${BEYOND}`],
    ],
    ["a fault of type, which ends it", createClip({ startBeat: "1", asset }), ["clip.startBeat: invalid_type"]],
    ["a beat that isn't finite", createClip({ startBeat: Number("1e999") }), ["clip.startBeat: invalid_type"]],

    ["a cleared asset only", updateClip({ asset: null }), [CLEAR_ASSET]],
    ["a cleared asset with a state", updateClip({ asset: null, audioState }), [CLEAR_ASSET, NO_ASSET]],
    ["a cleared state only", updateClip({ audioState: null }), [CLEAR_STATE]],
    ["a new stretch beyond its asset", updateClip({ asset, audioState: tooLong }), [`patch.${BEYOND}`]],
    ["both cleared", updateClip({ asset: null, audioState: null }), []],
    ["a new state for the same asset", updateClip({ audioState }), []],

    ["a whole tempo", updateProject({ tempo: 120 }), []],
    ["a broken tempo", updateProject({ tempo: 120.5 }), ["updates.tempo: invalid_type"]],
    ["no tempo", updateProject({ tempo: null }), []],
    ["an expected version", { type: "track.update", trackId, updates: { version: 3 } }, []],
    ["a negative version", { type: "track.update", trackId, updates: { version: -1 } }, ["updates.version: too_small"]],
    ["half a version", { type: "track.update", trackId, updates: { version: 2.5 } }, ["updates.version: invalid_type"]],

    [
      "no instrument",
      { type: "device.assign", trackId, deviceKind: "synth" },
      ["instrumentId: device.assign requires instrumentId and/or presetId"],
    ],
    [
      "no parameters",
      { type: "device.setParams", trackId, params: {} },
      ["params: params must include at least one entry"],
    ],
    [
      "an unknown parameter",
      { type: "device.setParams", trackId, params: { "instrument.synth.filter.q": 1, toString: 2 } },
      ['params.toString: Unknown device parameter path "toString"'],
    ],
    [
      "an unknown path",
      { type: "device.setParam", trackId, path: "instrument.synth.q", value: 1 },
      ["path: path must be a DEVICE_PARAMETER_PATHS entry (instrument.{device}.{path})"],
    ],
    [
      "a patch that no device takes",
      { type: "device.applyPatch", trackId, patch: { version: 3 } },
      ['patch: Unsupported device patch key "version"'],
    ],

    ["an effect by its kind", effect("add", { kind: "delay" }), []],
    [
      "an effect under another's id, too far down",
      effect("add", {
        kind: "delay",
        effectInstanceId: "reverb",
        index: 10,
        presetId: "Hall",
        params: { q: 1, wet: 2 },
      }),
      [
        "index: too_big",
        'effectInstanceId: effectInstanceId "reverb" must match kind "delay" under the flat unique-kind model',
        'presetId: Unknown preset "Hall" for effect kind "delay"',
        "params.wet: Too big: expected number to be <=1",
        'params: Unknown delay effect param key "q"',
      ],
    ],
    [
      "a parameter without a name, beside another fault",
      effect("add", { kind: "delay", effectInstanceId: "eq", params: { "": 1 } }),
      [
        "params: keys must not be empty",
        'effectInstanceId: effectInstanceId "eq" must match kind "delay" under the flat unique-kind model',
        'params: Unknown delay effect param key ""',
      ],
    ],
    ["the last place", effect("add", { kind: "delay", index: 9 }), []],
    ["no order", effect("reorder", { effectInstanceIds: [] }), ["effectInstanceIds: too_small"]],
    [
      "too long an order",
      effect("reorder", { effectInstanceIds: [...TRACK_EFFECT_KINDS, "constructor"] }),
      ["effectInstanceIds: too_big", 'effectInstanceIds.9: Unknown effect instance id "constructor"'],
    ],
    [
      "a route where there is none",
      effect("setRoute", { effectInstanceId: "eq", route: "send" }),
      ["route: setRoute is only valid for chorus/delay/reverb (got eq)"],
    ],
    [
      "another effect's preset",
      effect("applyPreset", { effectInstanceId: "reverb", presetId: "toString" }),
      ['presetId: Unknown preset "toString" for effect kind "reverb"'],
    ],
    [
      "no effect's id",
      effect("setParams", { effectInstanceId: "constructor", params: {} }),
      ["params: params must include at least one entry", 'effectInstanceId: Unknown effect instance id "constructor"'],
    ],
    [
      "another effect's parameter",
      effect("setParams", { effectInstanceId: "filter", params: { wet: 1 } }),
      ['params: Unknown filter effect param key "wet"'],
    ],
  ])("with %s", (_case, operation, faults) => {
    // Compares whole lists, so an additional fault, a missing one or a changed order of the checks
    // fails the row.
    expect(faultsOf(operation)).toEqual(faults);
  });

  // Here the error is a `ClockError`, which comes straight out of parsing, and not an issue
  // collected by the schema.
  it("never takes a version that can't be counted on for one that can", () => {
    // This is 2 to the power of 53, where adding 1 gives the same number again, so a later version
    // could not be told from this one.
    const version = Number.MAX_SAFE_INTEGER + 1;
    expect(() => validateOps([{ type: "track.delete", trackId, expectedVersion: version }])).toThrow(ClockError);
  });

  // The first operation is valid and the second is not, so the path has to start with 1, the index
  // in the list, followed by the path within the operation.
  it("is named by its place in a list", () => {
    const ops = [{ type: "clip.delete", clipId }, updateClip({ asset: null })];
    // The inner array must match in full: exactly one issue, although only its path is compared.
    expect(() => validateOps(ops)).toThrow(
      expect.objectContaining({ issues: [expect.objectContaining({ path: [1, "patch", "audioState"] })] }),
    );
    // Without the faulty operation the same list passes and comes back with equal content.
    expect(validateOps(ops.slice(0, 1))).toEqual(ops.slice(0, 1));
  });
});

describe("a batch of operations", () => {
  // The unchanged request has to pass first; only then does each refusal below show that the one
  // changed field caused it.
  it("is asked for strictly", () => {
    const request = { clientOpId: "op", baseRevision: 0, ops: [{ type: "clip.delete", clipId }] };
    expect(applyProjectOpsRequestSchema.safeParse(request).success).toBe(true);
    // Among these, an empty batch breaks the minimum of one operation, `extra` is refused because
    // the object is strict, and 1.5 is no whole revision.
    for (const change of [{ ops: [] }, { extra: 1 }, { clientOpId: "" }, { baseRevision: 1.5 }]) {
      expect(applyProjectOpsRequestSchema.safeParse({ ...request, ...change }).success).toBe(false);
    }
  });

  // Stored batches must stay readable, so fields added to the payload need a default. Making one
  // of the four below required would break reading those that lack it.
  it("is read from before it had lanes and audio clip states", () => {
    const payload = {
      eventId: uuid("d", 1),
      projectId: uuid("b", 1),
      actorId: uuid("f", 1),
      revision: 1,
      clientOpId: "op",
      source: "http",
      occurredAt: "2026-01-01T00:00:00Z",
      operations: [],
      affectedTrackIds: [],
      affectedClipIds: [clipId],
      deletedClipIds: [],
    };
    // The lists come out empty and the schema version 0. `projectUpdated` has no default and stays
    // absent.
    expect(persistedProjectOperationPayloadSchema.parse(payload)).toEqual({
      ...payload,
      deletedTrackIds: [],
      affectedAutomationLaneIds: [],
      deletedAutomationLaneIds: [],
      audioClipEditingSchemaVersion: 0,
    });
  });
});

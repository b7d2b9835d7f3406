/*
 * Applies device operations to a track in the working snapshot. Assignment changes the track's
 * identity and then drops pads or a sample that no longer fit. The other operations share one
 * path: each supplies a function that turns its input into a settings update, and
 * changeInstrumentSource merges that into the track and stores it. Audio tracks are refused before
 * any of this.
 */
import {
  type DeviceKind,
  defaultSynthPatchForPreset,
  lookupInstrumentParamSpec,
  mergeTrackInstrumentSource,
  pickDefined,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";
import {
  dropDrumPadsOnKitChange,
  effectiveTrackDeviceKind,
  keepOneSamplerSource,
  resolveAssignInstrumentId,
} from "./deviceIdentity.ts";
import {
  assertPatchMatchesDeviceKind,
  assertPathsMatchDeviceKind,
  deviceParameterMapToSourceUpdate,
  deviceParameterPathToSourceUpdate,
  devicePatchToSourceUpdate,
  patchHasMacroFields,
  resolveDeviceKindFromPath,
} from "./deviceParams.ts";
import { ProjectOpError } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { EngineProjectSnapshot, TrackRecord } from "./records.ts";
import type { assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation } from "./trackAutomation.ts";
import { requireTrack, storeChangedTrack } from "./trackChange.ts";
import { isAudioTrack } from "./trackKind.ts";
import type { BatchIds, WorkingSnapshot } from "./workingSnapshot.ts";

export function applyDeviceAssign(
  snapshot: WorkingSnapshot,
  op: OperationOf<"device.assign">,
  ids: BatchIds,
  assertNoOrphans: typeof assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation,
): void {
  const before = requireInstrumentDeviceTrack(snapshot, op.trackId);
  // This comes before anything is stored, so a refusal leaves the track as it was.
  if (op.deviceKind !== undefined) assertNoOrphans(snapshot, before.id, op.deviceKind, before.trackKind);
  // What the operation leaves out falls back to the track's own value. A preset given alone also
  // becomes the instrument: `presetId: "Saw Wave"` on a bare track sets both ids.
  const track = pickDefined({
    ...before,
    instrumentId: resolveAssignInstrumentId(op.instrumentId, op.presetId, before.instrumentId),
    presetId: op.presetId || before.presetId,
    deviceKind: op.deviceKind ?? before.deviceKind,
  });
  const withFittingPads = dropDrumPadsOnKitChange(before, track);
  // Both clean-up steps compare with `before`, so it must stay the track as it was. Passing true
  // marks this as an assignment, which lets a new instrument id oust the sample.
  storeChangedTrack(snapshot, keepOneSamplerSource(before, withFittingPads, true), ids);
}

export function applyDeviceSetParam(
  snapshot: WorkingSnapshot,
  { trackId, path, value }: OperationOf<"device.setParam">,
  ids: BatchIds,
): void {
  changeInstrumentSource(snapshot, trackId, ids, "Invalid device parameter", (track) => {
    // Checking the family first makes a wrong device the reported fault, even when the parameter
    // doesn't exist either.
    assertPathsMatchDeviceKind([path], editedDeviceKind(track, isSynthPath(path)));
    return deviceParameterPathToSourceUpdate(path, valueInRange(path, value));
  });
}

export function applyDeviceSetParams(
  snapshot: WorkingSnapshot,
  { trackId, params }: OperationOf<"device.setParams">,
  ids: BatchIds,
): void {
  changeInstrumentSource(snapshot, trackId, ids, "Invalid device parameters", (track) => {
    const paths = Object.keys(params);
    // A bare track counts as a synthesizer only if every path is a synth path. With mixed paths
    // its kind stays open, and the first path that names a family is refused.
    assertPathsMatchDeviceKind(paths, editedDeviceKind(track, paths.every(isSynthPath)));
    const inRange = Object.entries(params).map(([path, value]) => [path, valueInRange(path, value)]);
    return deviceParameterMapToSourceUpdate(Object.fromEntries(inRange));
  });
}

/** A track that keeps only changes to its preset keeps them as they come, and no operation could write back a wrong one. */
function valueInRange(path: string, value: number): number {
  // `instrument.synth.filter.q` gives the kind `synth` and the parameter `filter.q`.
  const [, deviceKind, ...param] = path.split(".");
  const spec = lookupInstrumentParamSpec(deviceKind as DeviceKind, param.join("."));
  // An unknown parameter or a number that isn't finite passes unchanged, so that the conversion
  // after this can refuse it. Without the finite check, infinity would quietly become the maximum.
  return spec && Number.isFinite(value) ? Math.min(Math.max(value, spec.min), spec.max) : value;
}

export function applyDeviceApplyPatch(
  snapshot: WorkingSnapshot,
  { trackId, patch }: OperationOf<"device.applyPatch">,
  ids: BatchIds,
): void {
  changeInstrumentSource(snapshot, trackId, ids, "Invalid device patch", (track) => {
    // A patch without macros counts as a synth edit, so a bare track takes it.
    assertPatchMatchesDeviceKind(patch, editedDeviceKind(track, !patchHasMacroFields(patch)));
    return devicePatchToSourceUpdate(patch);
  });
}

export function applyDeviceClearPatch(
  snapshot: WorkingSnapshot,
  { trackId }: OperationOf<"device.clearPatch">,
  ids: BatchIds,
): void {
  changeInstrumentSource(snapshot, trackId, ids, "Invalid device patch", () => ({ synthPatch: null }));
}

function changeInstrumentSource(
  snapshot: WorkingSnapshot,
  trackId: string,
  ids: BatchIds,
  unexplainedFault: string,
  updateFor: (track: TrackRecord) => TrackInstrumentSourceUpdate,
): void {
  const track = requireInstrumentDeviceTrack(snapshot, trackId);
  let instrumentSource: TrackRecord["instrumentSource"];
  try {
    const update = updateFor(track);
    // This is the base that the merge gets for changes to a preset; the preset id goes before the
    // instrument id.
    const presetPatch = defaultSynthPatchForPreset(
      track.presetId || track.instrumentId,
      track.instrumentSource?.synthVoice,
    );
    instrumentSource = mergeTrackInstrumentSource(track.instrumentSource, update, presetPatch);
  } catch (error) {
    // Faults from checking, converting and merging all become one kind of error. The general text
    // serves when something other than an Error was thrown, or one without a message. Storing
    // stays outside the try, so its errors keep their own code.
    throw new ProjectOpError((error instanceof Error && error.message) || unexplainedFault, "22023");
  }
  storeChangedTrack(snapshot, { ...track, instrumentSource }, ids);
}

/** A track that was never given an instrument plays its own sample, or else a synthesizer. */
function editedDeviceKind(track: TrackRecord, isSynthEdit: boolean): DeviceKind | undefined {
  // The sample decides before the edit does: a synth edit on a track with its own sample is
  // refused, not taken as a change of device.
  const impliedKind = track.instrumentSource?.samplerSample ? "sampler" : isSynthEdit ? "synth" : undefined;
  return effectiveTrackDeviceKind(track) ?? impliedKind;
}

const isSynthPath = (path: string): boolean => resolveDeviceKindFromPath(path) === "synth";

export function requireInstrumentDeviceTrack(snapshot: EngineProjectSnapshot, trackId: string): TrackRecord {
  const track = requireTrack(snapshot, trackId);
  if (!isAudioTrack(track)) return track;
  throw new ProjectOpError(
    "Audio tracks do not support instrument device operations; target a MIDI track instead.",
    "22023",
  );
}

/*
 * Builds the project operations for the device edits of one track. Each operation is applied to a
 * running trial state as soon as it is built, so every edit is checked against the device that the
 * edits before it have left, and a bad one throws before anything is returned. After the last
 * assignment, a track update may follow that replaces leftovers of the former sound. The trial
 * state is dropped; the caller gets only the operations.
 */
import { trackDeviceKind } from "@corvane/page/project/read";
import {
  applyProjectOperations,
  assertPatchMatchesDeviceKind,
  assertPathsMatchDeviceKind,
  type EngineProjectSnapshot,
  findTrack,
  isAudioTrack,
  type ProjectOperation,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import {
  type DeviceKind,
  isUserPresetId,
  macrosOfNewInstrument,
  mergeTrackInstrumentSource,
  normalizeTrackInstrumentSource,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";
import { EditDeviceValidationError } from "../../results/toolError.ts";
import type { ResolvedDeviceEdit } from "./resolveAssignments.ts";

export function requireInstrumentTrack(project: EngineProjectSnapshot, trackId: string): TrackRecord {
  const track = findTrack(project, trackId);
  if (!track) throw new EditDeviceValidationError(`Track not found: ${trackId}`, "ENTITY_NOT_FOUND");
  if (!isAudioTrack(track)) return track;
  throw new EditDeviceValidationError(
    "Audio tracks do not support instrument device operations; target a MIDI track instead.",
  );
}

/**
 * `satisfies` makes the compiler demand an entry for each edit op, which the cast at the place of
 * use would not.
 */
const OPERATION_TYPES = {
  assign: "device.assign",
  set_param: "device.setParam",
  set_params: "device.setParams",
  apply_patch: "device.applyPatch",
  clear_patch: "device.clearPatch",
} as const satisfies Record<ResolvedDeviceEdit["op"], ProjectOperation["type"]>;

/** `userPresetSound` is that of the last assignment, or else of the track, if it is a user preset. */
export function buildDeviceOperations(
  project: EngineProjectSnapshot,
  trackId: string,
  edits: readonly ResolvedDeviceEdit[],
  userPresetSound?: TrackInstrumentSourceUpdate,
): readonly ProjectOperation[] {
  // The given preset sound belongs to this assignment, so earlier ones get no sound of their own.
  // Without an assignment this is -1, which no index equals.
  const lastAssign = edits.findLastIndex(({ op }) => op === "assign");
  const operations: ProjectOperation[] = [];
  let state = project;
  const add = (operation: ProjectOperation) => {
    state = applyProjectOperations(state, [operation]).snapshot;
    operations.push(operation);
  };
  for (const [index, edit] of edits.entries()) {
    const track = requireInstrumentTrack(state, trackId);
    assertFitsDevice(track, edit);
    const { op, ...fields } = edit;
    // Without its patch, a user preset would be the synth's first sound.
    if (op === "clear_patch" && userPresetSound && isUserPresetId(track.presetId)) {
      // The preset's sound is merged back in and `device.clearPatch` isn't sent at all.
      const instrumentSource = mergeTrackInstrumentSource(track.instrumentSource, userPresetSound);
      add({ type: "track.update", trackId, updates: { instrumentSource } });
      continue;
    }
    add({ type: OPERATION_TYPES[op], trackId, ...fields } as ProjectOperation);
    if (index !== lastAssign) continue;
    // Read from the project as it was at the start, not from the running state: for a synth that
    // is assigned another kind and then a synth again, the former kind is synth.
    const formerKind = trackDeviceKind(requireInstrumentTrack(project, trackId));
    const instrumentSource = soundOfAssignment(requireInstrumentTrack(state, trackId), formerKind, userPresetSound);
    if (instrumentSource) add({ type: "track.update", trackId, updates: { instrumentSource } });
  }
  return operations;
}

/**
 * Must run on the running state's track, since an assignment earlier in the batch can change which
 * paths and patches fit. Mismatches are rethrown as validation errors with the same message.
 */
function assertFitsDevice(track: TrackRecord, edit: ResolvedDeviceEdit): void {
  const deviceKind = trackDeviceKind(track);
  try {
    if (edit.op === "set_param") assertPathsMatchDeviceKind([edit.path], deviceKind);
    if (edit.op === "set_params") assertPathsMatchDeviceKind(Object.keys(edit.params), deviceKind);
    if (edit.op === "apply_patch") assertPatchMatchesDeviceKind(edit.patch, deviceKind);
  } catch (error) {
    throw new EditDeviceValidationError((error as Error).message);
  }
}

/** The new preset's own: what the track had of another sound would drown it. Undefined when there is none of that. */
function soundOfAssignment(
  track: TrackRecord,
  formerKind: DeviceKind,
  userPresetSound: TrackInstrumentSourceUpdate | undefined,
) {
  const kind = trackDeviceKind(track);
  // A synth without a user preset gets explicit nulls, which take the old patch and voice away;
  // leaving the keys out would not ask for that. Other kinds are only given macros.
  const preset = kind === "synth" ? (userPresetSound ?? { synthPatch: null, synthVoice: null }) : {};
  const sound = mergeTrackInstrumentSource(track.instrumentSource, {
    ...preset,
    ...macrosOfNewInstrument(kind, formerKind),
  });
  // Compared in normalized form, so that a mere difference in notation doesn't cause an extra
  // track update.
  return valuesEqual(sound, normalizeTrackInstrumentSource(track.instrumentSource)) ? undefined : sound;
}

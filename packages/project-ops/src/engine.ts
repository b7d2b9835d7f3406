import { reconcileAudioCrossfades } from "./audioClip.ts";
import {
  applyAutomationLaneCreate,
  applyAutomationLaneDelete,
  applyAutomationLaneSetEnabled,
  applyAutomationModeSet,
  applyAutomationPointAdd,
  applyAutomationPointDelete,
  applyAutomationPointMove,
  applyAutomationPointsReplace,
} from "./automationOps.ts";
import {
  applyClipCreate,
  applyClipDelete,
  applyClipDuplicate,
  applyClipSplit,
  applySharedClipMutation,
} from "./clipOps.ts";
import {
  applyDeviceApplyPatch,
  applyDeviceAssign,
  applyDeviceClearPatch,
  applyDeviceSetParam,
  applyDeviceSetParams,
} from "./deviceOps.ts";
import {
  applyEffectAdd,
  applyEffectApplyPreset,
  applyEffectRemove,
  applyEffectReorder,
  applyEffectSetBypass,
  applyEffectSetParams,
  applyEffectSetRoute,
} from "./effectOps.ts";
import { ProjectOpError, unsupportedOperation } from "./errors.ts";
import { withLatestGuard } from "./guards.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { applyPreviewAccept, applyPreviewReject } from "./previewOps.ts";
import { applyProjectUpdate } from "./projectUpdate.ts";
import type { ClipRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";
import {
  assertTrackUpdateDoesNotOrphanEffectAutomation,
  assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation,
} from "./trackAutomation.ts";
import { applyTrackDuplicate } from "./trackDuplicate.ts";
import { applyTrackCreate, applyTrackDelete, applyTrackReorder, applyTrackUpdate } from "./trackOps.ts";
import { valuesEqual } from "./valueEqual.ts";
import { beginWorkingSnapshot, replaceTrack, type TouchedIds, type WorkingSnapshot } from "./workingSnapshot.ts";

export interface ProjectOperationOptions {
  /** The current time as ISO 8601 text. Whoever replays a stored batch gives the time at which it was made. */
  readonly now?: () => string;
  /** Whoever replays a stored batch gives one that fails: see `materializeGeneratedIds`. */
  readonly generateId?: () => string;
  /** "latest" takes every expected version to be the present one; otherwise a wrong one refuses the batch. */
  readonly guardPolicy?: "latest";
  /** Whoever works for others ends a batch that takes too long by failing here. */
  readonly beforeEach?: () => void;
}

export interface ProjectMutationResult extends TouchedIds<string[]> {
  readonly snapshot: EngineProjectSnapshot;
  /** With the guards that were applied. */
  readonly appliedOps: readonly ProjectOperation[];
  readonly projectUpdated: boolean;
}

/**
 * The only way in which a project changes. The operations apply in order, all or none: the first refusal leaves the
 * given snapshot as the project's state. They are expected to have passed `projectOperationSchema`.
 */
export function applyProjectOperations(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  options: ProjectOperationOptions = {},
): ProjectMutationResult {
  if (operations.length === 0) throw new ProjectOpError("At least one project operation is required", "22023");
  const batch: Batch = {
    snapshot: beginWorkingSnapshot(snapshot),
    now: options.now ?? (() => new Date().toISOString()),
    generateId: options.generateId ?? (() => crypto.randomUUID()),
    ids: {
      affectedTrackIds: [],
      affectedClipIds: [],
      affectedAutomationLaneIds: [],
      deletedClipIds: [],
      deletedTrackIds: [],
      deletedAutomationLaneIds: [],
    },
  };

  const appliedOps = operations.map((given) => {
    options.beforeEach?.();
    const operation = options.guardPolicy === "latest" ? withLatestGuard(batch.snapshot, given) : given;
    applyOperation(batch, operation);
    return operation;
  });
  if (operations.some((op) => op.type === "project.update" && op.updates.tempo !== undefined)) {
    leaveRetimedBack(batch, snapshot);
  }
  dropBrokenCrossfades(batch);
  leaveNotesToClips(batch, snapshot);

  const revision = snapshot.revision + 1;
  return {
    snapshot: { ...batch.snapshot, revision, project: { ...batch.snapshot.project, revision } },
    appliedOps,
    ...batch.ids,
    projectUpdated: operations.some((operation) => operation.type === "project.update"),
  };
}

interface Batch {
  readonly snapshot: WorkingSnapshot;
  readonly now: () => string;
  readonly generateId: () => string;
  readonly ids: { -readonly [List in keyof TouchedIds]: string[] };
}

function applyOperation({ snapshot, now, generateId, ids }: Batch, op: ProjectOperation) {
  switch (op.type) {
    case "track.create":
      return applyTrackCreate(snapshot, op, generateId, ids);
    case "track.delete":
      return applyTrackDelete(snapshot, op, ids);
    case "track.update":
      return applyTrackUpdate(snapshot, op, ids);
    case "track.reorder":
      return applyTrackReorder(snapshot, op, ids);
    case "track.duplicate":
      return applyTrackDuplicate(snapshot, op, ids);

    case "clip.create":
      return applyClipCreate(snapshot, op, ids);
    case "clip.move":
    case "clip.transfer":
    case "clip.resize":
    case "clip.update":
    case "clip.content.replace":
      return applySharedClipMutation(snapshot, op, ids);
    case "clip.delete":
      return applyClipDelete(snapshot, op, ids);
    case "clip.split":
      return applyClipSplit(snapshot, op, ids);
    case "clip.duplicate":
      return applyClipDuplicate(snapshot, op, ids);

    case "preview.accept":
      return applyPreviewAccept(snapshot, op, ids);
    case "preview.reject":
      return applyPreviewReject(snapshot, op, ids);

    case "project.update":
      return applyProjectUpdate(snapshot, op.updates, now, ids);

    case "automation.lane.create":
      return applyAutomationLaneCreate(snapshot, op, ids);
    case "automation.lane.delete":
      return applyAutomationLaneDelete(snapshot, op, ids);
    case "automation.lane.setEnabled":
      return applyAutomationLaneSetEnabled(snapshot, op, ids);
    case "automation.point.add":
      return applyAutomationPointAdd(snapshot, op, ids);
    case "automation.point.move":
      return applyAutomationPointMove(snapshot, op, ids);
    case "automation.point.delete":
      return applyAutomationPointDelete(snapshot, op, ids);
    case "automation.points.replace":
      return applyAutomationPointsReplace(snapshot, op, ids);
    case "automation.mode.set":
      return applyAutomationModeSet(snapshot, op, ids);

    case "device.assign":
      return applyDeviceAssign(snapshot, op, ids, assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation);
    case "device.setParam":
      return applyDeviceSetParam(snapshot, op, ids);
    case "device.setParams":
      return applyDeviceSetParams(snapshot, op, ids);
    case "device.applyPatch":
      return applyDeviceApplyPatch(snapshot, op, ids);
    case "device.clearPatch":
      return applyDeviceClearPatch(snapshot, op, ids);

    case "effect.add":
      return applyEffectAdd(snapshot, op, ids, assertTrackUpdateDoesNotOrphanEffectAutomation);
    case "effect.remove":
      return applyEffectRemove(snapshot, op, ids, assertTrackUpdateDoesNotOrphanEffectAutomation);
    case "effect.reorder":
      return applyEffectReorder(snapshot, op, ids, assertTrackUpdateDoesNotOrphanEffectAutomation);
    case "effect.setBypass":
      return applyEffectSetBypass(snapshot, op, ids);
    case "effect.setRoute":
      return applyEffectSetRoute(snapshot, op, ids);
    case "effect.applyPreset":
      return applyEffectApplyPreset(snapshot, op, ids);
    case "effect.setParams":
      return applyEffectSetParams(snapshot, op, ids);

    default:
      op satisfies never;
      throw unsupportedOperation((op as { type?: unknown }).type);
  }
}

/**
 * Where a batch ends at the tempo at which it began, sounds have their former lengths again. They count as untouched, so
 * that nobody's edit of one of them is in conflict with it.
 */
function leaveRetimedBack({ snapshot, ids }: Batch, before: EngineProjectSnapshot): void {
  if (snapshot.project.tempo !== before.project.tempo) return;
  const earlier = new Map(before.clips.map((clip) => [clip.id, clip]));
  const untouched = new Set<string>();
  snapshot.clips = snapshot.clips.map((clip) => {
    const was = earlier.get(clip.id);
    if (!was?.audioState || was === clip) return clip;
    const { version, lengthBeats, contentOffsetBeats } = was;
    if (!valuesEqual({ ...clip, version, lengthBeats, contentOffsetBeats }, was)) return clip;
    untouched.add(clip.id);
    return was;
  });
  ids.affectedClipIds = ids.affectedClipIds.filter((id) => !untouched.has(id));
}

/** A crossfade depends on the next clip, which any operation of the batch may have moved: judged once, at the end. */
function dropBrokenCrossfades({ snapshot, ids }: Batch): void {
  const clipIds = new Set(reconcileAudioCrossfades(snapshot));
  if (clipIds.size === 0) return;
  const trackIds = snapshot.clips.filter((clip) => clipIds.has(clip.id)).map((clip) => clip.trackId);
  ids.affectedClipIds = [...new Set([...ids.affectedClipIds, ...clipIds])];
  ids.affectedTrackIds = [...new Set([...ids.affectedTrackIds, ...trackIds])];
}

/**
 * An older project may have notes on a track itself, which sound while the track has no clip. With the first change of
 * notes in its clips they are over: they would come back when the last clip is deleted. An empty clip only hides them.
 */
function leaveNotesToClips({ snapshot, ids }: Batch, before: EngineProjectSnapshot): void {
  const older = snapshot.tracks.filter((track) => hasText(track) && ids.affectedTrackIds.includes(track.id));
  if (older.length === 0) return;
  const touched = new Set([...ids.affectedClipIds, ...ids.deletedClipIds]);
  const written = [...before.clips, ...snapshot.clips].filter((clip) => touched.has(clip.id) && hasText(clip));
  const trackIds = new Set(written.map(({ trackId }) => trackId));
  for (const track of older) if (trackIds.has(track.id)) replaceTrack(snapshot, { ...track, ravoscript: "" });
}

const hasText = ({ ravoscript }: TrackRecord | ClipRecord): boolean => ravoscript.trim() !== "";

import {
  type AutomationLaneRecord,
  type ClipRecord,
  type EngineProjectSnapshot,
  type HistoryStepBasis,
  indexById,
  type KeptEntity,
  nextEntityVersion,
  type ProjectOperation,
  restoreEntities,
  withGuardVersion,
} from "@corvane/project-ops";
import { HISTORY_RESTORE_DEFAULTS, PROJECT_GROUPS } from "./fieldGroups.ts";
import { planClips } from "./planClips.ts";
import type { RestoreStep, Wanted } from "./planEntities.ts";
import { planLanes } from "./planLanes.ts";
import { planTracks } from "./planTracks.ts";
import { type Tally, threeWay } from "./threeWay.ts";

export type HistoryDirection = "undo" | "redo";

/** What fields stand for where a recorded entity lacks them. */
export interface HistoryDefaults {
  readonly track?: Readonly<Record<string, unknown>>;
  readonly project?: Readonly<Record<string, unknown>>;
}

export interface HistoryRestoreOptions {
  readonly defaults?: HistoryDefaults | undefined;
  /** The canonical text of a time signature. Without it, notes are written back whatever the meter. */
  readonly meterOf?: (timeSignature: string | null | undefined) => string;
  /** Whether a deleted track whose name is taken by now comes back with a number behind it. Else it stays deleted. */
  readonly mayNumberNames?: boolean;
  /** Whether a clip whose whole place others have taken comes back on a new track. Else it stays deleted. */
  readonly mayAddTracks?: boolean;
  /** The clips as they were then, where the step's own have what others did since. */
  readonly formerClips?: readonly ClipRecord[];
}

export interface HistoryRestorePlan extends Readonly<Tally> {
  /** To be applied as one batch, with the guard policy "latest". */
  readonly ops: readonly ProjectOperation[];
  /** The time signature in which the step's notes were written. */
  readonly textMeter?: string;
  /** The time signature that the project will have. */
  readonly finalMeter?: string;
  /** What of the skipped couldn't be put back, though nobody has changed it. */
  readonly kept: readonly KeptEntity[];
  /** Whether all that is skipped is so because other clips are in its place. */
  readonly placesTaken?: true;
  /** Whether clips came back on a new track, because others are in their place. */
  readonly onNewTrack?: true;
}

/**
 * The operations that undo or redo a step on the project as it is now. What others have changed since stays theirs and
 * counts as skipped; everything else is restored.
 */
export function planHistoryRestore(
  basis: HistoryStepBasis,
  direction: HistoryDirection,
  live: EngineProjectSnapshot,
  { defaults, meterOf, mayNumberNames = false, mayAddTracks = false, formerClips }: HistoryRestoreOptions = {},
): HistoryRestorePlan {
  const [from, to] = direction === "undo" ? [basis.after, basis.before] : [basis.before, basis.after];
  const tally: Tally = { restored: 0, skipped: 0, meterSkipped: 0 };
  const step = { live, from, to, tally };

  const projectDefaults = { ...HISTORY_RESTORE_DEFAULTS.project, ...defaults?.project };
  const project =
    from.project && to.project
      ? threeWay(live.project, from.project, to.project, PROJECT_GROUPS, tally, projectDefaults)
      : undefined;
  const { timeSignature, tempo } = project ?? live.project;
  const finalMeter = meterOf?.(timeSignature);
  const { before, after } = basis.meter ?? {};
  const [fromMeter, textMeter] = direction === "undo" ? [after, before] : [before, after];
  const liveMeter = meterOf?.(live.project.timeSignature);

  const trackDefaults = { ...HISTORY_RESTORE_DEFAULTS.track, ...defaults?.track };
  const tracks = planTracks(step, { defaults: trackDefaults, mayNumberNames });
  const trackIds = new Set(
    [...live.tracks.map(({ id }) => id), ...tracks.keys()].filter((id) => tracks.get(id) !== null),
  );
  const clips = planClips(step, {
    trackIds,
    tempo,
    meters:
      fromMeter !== undefined && liveMeter !== undefined && finalMeter !== undefined
        ? { from: fromMeter, live: liveMeter, final: finalMeter }
        : undefined,
    mayWriteNotes: !meterOf || (textMeter !== undefined && textMeter === finalMeter),
    mayRecreate: !meterOf || textMeter !== undefined,
  });
  const automationLanes = leaveLanesOfOthers(planLanes(step, trackIds), step, clips);

  const wanted = {
    project,
    tracks,
    clips,
    formerClips: formerClips ?? Object.values(to.clips),
    automationLanes,
    mayAddTracks,
  };
  const { operations, kept, coveredClipIds, besideClipIds } = restoreEntities(live, wanted);
  // What came back in part counts as both, also a clip that has only grown as far as others leave room.
  const changedIds = new Set(operations.map((op) => (op.type === "clip.update" ? op.clipId : null)));
  const left = kept.filter(({ entityId }) => !changedIds.has(entityId));
  const skipped = tally.skipped + kept.length + coveredClipIds.length;
  const coveredCount = kept.filter(({ entityType }) => entityType === "clip").length + coveredClipIds.length;
  return {
    ops: guardClipOps(withoutNeedlessDeletions(operations, live), live.clips),
    restored: Math.max(0, tally.restored - left.length),
    skipped,
    meterSkipped: tally.meterSkipped,
    ...(textMeter !== undefined && { textMeter }),
    ...(finalMeter !== undefined && { finalMeter }),
    kept,
    ...(coveredCount > 0 && coveredCount === skipped && { placesTaken: true }),
    ...(besideClipIds.length > 0 && { onNewTrack: true }),
  };
}

/** A new track that stays for the clips that others have put on it keeps its automation, too: they have heard them with it. */
function leaveLanesOfOthers(
  lanes: Wanted<AutomationLaneRecord>,
  { live, from, to }: RestoreStep,
  clips: Wanted<ClipRecord>,
): Wanted<AutomationLaneRecord> {
  const isStaying = ({ id, trackId }: ClipRecord) => {
    const wanted = clips.get(id);
    return from.tracks[trackId] && !to.tracks[trackId] && (wanted === undefined || wanted?.trackId === trackId);
  };
  const heardTrackIds = new Set(live.clips.filter(isStaying).map(({ trackId }) => trackId));
  const heard = live.automationLanes?.filter(({ trackId }) => heardTrackIds.has(trackId ?? "")) ?? [];
  const heardIds = new Set(heard.map(({ id }) => id));
  return new Map([...lanes].filter(([id, lane]) => lane !== null || !heardIds.has(id)));
}

/** A deleted track takes its lanes with it. */
function withoutNeedlessDeletions(
  operations: readonly ProjectOperation[],
  { automationLanes }: EngineProjectSnapshot,
): ProjectOperation[] {
  const deletedTrackIds = new Set(operations.map((op) => (op.type === "track.delete" ? op.trackId : null)));
  const lanes = indexById(automationLanes);
  return operations.filter((op) => {
    const trackId = op.type === "automation.lane.delete" && lanes.get(op.laneId)?.trackId;
    return !trackId || !deletedTrackIds.has(trackId);
  });
}

/** Each change of a clip expects the version that the one before it leaves. */
function guardClipOps(operations: readonly ProjectOperation[], clips: readonly ClipRecord[]): ProjectOperation[] {
  const guardedIds = new Set(operations.map((op) => (isGuarded(op) ? op.clipId : null)));
  const guarded = clips.filter(({ id }) => guardedIds.has(id));
  const versions = new Map(guarded.map(({ id, version }) => [id, version]));
  return operations.map((operation) => {
    // Sounds get another length by it, and so another version.
    if (operation.type === "project.update" && operation.updates.tempo !== undefined) versions.clear();
    if (!isGuarded(operation)) return operation;
    const version = versions.get(operation.clipId);
    if (version === undefined) return operation;
    versions.set(operation.clipId, nextEntityVersion(version));
    return withGuardVersion(operation, version);
  });
}

const isGuarded = (operation: ProjectOperation) => operation.type === "clip.update" || operation.type === "clip.delete";

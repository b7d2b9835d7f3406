import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  type GuardedProjectInverse,
  type HistoryMeter,
  hasAutomationTarget,
  operationRefusal,
  ProjectOpError,
  type ProjectOperation,
  type TrackRecord,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { soundsAlike } from "./besideOthersSound.ts";
import { same } from "./fieldGroups.ts";
import { normalizeHistoryMeter } from "./historyMeter.ts";
import { planStepRestore } from "./planStepRestore.ts";
import { type NotesSince, stepOnPresent } from "./stepOnPresent.ts";

interface InversePlan {
  /** None when nothing is left to take back. They expect no versions, so that they can be joined with others. */
  readonly operations: readonly ProjectOperation[];
  /** The project after them. */
  readonly snapshot: EngineProjectSnapshot;
}

interface InverseOptions {
  /** The meter on the two sides of the batch, where it is known. */
  readonly meter?: HistoryMeter | undefined;
  /** The time at which the operations are tried, as ISO 8601 text. */
  readonly now?: () => string;
  /** Whether what can't be put back may stay as it is. Else it fails. */
  readonly mayLeaveRest?: boolean;
  /** What was written in its clips since, where that is known. */
  readonly notesSince?: NotesSince | undefined;
}

/**
 * Whether `planInverseOn` can take the batch back. No recorded operations bring a deleted track back, or take an
 * instrument's first settings away, but they can be planned from what there was.
 */
export function isRevertible({ supported, beforeSnapshots, afterSnapshots }: GuardedProjectInverse): boolean {
  return (
    supported ||
    Object.entries(beforeSnapshots.tracks).some(([id, before]) => {
      const after = afterSnapshots.tracks[id];
      return !after || hasFirstSettings(before, after);
    })
  );
}

const hasFirstSettings = (before: TrackRecord, after: TrackRecord): boolean =>
  !before.instrumentSource && after.instrumentSource !== undefined && before.instrumentId === after.instrumentId;

/**
 * Takes back what a batch did, also where others have changed it since: whoever minds that asks
 * `findGuardedInverseConflicts` first. A name that is taken by now gets a number, a clip takes the room that is left, and
 * what others have deleted stays deleted. Fails with the reason when something can't be put back.
 */
export function planInverseOn(
  live: EngineProjectSnapshot,
  inverse: GuardedProjectInverse,
  { meter: recordedMeter, now, mayLeaveRest = false, notesSince }: InverseOptions = {},
): InversePlan {
  const liveMeter = normalizeHistoryMeter(live.project.timeSignature);
  const meter = meterOf(inverse) ?? recordedMeter ?? { before: liveMeter, after: liveMeter };
  const apply = (operations: readonly ProjectOperation[]): InversePlan => {
    if (operations.length === 0) return { operations, snapshot: live };
    return { operations, snapshot: applyProjectOperations(live, operations, now && { now }).snapshot };
  };

  // Notes mean something else in another meter, and the recorded operations know only the one of their time. They also
  // write all notes of a clip, all points of a lane, or all settings of an instrument or an audio clip, of which others have
  // changed some since. Nor do they know where these have moved a clip, or cut it.
  const isAsThen =
    meter.before === liveMeter &&
    meter.after === liveMeter &&
    hasContentAsLeft(live, inverse) &&
    !leadsThroughOtherTempo(inverse);
  if (inverse.supported && isAsThen) {
    try {
      return apply(inverse.inverseOps);
    } catch (error) {
      if (!operationRefusal(error)) throw error;
    }
  }

  const step = stepOnPresent(live, inverse.beforeSnapshots, inverse.afterSnapshots, meter, notesSince);
  const { ops, kept } = planStepRestore(step, "undo", live, {
    formerClips: Object.values(inverse.beforeSnapshots.clips),
  });
  const plan = apply(ops.map(withoutGuardVersion));
  const { automationLanes } = step.before;
  // Automation goes with the effect or the device that it moved.
  const refused = kept.find(
    ({ entityType, entityId }) =>
      entityType !== "automation_lane" || hasAutomationTarget(plan.snapshot, automationLanes[entityId]!),
  );
  if (refused && !mayLeaveRest) throw new ProjectOpError(refused.reason, "P0001");
  return plan;
}

/** The operations lead back to the tempo of their time, though the batch hadn't changed it. */
const leadsThroughOtherTempo = ({ inverseOps, beforeSnapshots, afterSnapshots }: GuardedProjectInverse): boolean =>
  beforeSnapshots.project?.tempo === afterSnapshots.project?.tempo &&
  inverseOps.some((op) => op.type === "project.update" && op.updates.tempo !== undefined);

function hasContentAsLeft(
  { tracks, clips, automationLanes = [] }: EngineProjectSnapshot,
  inverse: GuardedProjectInverse,
): boolean {
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const isAsLeft = (earlier: unknown, later: unknown, live: unknown) => same(earlier, later) || same(later, live);
  return (
    automationLanes.every(({ id, points }) => {
      const [one, other] = [before.automationLanes[id], after.automationLanes[id]];
      return !one || !other || isAsLeft(one.points, other.points, points);
    }) &&
    tracks.every((track) => {
      const [one, other] = [before.tracks[track.id], after.tracks[track.id]];
      return !one || !other || soundsAlike(one, other) || soundsAlike(other, track);
    }) &&
    clips.every(({ id, trackId, startBeat, lengthBeats, audioState, ravoscript }) => {
      const [one, other] = [before.clips[id], after.clips[id]];
      // A new clip is to go with its new track, unless it has left that.
      if (!one || !other) return !other || trackId === other.trackId;
      const isMoved = one.trackId !== other.trackId || one.startBeat !== other.startBeat;
      return (
        (!isMoved || (other.startBeat === startBeat && other.lengthBeats === lengthBeats)) &&
        isAsLeft(one.audioState, other.audioState, audioState) &&
        isAsLeft(one.ravoscript, other.ravoscript, ravoscript)
      );
    })
  );
}

function meterOf({ beforeSnapshots, afterSnapshots }: GuardedProjectInverse): HistoryMeter | undefined {
  const [before, after] = [beforeSnapshots.project, afterSnapshots.project];
  if (!before || !after) return undefined;
  return { before: normalizeHistoryMeter(before.timeSignature), after: normalizeHistoryMeter(after.timeSignature) };
}

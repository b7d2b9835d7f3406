import type { SavedEntity } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  createdIds,
  currentInsertOrder,
  type EngineProjectSnapshot,
  findAutomationLane,
  findTrack,
  type GuardedProjectInverse,
  type ProjectOperation,
  resolveEffectKind,
  valuesEqual,
  withLastingTarget,
} from "@corvane/project-ops";

export interface WithKeptAutomation {
  readonly ops: readonly ProjectOperation[];
  /** Each under its track's name. */
  readonly lanes: readonly SavedEntity[];
  readonly effects: readonly SavedEntity[];
}

/**
 * Somebody deletes automation while another person draws in it, or removes an effect while another person automates it.
 * What whoever deleted it never saw stays, with the effect that it moves.
 */
export function keepAutomationOfOthers(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  revert: GuardedProjectInverse,
): WithKeptAutomation {
  const replaced = new Set(ops.flatMap(createdIds));
  const [lanes, effects]: SavedEntity[][] = [[], []];
  const nameOf = (trackId: string | null) => (trackId && findTrack(live, trackId)?.name) || "Master";
  const remaining = new Map(live.automationLanes?.map((lane) => [lane.id, withLastingTarget(lane, live.tracks)]));
  const kept = ops.filter((op) => {
    if (op.type === "automation.lane.delete") {
      const lane = replaced.has(op.laneId) ? undefined : remaining.get(op.laneId);
      if (lane && hasNewPoints(lane, revert)) {
        lanes!.push({ id: lane.id, name: nameOf(lane.trackId) });
        return false;
      }
      remaining.delete(op.laneId);
    }
    if (op.type !== "effect.remove" || !isInstalled(live, op) || !remaining.values().some(movesEffect(op))) return true;
    effects!.push({ id: op.effectInstanceId, name: nameOf(op.trackId) });
    return false;
  });
  return { ops: kept, lanes: lanes!, effects: effects! };
}

/** Whether the lane has points that nobody on this device had seen when they deleted it. */
export function hasNewPoints(
  { id, points }: AutomationLaneRecord,
  { beforeSnapshots }: GuardedProjectInverse,
): boolean {
  const seen = beforeSnapshots.automationLanes[id]?.points ?? [];
  return points.some((point) => !seen.some((other) => valuesEqual(other, point)));
}

/** Whether others have automated something, or drawn on, where the waiting operations delete automation or what it moves. */
export function mustKeepAutomation(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const deleted = new Set(
    operations.flatMap((op) => {
      if (op.type === "automation.lane.delete") return op.laneId;
      return op.type === "track.delete" || op.type === "effect.remove" ? op.trackId : [];
    }),
  );
  if (deleted.size === 0) return false;
  return (after.automationLanes ?? []).some(
    ({ id, trackId, points }) =>
      (deleted.has(id) || deleted.has(trackId ?? "")) && findAutomationLane(before, id)?.points !== points,
  );
}

type EffectRemoval = Extract<ProjectOperation, { type: "effect.remove" }>;

function isInstalled(live: EngineProjectSnapshot, { trackId, effectInstanceId }: EffectRemoval): boolean {
  const track = findTrack(live, trackId);
  return track !== undefined && currentInsertOrder(track).includes(resolveEffectKind(effectInstanceId));
}

const movesEffect =
  ({ trackId, effectInstanceId }: EffectRemoval) =>
  ({ target }: AutomationLaneRecord) =>
    target.kind === "effectInstance" && target.trackId === trackId && target.effectInstanceId === effectInstanceId;

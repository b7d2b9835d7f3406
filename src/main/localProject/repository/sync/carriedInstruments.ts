import type { SavedEntity } from "@corvane/agent";
import {
  deviceChangeOrphansAutomationTarget,
  type EngineProjectSnapshot,
  effectiveTrackDeviceKind,
  findTrack,
  type ProjectOperation,
} from "@corvane/project-ops";
import { leaveTrack } from "./keptWork.ts";

interface WithoutOrphanedLanes {
  readonly ops: readonly ProjectOperation[];
  /** What others have automated, each under its track's name. */
  readonly gone: readonly SavedEntity[];
}

/**
 * Somebody chooses another instrument while another person automates the former one. The choice holds, with all that was
 * done at the new instrument since: what moved the former one goes. But a choice that was taken back since, as the user sees
 * it (`shown`), costs nobody anything.
 */
export function withoutOrphanedLanes(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  shown: EngineProjectSnapshot | undefined,
): WithoutOrphanedLanes {
  const deletedIds = new Set(ops.flatMap((op) => (op.type === "automation.lane.delete" ? op.laneId : [])));
  const gone: SavedEntity[] = [];
  const fitting = ops.flatMap((op): readonly ProjectOperation[] => {
    if (op.type !== "device.assign" && op.type !== "track.update") return [op];
    const { deviceKind } = op.type === "device.assign" ? op : op.updates;
    const track = findTrack(live, op.trackId);
    if (!deviceKind || !track) return [op];
    const orphaned = (live.automationLanes ?? []).filter(
      ({ id, trackId, target }) =>
        trackId === track.id &&
        !deletedIds.has(id) &&
        deviceChangeOrphansAutomationTarget(target, deviceKind, track.trackKind),
    );
    const present = shown && findTrack(shown, track.id);
    const kindNow = present && effectiveTrackDeviceKind(present);
    const isTakenBack = orphaned.some(
      ({ target }) => kindNow && !deviceChangeOrphansAutomationTarget(target, kindNow, track.trackKind),
    );
    if (isTakenBack && op.type === "device.assign") return [leaveTrack(track.id)];
    for (const { id } of orphaned) {
      deletedIds.add(id);
      gone.push({ id, name: track.name });
    }
    return [...orphaned.map(({ id }) => ({ type: "automation.lane.delete", laneId: id }) as const), op];
  });
  return { ops: fitting, gone };
}

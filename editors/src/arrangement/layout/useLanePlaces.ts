import type { AutomationLaneRecord } from "@corvane/project-ops";
import { useStillWhileHeld } from "../../timeline/scroll/heldView.ts";

interface LanePlace {
  readonly id: string;
  /** Nothing where it has been deleted since. */
  readonly lane: AutomationLaneRecord | undefined;
}

/**
 * A track's automation lanes, from the top. While the user drags something, each stays in its place: lanes that others add
 * or delete would bring another value under the hand.
 */
export function useLanePlaces(trackId: string, lanes: readonly AutomationLaneRecord[]): readonly LanePlace[] {
  return useStillWhileHeld(lanes, trackId).map(({ id }) => ({ id, lane: lanes.find((lane) => lane.id === id) }));
}

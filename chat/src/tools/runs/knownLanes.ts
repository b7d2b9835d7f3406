import { type AutomationLaneRecord, valuesEqual } from "@corvane/project-ops";

type Lanes = readonly AutomationLaneRecord[];

/** By chat and lane, the points as the agent has last read or written them: lanes have no version. */
const knownPoints = new Map<string, AutomationLaneRecord["points"]>();

const keyOf = (chatId: string, laneId: string) => `${chatId}\n${laneId}`;

export function noteReadLanes(chatId: string | null, lanes: Lanes): void {
  if (!chatId) return;
  for (const { id, points } of lanes) knownPoints.set(keyOf(chatId, id), points);
}

/** Who has added a point knows the others no better than before. */
export function noteWrittenLanes(chatId: string | null, before: Lanes, after: Lanes): void {
  const isKnown = ({ id }: AutomationLaneRecord) => {
    const former = before.find((lane) => lane.id === id);
    return !former || knowsLane(chatId, former);
  };
  noteReadLanes(chatId, after.filter(isKnown));
}

/** Whether nobody else has drawn in the lane since. `unread` is what counts for a lane that the agent hasn't read. */
export function knowsLane(
  chatId: string | null,
  { id, points }: AutomationLaneRecord,
  unread: AutomationLaneRecord["points"] = [],
): boolean {
  return !chatId || valuesEqual(knownPoints.get(keyOf(chatId, id)) ?? unread, points);
}

import { type AutomationLaneRecord, valuesEqual } from "@corvane/project-ops";
import type { ToolRunContext } from "../clientTool.ts";
import { Knowledge } from "./knowledge.ts";

type Points = AutomationLaneRecord["points"];
type Lanes = readonly AutomationLaneRecord[];
type Answer = Pick<ToolRunContext, "chatId" | "answerId">;

/** By chat and lane, the points as the agent has last read or written them: lanes have no version. */
const knownPoints = new Knowledge<Points>();

const keyOf = (chatId: string, laneId: string) => `${chatId}\n${laneId}`;

export function noteReadLanes({ chatId, answerId }: Answer, lanes: Lanes): void {
  if (!chatId) return;
  for (const { id, points } of lanes) knownPoints.told(keyOf(chatId, id), answerId, points);
}

/** Who has added a point knows the others no better than before. */
export function noteWrittenLanes(chatId: string | null, before: Lanes, after: Lanes): void {
  if (!chatId) return;
  for (const { id, points } of after) {
    const former = before.find((lane) => lane.id === id);
    knownPoints.edited(keyOf(chatId, id), (known) =>
      !former || valuesEqual(known ?? [], former.points) ? points : known,
    );
  }
}

/** Whether nobody else has drawn in the lane since. `unread` is what counts for a lane that the agent hasn't read. */
export function knowsLane({ chatId, answerId }: Answer, { id, points }: AutomationLaneRecord, unread: Points): boolean {
  return !chatId || valuesEqual(knownPoints.get(keyOf(chatId, id), answerId) ?? unread, points);
}

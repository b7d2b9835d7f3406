import { sessionStore } from "@corvane/page/session";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { disableAutomationLane, setAutomationLaneEnabled } from "../laneOperations.ts";
import { type HeldGesture, heldParameterGesture } from "../parameterEditGesture.ts";
import { isLaneEnabled } from "../targets/findLanes.ts";
import { tellPunchOut } from "./punchOutNotices.ts";

/** Lanes that are being switched off. One that is switched on again is another record. */
const punchedOut = new WeakSet<AutomationLaneRecord>();

/** Switches the lane off, once, however often it is called. When the drag that does it is cancelled, it is on again. */
export function punchOutLane(lane: AutomationLaneRecord): void {
  const { projectId } = sessionStore.getState();
  if (!projectId || punchedOut.has(lane)) return;
  punchedOut.add(lane);
  const forget = () => void punchedOut.delete(lane);
  const drag = dragOf(lane);
  // The lane then stays on, and its control shows that.
  disableAutomationLane(lane, drag?.history).catch(forget);
  if (isLaneEnabled(lane)) tellPunchOut();
  drag?.putBack.push(() => {
    forget();
    setAutomationLaneEnabled(projectId, lane.id, true, { history: null }).catch(() => {});
  });
}

function dragOf({ target }: AutomationLaneRecord): HeldGesture | undefined {
  if (target.kind === "master") return undefined;
  return heldParameterGesture({ domain: target.kind === "instrument" ? "device" : "effect", trackId: target.trackId });
}

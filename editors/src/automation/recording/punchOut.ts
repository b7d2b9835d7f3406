import type { ParameterTarget } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { disableAutomationLane, setAutomationLaneEnabled } from "../laneOperations.ts";
import { heldParameterGesture, leadParameterEdit } from "../parameterEditGesture.ts";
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
  const edited = editedBy(lane);
  const drag = edited && heldParameterGesture(edited);
  // The lane then stays on, and its control shows that.
  disableAutomationLane(lane, drag?.history ?? (edited && leadParameterEdit(edited))).catch(forget);
  if (isLaneEnabled(lane)) tellPunchOut();
  drag?.putBack.push(() => {
    forget();
    setAutomationLaneEnabled(projectId, lane.id, true, { history: null }).catch(() => {});
  });
}

function editedBy({ target }: AutomationLaneRecord): ParameterTarget | undefined {
  if (target.kind === "master") return undefined;
  return { domain: target.kind === "instrument" ? "device" : "effect", trackId: target.trackId };
}

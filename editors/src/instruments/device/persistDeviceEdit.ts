import { getAppView } from "@corvane/page/appState";
import { type HistoryGesture, unsavedChangeText } from "@corvane/page/project/core";
import { applyParameterEdit, type DeviceUpdates, resolveInstrumentAssignment } from "@corvane/page/project/read";
import { deviceChangeOrphansAutomationTarget } from "@corvane/project-ops";
import { beginParameterEdit, saveRecordedLanes } from "../../automation/index.ts";

/** Changes a track's sound, as one step to undo. While a control of the track is held, the change joins that movement. */
export async function persistDeviceEdit(
  trackId: string,
  edit: DeviceUpdates,
  gesture: HistoryGesture = beginParameterEdit({ domain: "device", trackId }, "device"),
): Promise<void> {
  if (edit.presetId) saveLanesThatGo(trackId, edit);
  // The step stays open until the change is stored.
  const release = gesture.reserve();
  const applied = applyParameterEdit({ domain: "device", trackId }, edit, gesture).finally(release);
  gesture.seal();
  const result = await applied;
  if (typeof result === "object") throw result.error;
  if (result === "unknown") throw new Error(unsavedChangeText("unknown"));
}

/** An instrument of another kind takes away the lanes of what it doesn't have. */
function saveLanesThatGo(trackId: string, edit: DeviceUpdates): void {
  const trackKind = getAppView().entities.tracks.get(trackId)?.trackKind;
  const { deviceKind } = resolveInstrumentAssignment(edit.presetId, edit.deviceKind);
  saveRecordedLanes(
    (lane) => lane.trackId === trackId && deviceChangeOrphansAutomationTarget(lane.target, deviceKind, trackKind),
  );
}

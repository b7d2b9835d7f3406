import { beginHistoryGesture, type HistoryGesture, unsavedChangeText } from "@corvane/page/project/core";
import { applyParameterEdit, type DeviceUpdates } from "@corvane/page/project/read";

/** Changes a track's sound, as one step to undo. While a control of the track is held, the change joins that movement. */
export async function persistDeviceEdit(
  trackId: string,
  edit: DeviceUpdates,
  gesture: HistoryGesture = beginHistoryGesture("device"),
): Promise<void> {
  // The step stays open until the change is stored.
  const release = gesture.reserve();
  const applied = applyParameterEdit({ domain: "device", trackId }, edit, gesture).finally(release);
  gesture.seal();
  const result = await applied;
  if (typeof result === "object") throw result.error;
  if (result === "unknown") throw new Error(unsavedChangeText("unknown"));
}

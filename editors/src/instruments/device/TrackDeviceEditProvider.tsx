import { EditGestureContext } from "@corvane/page/ui";
import { type ReactNode, useEffect } from "react";
import { useParameterEditGesture } from "../../automation/index.ts";

/** Lets the controls of a track's instrument be moved as one step to undo each. */
export function TrackDeviceEditProvider({ trackId, children }: { trackId: string; children?: ReactNode }) {
  const gesture = useParameterEditGesture("device", trackId, "device");
  useEffect(() => gesture.cancel, [gesture]);
  return <EditGestureContext value={gesture}>{children}</EditGestureContext>;
}

import type { AutomationRecordingMode } from "@corvane/sound-catalog";

/** What a hand on an automated control may do, and what the automation does meanwhile. */
export interface AutomationGesturePolicy {
  /** The control follows its automation. */
  readonly readback: boolean;
  readonly blockManualMove: boolean;
  /** A move begins to record. */
  readonly allowRecordingGesture: boolean;
  /** All that is played over is written, whether anything moves or not. */
  readonly allowWritePassRecording: boolean;
  /** A move ends a recording that runs. */
  readonly punchOutOnGesture: boolean;
}

interface AutomationSituation {
  readonly mode: AutomationRecordingMode;
  readonly isPlaying: boolean;
  readonly hasEnabledLane: boolean;
  readonly isWriteEnabled: boolean;
  readonly gestureActive?: boolean;
}

export const DEFAULT_GESTURE_POLICY: AutomationGesturePolicy = Object.freeze({
  readback: false,
  blockManualMove: false,
  allowRecordingGesture: false,
  allowWritePassRecording: false,
  punchOutOnGesture: false,
});

export function resolveAutomationGesturePolicy({
  mode,
  isPlaying,
  hasEnabledLane,
  isWriteEnabled,
  gestureActive = false,
}: AutomationSituation): AutomationGesturePolicy {
  const policy = (members: Partial<AutomationGesturePolicy>) => ({ ...DEFAULT_GESTURE_POLICY, ...members });
  if (!hasEnabledLane) return DEFAULT_GESTURE_POLICY;
  if (mode === "read") return policy({ readback: isPlaying, punchOutOnGesture: true });
  if (!isPlaying) return DEFAULT_GESTURE_POLICY;
  if (!isWriteEnabled) return policy({ readback: true, blockManualMove: true });
  const allowWritePassRecording = mode === "write";
  if (gestureActive) return policy({ allowRecordingGesture: true, allowWritePassRecording });
  return policy({
    readback: !allowWritePassRecording,
    allowRecordingGesture: !allowWritePassRecording,
    allowWritePassRecording,
  });
}

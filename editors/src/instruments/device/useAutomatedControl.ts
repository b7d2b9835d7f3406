import { useDeviceEditGesture } from "@corvane/page/ui";
import { FOLLOWS_LANE } from "../../automation/index.ts";

/** How one parameter of an instrument takes part in automation. Positions are those of its control, from 0 to 1. */
export interface InstrumentParameterAutomation {
  /** The control follows its lane. */
  readonly readback: boolean;
  readonly blockManualMove: boolean;
  readonly allowRecordingGesture: boolean;
  readonly allowWritePassRecording: boolean;
  readonly punchOutOnGesture: boolean;
  /** In the parameter's own unit. */
  readonly displayValue: number;
  /** Where a movement that is being recorded has got to. */
  readonly gesturePreviewUi: number | null | undefined;
  readonly onPunchOut: (position: number) => void;
  readonly onGestureStart: (position: number) => void;
  readonly onGestureMove: (position: number) => void;
  readonly onGestureEnd: (position: number) => void;
  readonly onPassValue: (position: number) => void;
}

export type BindInstrumentAutomation = (param: string, storedValue: number) => InstrumentParameterAutomation;

interface AutomatedControlInput {
  readonly automation: InstrumentParameterAutomation | undefined;
  /** As the sound has it. */
  readonly position: number;
  readonly toPosition: (value: number) => number;
  readonly onEdit: (position: number) => void;
}

/** A movement by hand changes the sound, or is recorded, or is refused. What is recorded is no step to undo of the sound. */
export function useAutomatedControl({ automation, position, toPosition, onEdit }: AutomatedControlInput) {
  const edit = useDeviceEditGesture();
  const shown = automation?.gesturePreviewUi ?? (automation?.readback ? toPosition(automation.displayValue) : position);
  return {
    position: shown,
    isBlocked: automation?.blockManualMove ?? false,
    title: automation?.blockManualMove ? FOLLOWS_LANE : undefined,
    onChange(next: number) {
      if (!automation) return onEdit(next);
      if (automation.blockManualMove) return undefined;
      if (automation.allowRecordingGesture) return automation.onGestureMove(next);
      if (automation.allowWritePassRecording) return automation.onPassValue(next);
      if (automation.punchOutOnGesture) automation.onPunchOut(next);
      return onEdit(next);
    },
    onDragStart(start: number) {
      // Also for a movement that is recorded: should the song stop meanwhile, it goes on as a change of the sound.
      edit.begin();
      if (automation?.allowRecordingGesture) automation.onGestureStart(start);
    },
    onDragEnd(end: number) {
      if (automation?.allowRecordingGesture) automation.onGestureEnd(end);
      edit.commit();
    },
    onDragCancel() {
      if (automation?.allowRecordingGesture) automation.onGestureEnd(shown);
      edit.cancel();
    },
  };
}

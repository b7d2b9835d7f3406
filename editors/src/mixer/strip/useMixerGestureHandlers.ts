import { useLatest } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { type AutomationControlBinding, useUnsavedWarning } from "../../automation/index.ts";
import {
  beginMixerGroupGesture,
  cancelMixerGroupGesture,
  editTrackMixes,
  finishMixerGroupGesture,
  heardMixerValue,
  type MixerGroupGesture,
  type MixerParam,
  movableGestureTrackIds,
  previewMixerGroupGesture,
  shiftMixerGroupValues,
} from "./mixerEdits.ts";

interface MixerGestureInput {
  readonly trackId: string;
  readonly param: MixerParam;
  readonly automation: AutomationControlBinding;
  readonly displayValue: number;
  /** Where a hand has got to, or null when there is none. What a pass has written goes on until the song stops. */
  readonly gestureValue: number | null;
  readonly setGestureValue: (value: number | null) => void;
  readonly resetValue: number;
}

interface MixerGestureHandlers {
  onDragStart(value: number): void;
  onChange(value: number): void;
  onDragEnd(value: number): void;
  onDragCancel(): void;
  onReset(): void;
}

/** What a drag does is settled by its first change: before that, it is a click, which changes nothing. */
type Drag =
  | { readonly kind: "pressed"; readonly startValue: number }
  | { readonly kind: "recording" | "pass" }
  | { readonly kind: "group"; readonly group: MixerGroupGesture };

/** Lets a fader move its track and all that are selected with it, or records what it does. */
export function useMixerGestureHandlers(input: MixerGestureInput): MixerGestureHandlers {
  const warnIfUnsaved = useUnsavedWarning();
  const latest = useLatest({ ...input, warnIfUnsaved });
  const [{ handlers, dispose }] = useState(() => createHandlers(() => latest.current));
  useEffect(() => dispose, [dispose]);
  return handlers;
}

function createHandlers(
  read: () => MixerGestureInput & { readonly warnIfUnsaved: ReturnType<typeof useUnsavedWarning> },
) {
  let drag: Drag | null = null;

  /** The moved track may have been drawn a moment ago, where its lane was by then. */
  const startValuesOf = (trackIds: readonly string[], from: number) => {
    const { trackId, param } = read();
    return new Map(trackIds.map((id) => [id, id === trackId ? from : heardMixerValue(id, param)]));
  };

  function beginChange(value: number, startValue: number): Drag {
    const { trackId, param, automation } = read();
    // Selects the track also when only that one is recorded: the next key is meant for it.
    const trackIds = movableGestureTrackIds(trackId, param);
    if (automation.allowRecordingGesture) {
      automation.onGestureStart(value);
      return { kind: "recording" };
    }
    if (automation.allowWritePassRecording) return { kind: "pass" };
    return { kind: "group", group: beginMixerGroupGesture(param, startValuesOf(trackIds, startValue)) };
  }

  /** A change as a whole, by a key or a double click. */
  function put(value: number, isAbsolute: boolean) {
    const { trackId, param, automation, displayValue, setGestureValue, warnIfUnsaved } = read();
    if (automation.blockManualMove) return;
    const trackIds = movableGestureTrackIds(trackId, param);
    if (automation.allowRecordingGesture) {
      automation.onGestureStart(value);
      setGestureValue(value);
      automation.onGestureEnd(value, () => setGestureValue(null));
    } else if (automation.allowWritePassRecording) {
      automation.onPassValue(value);
      setGestureValue(value);
    } else {
      const moved = shiftMixerGroupValues(param, startValuesOf(trackIds, displayValue), trackId, value);
      warnIfUnsaved(editTrackMixes(trackIds, (id) => ({ [param]: isAbsolute ? value : moved.get(id) }), param));
    }
  }

  const handlers: MixerGestureHandlers = {
    onDragStart(startValue) {
      const { automation, setGestureValue } = read();
      if (automation.blockManualMove) return;
      drag = { kind: "pressed", startValue };
      // A fader that follows its lane stays under the hand.
      setGestureValue(startValue);
    },
    onChange(value) {
      const { trackId, automation, setGestureValue } = read();
      if (!drag) return put(value, false);
      if (drag.kind === "pressed") {
        if (automation.blockManualMove || value === drag.startValue) return;
        drag = beginChange(value, drag.startValue);
      }
      if (drag.kind === "recording") automation.onGestureMove(value);
      else if (drag.kind === "pass") automation.onPassValue(value);
      else if (drag.kind === "group") previewMixerGroupGesture(drag.group, trackId, value);
      setGestureValue(value);
    },
    onDragEnd(value) {
      const { trackId, automation, setGestureValue, warnIfUnsaved } = read();
      if (drag?.kind === "recording") automation.onGestureEnd(value);
      if (drag?.kind === "group") warnIfUnsaved(finishMixerGroupGesture(drag.group, trackId, value));
      drag = null;
      setGestureValue(automation.allowWritePassRecording ? value : null);
    },
    onDragCancel() {
      const { automation, gestureValue, displayValue, setGestureValue } = read();
      if (drag?.kind === "recording") automation.onGestureEnd(gestureValue ?? displayValue);
      if (drag?.kind === "group") cancelMixerGroupGesture(drag.group);
      drag = null;
      setGestureValue(automation.allowWritePassRecording ? displayValue : null);
    },
    onReset: () => put(read().resetValue, true),
  };

  return {
    handlers,
    dispose() {
      if (drag?.kind === "group") cancelMixerGroupGesture(drag.group);
      drag = null;
    },
  };
}

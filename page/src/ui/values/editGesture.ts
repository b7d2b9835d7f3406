import { createContext, useContext, useEffect, useState } from "react";
import { useLatest } from "./useLatest.ts";

/** Makes one step to undo of all that is changed between `begin` and `commit`, and puts it back on `cancel`. */
export interface EditGesture {
  begin(): void;
  commit(): void;
  cancel(): void;
}

/** The track whose sound the controls below belong to. Without one, every change stands alone. */
export const EditGestureContext = createContext<EditGesture | null>(null);

/** The track's gesture for one control, which can only end what it began. When the control goes away, it is cancelled. */
export function useDeviceEditGesture(): EditGesture {
  const track = useLatest(useContext(EditGestureContext));
  const [gesture] = useState(() => oncePerBegin(() => track.current));
  useEffect(() => gesture.cancel, [gesture]);
  return gesture;
}

function oncePerBegin(track: () => EditGesture | null): EditGesture {
  let hasBegun = false;
  const end = (how: "commit" | "cancel") => () => {
    if (!hasBegun) return;
    hasBegun = false;
    track()?.[how]();
  };
  return {
    begin() {
      hasBegun = true;
      track()?.begin();
    },
    commit: end("commit"),
    cancel: end("cancel"),
  };
}

interface DragHandlers {
  readonly onDragStart?: (value: number) => void;
  readonly onDragEnd?: (value: number) => void;
  readonly onDragCancel?: () => void;
}

/** Puts a drag into the track's gesture, unless the caller brackets it himself. */
export function useDeviceEditDragHandlers(own: DragHandlers = {}): Required<DragHandlers> {
  const gesture = useDeviceEditGesture();
  const isOurs = !own.onDragStart && !own.onDragEnd;
  return {
    onDragStart(value) {
      if (isOurs) gesture.begin();
      own.onDragStart?.(value);
    },
    onDragEnd(value) {
      own.onDragEnd?.(value);
      if (isOurs) gesture.commit();
    },
    onDragCancel() {
      own.onDragCancel?.();
      if (isOurs) gesture.cancel();
    },
  };
}

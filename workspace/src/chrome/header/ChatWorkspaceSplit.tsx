/*
 * Lays two panes side by side and turns a drag of the gap into a new share for the left one. It
 * keeps no share itself: each move reports one through onChange, and the owner hands it back as
 * leftPercent.
 */
import { ResizeSeparator, useGesture } from "@corvane/page/ui";
import { type ReactNode, useRef, useState } from "react";
import { splitPercent } from "./splitPercent.ts";

interface ChatWorkspaceSplitProps {
  readonly leftPercent: number;
  readonly onChange: (percent: number) => void;
  readonly minLeft: number;
  readonly minRight: number;
  readonly left: ReactNode;
  readonly right: ReactNode;
}

/** Two panes with the gap between them as the handle. */
export function ChatWorkspaceSplit(props: ChatWorkspaceSplitProps) {
  const { leftPercent, onChange, minLeft, minRight, left, right } = props;
  const split = useRef<HTMLDivElement>(null);
  const [isDragging, setDragging] = useState(false);
  const onPointerDown = useGesture(({ button }) => {
    if (button !== 0) return undefined;
    setDragging(true);
    return {
      move({ clientX }) {
        const bounds = split.current?.getBoundingClientRect();
        // Without a width there is nothing to divide by, so the move is dropped.
        if (!bounds?.width) return;
        // With a width of 1200 and a minLeft of 360, a pointer 240 pixels in asks for 20 percent
        // and gets 30.
        onChange(splitPercent({ distance: clientX - bounds.left, width: bounds.width, minLeft, minRight }));
      },
      end: () => setDragging(false),
      cancel: () => {
        setDragging(false);
        // The moves have been reported already, so cancelling reports the share from the render in
        // which the drag began.
        onChange(leftPercent);
      },
    };
  });
  return (
    <div ref={split} className="studio-split">
      <div style={{ flex: `${leftPercent} 1 0`, minWidth: minLeft }}>{left}</div>
      <ResizeSeparator
        label="Resize chat and workspace"
        orientation="vertical"
        isDragging={isDragging}
        hairline="none"
        onPointerDown={onPointerDown}
      />
      <div style={{ flex: `${100 - leftPercent} 1 0`, minWidth: minRight }}>{right}</div>
    </div>
  );
}

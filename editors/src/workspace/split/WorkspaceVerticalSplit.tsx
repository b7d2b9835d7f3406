import { RESIZE_SEPARATOR_SIZE, ResizeSeparator, useGesture, useLatest } from "@corvane/page/ui";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useMeasuredSize } from "../../timeline/scroll/useMeasuredSize.ts";
import { clampSplitTopHeight } from "./clampSplitTopHeight.ts";

const INITIAL_TOP_SHARE = 0.43;
/** The ruler and most of a track: a small window has them, too, unless the user has pulled them away. */
const KEPT_TOP_PIXELS = 120;

interface WorkspaceVerticalSplitProps {
  /** The upper pane's height. Undefined until the user has pulled it: then it has its share of any window. */
  readonly pulledTopPixels: number | undefined;
  readonly minTopPixels?: number;
  readonly maxTopPixels?: number;
  readonly minBottomPixels?: number;
  /** With it, the lower pane keeps this height and nothing can be dragged. */
  readonly fixedBottomPixels?: number;
  /** Hears the upper pane's height for as long as it is dragged. */
  readonly onChange?: (topPixels: number) => void;
  readonly children: readonly [top: ReactNode, bottom: ReactNode];
}

/** Two panes, one above the other. */
export function WorkspaceVerticalSplit(props: WorkspaceVerticalSplitProps) {
  const { pulledTopPixels, minTopPixels = 0, maxTopPixels, minBottomPixels = 0 } = props;
  const { fixedBottomPixels, onChange, children } = props;
  const [top, bottom] = children;
  const container = useRef<HTMLDivElement>(null);
  const containerHeight = useMeasuredSize(container)?.height ?? 0;
  const [wanted, setWanted] = useState(pulledTopPixels);
  useLayoutEffect(() => setWanted(pulledTopPixels), [pulledTopPixels]);

  const handlePixels = RESIZE_SEPARATOR_SIZE;
  const bottomRoom = Math.max(0, containerHeight - KEPT_TOP_PIXELS - handlePixels);
  const bounds = {
    minTopPixels,
    maxTopPixels,
    minBottomPixels: Math.min(minBottomPixels, bottomRoom),
    handlePixels,
  };
  const clamp = (height: number) => clampSplitTopHeight(height, containerHeight, bounds);
  // A window that is small for a while doesn't take the height away for good.
  const topHeight = clamp(wanted ?? Math.round(containerHeight * INITIAL_TOP_SHARE));
  const isFixed = Number.isFinite(fixedBottomPixels);
  const resize = (height: number) => {
    setWanted(clamp(height));
    onChange?.(clamp(height));
  };
  return (
    <div ref={container} className="editors-split" data-fixed-bottom={isFixed}>
      <div
        className="editors-split-pane"
        style={isFixed ? { flex: 1, minHeight: minTopPixels } : { height: topHeight }}
      >
        {top}
      </div>
      {isFixed ? (
        <i className="editors-split-line" />
      ) : (
        <SplitSeparator topHeight={topHeight} container={container} onResize={resize} />
      )}
      <div
        className="editors-split-pane"
        style={isFixed ? { height: Math.max(0, fixedBottomPixels ?? 0) } : { flex: 1 }}
      >
        {bottom}
      </div>
    </div>
  );
}

interface SplitSeparatorProps {
  readonly topHeight: number;
  readonly container: React.RefObject<HTMLDivElement | null>;
  readonly onResize: (topHeight: number) => void;
}

/** By itself, so that a drag ends when there is nothing left to drag. */
function SplitSeparator({ topHeight, container, onResize }: SplitSeparatorProps) {
  const [isDragging, setDragging] = useState(false);
  // What is shown may change while it is dragged, and with it the bounds.
  const latest = useLatest(onResize);
  const begin = useGesture(({ button }) => {
    if (button !== 0) return undefined;
    setDragging(true);
    return {
      move: ({ clientY }) => latest.current(clientY - (container.current?.getBoundingClientRect().top ?? 0)),
      end: () => setDragging(false),
      cancel() {
        setDragging(false);
        latest.current(topHeight);
      },
    };
  });
  const isCollapsed = topHeight === 0;
  return (
    <div className="editors-split-handle" data-collapsed={isCollapsed}>
      <ResizeSeparator
        label="Resize arrangement"
        orientation="horizontal"
        isDragging={isDragging}
        hairline={isCollapsed ? "none" : "center"}
        onPointerDown={(event) => {
          event.preventDefault();
          begin(event);
        }}
      />
    </div>
  );
}

import { slideTo } from "@corvane/page/ui";
import { type CSSProperties, type MouseEvent, type PointerEvent, type ReactNode, useLayoutEffect, useRef } from "react";
import { elementBelowEdge } from "./elementBelowEdge.ts";

interface ArrangementRowFrameProps {
  readonly trackId: string;
  readonly trackName: string;
  readonly top: number;
  readonly height: number;
  readonly className?: string;
  /** The handle lies above a lane's clips, but below a header's controls. */
  readonly resizeLayer: "header" | "lane";
  /** The track above, whose handle reaches into this row. */
  readonly above?: string | null;
  readonly isSelected: boolean;
  readonly isResizing: boolean;
  readonly onClick?: (event: MouseEvent) => void;
  readonly onContextMenu?: (event: MouseEvent) => void;
  /** The track whose row has the keyboard's focus, or none. */
  readonly onFocusChange?: (trackId: string | null) => void;
  readonly onResizeStart: (trackId: string, event: PointerEvent) => void;
  readonly children: ReactNode;
}

/** One row, on the side of the headers or on that of the lanes. Its lower edge can be dragged. */
export function ArrangementRowFrame(props: ArrangementRowFrameProps) {
  const { trackId, trackName, top, height, className = "", onFocusChange } = props;
  const frame = useRef<HTMLDivElement>(null);
  const belowEdge = useRef<Element>(null);
  useLayoutEffect(() => slideTo(frame.current!, "down", top), [top]);

  /** The press decides what is meant: the view may move before the release. */
  function handOn(event: MouseEvent) {
    const { nativeEvent, type } = event;
    event.stopPropagation();
    event.preventDefault();
    for (const each of type === "click" ? ["pointerdown", "pointerup", type] : [type]) {
      belowEdge.current?.dispatchEvent(new PointerEvent(each, nativeEvent));
    }
  }
  const edgeOf = (resizedTrackId: string) => ({
    onPointerDown(event: PointerEvent) {
      belowEdge.current = elementBelowEdge(event);
      props.onResizeStart(resizedTrackId, event);
    },
    onClick: handOn,
    onDoubleClick: handOn,
    onContextMenu: handOn,
  });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the track is also selected with the keyboard, in its header.
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above.
    <div
      className={`arrangement-row ${className}`}
      data-track-id={trackId}
      data-selected={props.isSelected || undefined}
      ref={frame}
      style={{ height, readingOrder: String(Math.round(top)) } as CSSProperties}
      onClick={props.onClick}
      onContextMenu={props.onContextMenu}
      onFocus={onFocusChange && (() => onFocusChange(trackId))}
      onBlur={
        onFocusChange &&
        (({ currentTarget, relatedTarget }) => {
          if (!currentTarget.contains(relatedTarget)) onFocusChange(null);
        })
      }
    >
      {props.children}
      {/* The lower half of the other's handle. */}
      {props.above && <i className="row-resize-above" {...edgeOf(props.above)} />}
      <button
        type="button"
        tabIndex={-1}
        className="row-resize"
        data-layer={props.resizeLayer}
        data-resizing={props.isResizing || undefined}
        aria-label={`Resize ${trackName} height`}
        {...edgeOf(trackId)}
      />
    </div>
  );
}

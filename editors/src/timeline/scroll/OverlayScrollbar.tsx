/*
 * Draws a scrollbar and reports the offsets that the user asks for; the position itself belongs to
 * the parent, which hands it back as offset. The measured track and the scaled sizes give the
 * thumb's geometry, a layout effect places and shrinks the thumb by it, and the pointer handlers
 * run the same geometry backwards. The two memoized wrappers fix the axis, make the bar an overlay
 * and leave room for the zoom control.
 */
import "./scroll.css";
import { type GesturePoint, slideTo, stretchTo, useGesture, useLatest } from "@corvane/page/ui";
import { type CSSProperties, memo, type PointerEvent, useLayoutEffect, useRef, useState } from "react";
import { KEEP_PRESSES } from "./overPress.ts";
import {
  type ScrollbarThumbState,
  scrollbarThumbGeometry,
  scrollbarThumbState,
  scrollOffsetAtTrack,
  scrollOffsetFromThumb,
} from "./scrollbar.ts";
import { useMeasuredSize } from "./useMeasuredSize.ts";
import { useRevealWhileChanging } from "./useRevealWhileChanging.ts";
import { ZOOM_CONTROL_SPACE_PX } from "./ZoomControl.tsx";

interface OverlayScrollbarProps {
  readonly axis: "horizontal" | "vertical";
  /** These three in any one unit. */
  readonly viewportSize: number;
  readonly contentSize: number;
  readonly offset: number;
  readonly onChange: (offset: number) => void;
  /** Steps in a unit, so that a small one isn't too coarse. */
  readonly unitScale?: number;
  /** Shows only while something moves. */
  readonly isOverlay?: boolean;
  /** Another text shows it. */
  readonly revealKey?: string;
  readonly style?: CSSProperties;
}

export function OverlayScrollbar(props: OverlayScrollbarProps) {
  const { axis, viewportSize, contentSize, offset, unitScale = 1, isOverlay = false, revealKey = "", style } = props;
  const track = useRef<HTMLDivElement>(null);
  const size = useMeasuredSize(track);
  // Until the track is measured its length is 0, which counts as no overflow, so the first render
  // has no thumb.
  const trackLength = (axis === "horizontal" ? size?.width : size?.height) ?? 0;
  const geometry = scrollbarThumbGeometry(viewportSize * unitScale, contentSize * unitScale, trackLength);
  const thumb = scrollbarThumbState(geometry, offset * unitScale);
  const latest = useLatest({ ...props, unitScale, thumb });
  // Undoes unitScale for the parent: with 100 steps, 16 of 64 beats are computed as 1600 of 6400,
  // and a scaled offset of 3200 is reported as 32. Goes through latest, as a drag outlives the
  // render it began in.
  const scrollTo = (scaled: number) => latest.current.onChange(scaled / latest.current.unitScale);
  const positionOf = ({ clientX, clientY }: Pick<GesturePoint, "clientX" | "clientY">) =>
    axis === "horizontal" ? clientX : clientY;

  const [isHovered, setHovered] = useState(false);
  const [isDragged, setDragged] = useState(false);
  const isRevealed = useRevealWhileChanging(
    `${revealKey}|${offset}|${viewportSize}|${contentSize}`,
    isHovered || isDragged,
  );
  const dragThumb = useGesture((press) => {
    if (press.button !== 0) return undefined;
    // Each move is reckoned from the thumb as it was at the press, so nothing adds up between
    // moves. With 150 pixels of thumb travel for a scroll range of 75, a thumb taken at 30 and
    // pulled 30 further stands at 60, and the offset becomes 30.
    const [begin, from]: [number, ScrollbarThumbState] = [positionOf(press), latest.current.thumb];
    const finish = () => {
      setDragged(false);
      setHovered(false);
    };
    setDragged(true);
    return {
      move: (point) => scrollTo(scrollOffsetFromThumb(from, from.thumbOffset + positionOf(point) - begin)),
      end: finish,
      cancel() {
        // Puts back the offset from before the press.
        scrollTo(from.clampedOffset);
        finish();
      },
    };
  });
  const pressTrack = (event: PointerEvent<HTMLElement>) => {
    // An overlay's track takes no presses, only its thumb does; they bubble on to the ancestors,
    // since the event isn't stopped yet.
    if (isOverlay || event.button !== 0 || !thumb.hasOverflow) return;
    event.stopPropagation();
    const { left, top } = event.currentTarget.getBoundingClientRect();
    scrollTo(scrollOffsetAtTrack(thumb, positionOf(event) - (axis === "horizontal" ? left : top)));
  };
  const { hasOverflow, thumbOffset } = thumb;
  const thumbElement = useRef<HTMLElement>(null);
  // As long as the track, and shrunk: a zoom changes no element's size.
  const share = trackLength > 0 ? thumb.thumbLength / trackLength : 1;
  // Shrunk, its ends are round to a few percent. More exactly, each step of a zoom would have to paint it.
  const radius = RADIUS_PX * 2 ** (Math.round(-4 * Math.log2(share)) / 4);
  // Before the paint, so that a new thumb isn't seen unplaced. The element exists only with
  // overflow, which is why hasOverflow guards the refs and is a dependency.
  useLayoutEffect(() => {
    if (!hasOverflow) return;
    slideTo(thumbElement.current!, axis === "horizontal" ? "right" : "down", thumbOffset);
    stretchTo(thumbElement.current!, axis === "horizontal" ? "across" : "down", share);
  }, [hasOverflow, axis, thumbOffset, share]);
  return (
    <div
      ref={track}
      className={`roll-scrollbar ${axis}`}
      data-overlay={isOverlay}
      data-revealed={!isOverlay || isRevealed}
      style={style}
      aria-hidden
      onPointerDown={pressTrack}
    >
      {hasOverflow && (
        <i
          ref={thumbElement}
          style={{
            borderRadius: axis === "horizontal" ? `${radius}px / ${RADIUS_PX}px` : `${RADIUS_PX}px / ${radius}px`,
          }}
          {...KEEP_PRESSES}
          onPointerDown={(event) => {
            // This handler replaces the one from KEEP_PRESSES, so it has to stop the event itself.
            // Otherwise the press would reach pressTrack, which, in a bar that isn't an overlay,
            // centres the thumb under the pointer.
            event.stopPropagation();
            dragThumb(event);
          }}
          onPointerEnter={() => setHovered(true)}
          onPointerLeave={() => setHovered(false)}
        />
      )}
    </div>
  );
}

/** Of the thumb's ends. */
const RADIUS_PX = 4;
const INSET_PX = 3;
/** Beats are small numbers: a hundredth of one is a step. */
const STEPS_PER_BEAT = 100;

type PlacedScrollbarProps = Omit<OverlayScrollbarProps, "axis" | "isOverlay" | "style" | "unitScale">;

/** Along the right edge. */
export const VerticalOverlayScrollbar = memo(function VerticalOverlayScrollbar({
  startInset = 0,
  ...scrollbar
}: PlacedScrollbarProps & { readonly startInset?: number }) {
  // The lower end stays 39 pixels clear: 36 for the zoom control and 3 of inset.
  const style = { top: startInset + INSET_PX, right: INSET_PX, bottom: ZOOM_CONTROL_SPACE_PX + INSET_PX };
  return <OverlayScrollbar {...scrollbar} axis="vertical" isOverlay style={style} />;
});

/** Along the lower edge, in beats. */
export const HorizontalOverlayScrollbar = memo(function HorizontalOverlayScrollbar({
  leadingInset = 0,
  bottomInset = 0,
  ...scrollbar
}: PlacedScrollbarProps & { readonly leadingInset?: number; readonly bottomInset?: number }) {
  const style = {
    left: leadingInset + INSET_PX,
    right: ZOOM_CONTROL_SPACE_PX + INSET_PX,
    bottom: bottomInset + INSET_PX,
  };
  return <OverlayScrollbar {...scrollbar} axis="horizontal" isOverlay unitScale={STEPS_PER_BEAT} style={style} />;
});

/*
 * Draws a slider whose value the caller holds, and reports stops by their index. A press begins a
 * drag, each new stop on the way calls onMove, and letting go calls onPick with the last one. The
 * drag lives in a ref, as nothing drawn depends on it. stopLeft turns an index into a CSS
 * position, and stopAt turns a pointer position into the nearest index.
 */
import { type KeyboardEvent, type PointerEvent, type Ref, useRef } from "react";

/** The thumb's width inside its border. The first and the last stop lie half of it inside the track's ends. */
const THUMB_PX = 32;

interface SliderStop {
  readonly key: string;
  /** What is read out at this stop. */
  readonly valueText: string;
}

interface StopSliderProps {
  readonly label: string;
  readonly stops: readonly SliderStop[];
  /** Null when none of the stops holds. */
  readonly value: number | null;
  readonly emptyValueText?: string;
  readonly onMove: (index: number) => void;
  /** The pointer was let go at the stop, or Enter was pressed on it. */
  readonly onPick?: (index: number) => void;
  readonly ref?: Ref<HTMLDivElement>;
}

/** A slider over a few choices, each drawn as a dot. */
export function StopSlider({ label, stops, value, emptyValueText, onMove, onPick, ref }: StopSliderProps) {
  /** The last stop of the drag that is going on. */
  const drag = useRef<{ stop: number | null } | null>(null);
  const last = stops.length - 1;

  function dragTo({ currentTarget, clientX }: PointerEvent<HTMLElement>): void {
    const stop = stopAt(currentTarget.getBoundingClientRect(), clientX, stops.length);
    const current = drag.current;
    if (!current || stop === null || stop === current.stop) return;
    // The first stop of a drag is compared with the value: a press on the selected stop moves
    // nothing, but is noted so that letting go picks it. After that the drag's own stop counts,
    // whether or not the caller has rendered the new value yet.
    const isNew = stop !== (current.stop ?? value);
    current.stop = stop;
    if (isNew) onMove(stop);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === "Enter") {
      if (value !== null) onPick?.(value);
      return;
    }
    // With no value, -1 makes ArrowRight go to stop 0, and the lower bound makes ArrowLeft go
    // there too.
    const next = nextStop(event.key, value ?? -1, last);
    if (next === undefined) return;
    // Done at the ends as well, where nothing moves, or the key would scroll there.
    event.preventDefault();
    event.stopPropagation();
    if (next !== value) onMove(next);
  }

  return (
    <div
      ref={ref}
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={last}
      aria-valuenow={value ?? undefined}
      aria-valuetext={value === null ? emptyValueText : stops[value]?.valueText}
      className="stop-slider"
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        // Keeps the move and up events coming when the pointer leaves the track.
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { stop: null };
        dragTo(event);
      }}
      onPointerMove={dragTo}
      onPointerUp={() => {
        const stop = drag.current?.stop ?? null;
        drag.current = null;
        if (stop !== null) onPick?.(stop);
      }}
      onPointerCancel={() => {
        drag.current = null;
      }}
    >
      {value !== null && (
        <i className="stop-fill" style={{ width: `calc(${stopLeft(value, last)} + ${THUMB_PX}px)` }} />
      )}
      {stops.map(
        ({ key }, index) =>
          index !== value && (
            <i
              key={key}
              className={`stop-dot ${value !== null && index < value ? "filled" : ""}`}
              style={{ left: `calc(${stopLeft(index, last)} + ${THUMB_PX / 2}px)` }}
            />
          ),
      )}
      {value !== null && <i className="stop-thumb" style={{ left: `calc(${stopLeft(value, last)} - 2px)` }} />}
    </div>
  );
}

/**
 * A term to stand inside calc(). Index 1 of three stops gives (100% - 32px) * 0.5; a single stop
 * gets 0px, which avoids 0 / 0.
 */
const stopLeft = (index: number, last: number): string =>
  last > 0 ? `(100% - ${THUMB_PX}px) * ${index / last}` : "0px";

function stopAt({ left, width }: DOMRect, x: number, count: number): number | null {
  if (width <= THUMB_PX || count < 2) return null;
  // In a track 232 wide, 130 from its left gives (130 - 16) / 200 * 2 = 1.14 for three stops, so
  // stop 1. Beyond the ends, the clamp below gives the first or last one.
  const stop = Math.round(((x - left - THUMB_PX / 2) / (width - THUMB_PX)) * (count - 1));
  return Math.max(0, Math.min(count - 1, stop));
}

function nextStop(key: string, current: number, last: number): number | undefined {
  if (key === "ArrowRight" || key === "ArrowUp") return Math.min(last, current + 1);
  if (key === "ArrowLeft" || key === "ArrowDown") return Math.max(0, current - 1);
  if (key === "Home") return 0;
  return key === "End" ? last : undefined;
}

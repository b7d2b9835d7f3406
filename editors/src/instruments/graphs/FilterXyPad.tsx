/*
 * Shows a filter's response as a curve and lets one handle set cutoff and resonance together, by
 * pointer or by arrow keys. Points go out through onChange, and the position that is drawn comes
 * back in through the props. Pointer drags are wrapped in a device edit and also told to the
 * optional drag callbacks, in the order start, changes, then end or cancel. When modulation is
 * live, its curve takes the foreground and the set one stays behind it as a dashed line.
 */
import "./graphs.css";
import {
  clamp01,
  cutoffFromPosition,
  cutoffToPosition,
  DISPLAY_FREQUENCY_GRID,
  displayFrequencyToPosition,
  FILTER_CUTOFF_MAX_HZ,
  FILTER_CUTOFF_MIN_HZ,
  FILTER_RESPONSE_VIEW,
  filterPadPoint,
  filterResponseCurvePoints,
  resonanceFromPosition,
  resonanceToPosition,
  useDeviceEditGesture,
  useGesture,
  useLatest,
} from "@corvane/page/ui";
import { useEngineSampleRate } from "@corvane/playback/host";
import type { FilterMode } from "@corvane/sound-catalog";
import { useRef } from "react";

/**
 * In the filter's own units, not in positions on the pad; those are converted on the way in and
 * out.
 */
interface FilterPoint {
  readonly cutoffHz: number;
  readonly q: number;
}

interface FilterXyPadProps extends FilterPoint {
  readonly mode: FilterMode;
  /**
   * Called for the press itself as well as for each move after it.
   */
  readonly onChange: (point: FilterPoint) => void;
  readonly onDragStart?: () => void;
  /**
   * Gets the last point that was reached, since the end of a gesture brings no place of its own.
   */
  readonly onDragEnd?: (point: FilterPoint) => void;
  readonly onDragCancel?: () => void;
  readonly compact?: boolean;
  readonly interactive?: boolean;
  /** What modulation has made of the two, in the sound that is heard. */
  readonly live?: FilterPoint | null;
}

/** Cutoff to the right, resonance upwards, over what the filter does to each frequency. */
export function FilterXyPad(props: FilterXyPadProps) {
  const { cutoffHz, q, mode, compact = false, interactive = true, live } = props;
  // The whole props, because a drag outlives the render it began in and has to call the callbacks
  // of the latest one.
  const latest = useLatest(props);
  const pad = useRef<HTMLDivElement>(null);
  const edit = useDeviceEditGesture();
  const sampleRate = useEngineSampleRate();

  const onPointerDown = useGesture((press) => {
    if (!interactive || press.button !== 0) return undefined;
    // Where it was pressed: it may move when others remove an effect behind it.
    const box = pad.current!.getBoundingClientRect();
    // Begins as the values at the press. While the box has no size there is nothing to divide by,
    // and these are reported unchanged.
    let reached: FilterPoint = { cutoffHz, q };
    const move = (point: { readonly clientX: number; readonly clientY: number }) => {
      if (box.width > 0 && box.height > 0) reached = filterPadPoint(box, point);
      latest.current.onChange(reached);
    };
    // Before the first change, so that the edit includes the jump to the pressed place.
    edit.begin();
    // Whoever records takes no movement before it.
    latest.current.onDragStart?.();
    // The handle jumps to the pointer at once, unlike the corners of the envelope, which move by
    // the distance travelled.
    move(press);
    return {
      move,
      end() {
        // Commit comes first, then the owner hears of the end; cancelling below keeps the same
        // order.
        edit.commit();
        latest.current.onDragEnd?.(reached);
      },
      cancel() {
        edit.cancel();
        latest.current.onDragCancel?.();
      },
    };
  });

  const { width, height } = FILTER_RESPONSE_VIEW;
  const curve = (point: FilterPoint) => filterResponseCurvePoints({ ...point, mode, sampleRate }).join(" ");
  const own = curve({ cutoffHz, q });
  // Without modulation the two curves are the same, and the dashed one isn't drawn.
  const heard = live ? curve(live) : own;
  // On the same scale as the grid and the labels, so the handle lines up with them. It is a share
  // from 0 to 1, multiplied by the width for the drawing and by 100 for the handle.
  const left = displayFrequencyToPosition(cutoffHz);
  // Each piece starts with its own M, so joining them gives one path of separate lines.
  const grid = [
    ...DISPLAY_FREQUENCY_GRID.map(({ hz }) => `M${displayFrequencyToPosition(hz) * width} 0V${height}`),
    ...[0.25, 0.5, 0.75].map((share) => `M0 ${share * height}H${width}`),
  ];
  return (
    <>
      <div
        ref={pad}
        role="slider"
        tabIndex={interactive ? 0 : -1}
        aria-label="Filter cutoff and resonance"
        aria-valuemin={FILTER_CUTOFF_MIN_HZ}
        aria-valuemax={FILTER_CUTOFF_MAX_HZ}
        aria-valuenow={Math.round(cutoffHz)}
        aria-valuetext={`${Math.round(cutoffHz)} Hz, Q ${q.toFixed(1)}`}
        aria-disabled={!interactive || undefined}
        data-testid="synth-filter-xy"
        data-live-cutoff-hz={live ? Math.round(live.cutoffHz) : undefined}
        className="sound-graph filter-pad"
        onPointerDown={onPointerDown}
        onKeyDown={(event) => {
          // False when the pad isn't interactive, undefined for a key it doesn't use. Both leave
          // the event to the browser.
          const point = interactive && filterPointAfterKey({ cutoffHz, q }, event);
          if (!point) return;
          event.preventDefault();
          // Whoever records takes a key for a short drag.
          props.onDragStart?.();
          // The same order as in a drag, and the end repeats the point that was just reported.
          props.onChange(point);
          props.onDragEnd?.(point);
        }}
      >
        <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" aria-hidden="true">
          <path className="grid" d={grid.join("")} />
          <polygon points={`0,${height} ${heard} ${width},${height}`} />
          {live && <polyline points={own} opacity={0.3} strokeDasharray="3 4" />}
          <polyline points={heard} />
          <path className="cutoff" d={`M${left * width} 0V${height}`} />
        </svg>
        <i className="graph-handle" style={{ left: `${left * 100}%`, top: `${(1 - resonanceToPosition(q)) * 100}%` }} />
      </div>
      {!compact && (
        <div className="filter-pad-labels" aria-hidden="true">
          {DISPLAY_FREQUENCY_GRID.map(({ hz, label }) => (
            <span key={hz} style={{ left: `${displayFrequencyToPosition(hz) * 100}%` }}>
              {label}
            </span>
          ))}
        </div>
      )}
    </>
  );
}

/** Nothing for a key that moves neither of the two. */
export function filterPointAfterKey(
  { cutoffHz, q }: FilterPoint,
  { key, shiftKey }: { readonly key: string; readonly shiftKey: boolean },
): FilterPoint | undefined {
  // A share of the whole range: 25 presses cross it, or 100 with shift.
  const step = shiftKey ? 0.01 : 0.04;
  // Steps are equal in position, not in Hz. The clamp stops a step at the end of the range: from
  // 17,900 Hz one to the right gives 18,000.
  const cutoffBy = (by: number) => ({ cutoffHz: cutoffFromPosition(clamp01(cutoffToPosition(cutoffHz) + by)), q });
  const resonanceBy = (by: number) => ({ cutoffHz, q: resonanceFromPosition(resonanceToPosition(q) + by) });
  switch (key) {
    case "ArrowRight":
      return cutoffBy(step);
    case "ArrowLeft":
      return cutoffBy(-step);
    case "ArrowUp":
      return resonanceBy(step);
    case "ArrowDown":
      return resonanceBy(-step);
    default:
      return undefined;
  }
}

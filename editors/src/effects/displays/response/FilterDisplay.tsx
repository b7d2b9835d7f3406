/*
 * Shows a filter's response on a pad that sets two values at once, cutoff across and resonance
 * upwards, both as positions from 0 to 1. The props are turned into positions for the handle, and
 * the pointer is turned back into positions for the callbacks. Each drag reports start, changes
 * and then end or cancel for both values, while a key press does so for just one. The curve is
 * computed separately, from the real cutoff, Q, slope and the engine's sample rate.
 */
import {
  clamp01,
  displayFrequencyFromPosition,
  filterResponseDb,
  formatFrequency,
  resonanceToPosition,
  useGesture,
  useLatest,
} from "@corvane/page/ui";
import { useEngineSampleRate } from "@corvane/playback/host";
import type { FilterMode } from "@corvane/sound-catalog";
import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { getRackNumericSpec } from "../../rackNumericSpecs.ts";
import { EffectPicture, LINE_WIDTH, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, SpectrumBackground } from "../drawing/EffectSpectrumOverlay.tsx";
import { type Point, pointList } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { HEIGHT, levelY, WIDTH } from "./levelAxis.ts";
import { keyStep } from "./padKeys.ts";

const POINTS = 160;
/**
 * Looked up once, as the module loads. The pad needs this spec to have a `toUiValue`, since it is
 * called on each render.
 */
const cutoffToPosition = getRackNumericSpec("effect.filter.cutoffHz").toUiValue!;

type OnPosition = (position: number) => void;

/** All positions go from 0 to 1. */
interface FilterDisplayProps extends EffectDisplayProps {
  readonly mode: FilterMode;
  readonly cutoffHz: number;
  readonly q: number;
  readonly slopeDbOct: 12 | 24;
  readonly onCutoffChange: OnPosition;
  readonly onQChange: OnPosition;
  readonly onCutoffDragStart: OnPosition;
  readonly onQDragStart: OnPosition;
  readonly onCutoffDragEnd: OnPosition;
  readonly onQDragEnd: OnPosition;
  readonly onCutoffDragCancel: () => void;
  readonly onQDragCancel: () => void;
  readonly onReset: () => void;
}

/** What the filter does to each frequency. Its cutoff is dragged to the right, its resonance upwards. */
export function FilterDisplay(props: FilterDisplayProps) {
  const { trackId, accentColor, enabled, mode, cutoffHz, q, slopeDbOct } = props;
  // The gesture calls the newest handlers through this, also when the parent renders new ones in
  // the middle of a drag.
  const latest = useLatest(props);
  const pad = useRef<HTMLDivElement>(null);
  const [isDragged, setDragged] = useState(false);
  const sampleRate = useEngineSampleRate();
  const cutoff = cutoffToPosition(cutoffHz);
  const resonance = resonanceToPosition(q);

  const onPointerDown = useGesture((press) => {
    if (!latest.current.enabled || press.button !== 0) return undefined;
    // Where it was pressed: it may move on while others add or remove effects before it.
    const box = pad.current?.getBoundingClientRect();
    // Starts from the current values, so a drag on a pad without a size still has something valid
    // to report.
    let reached: Point = [cutoff, resonance];
    function move(point: { readonly clientX: number; readonly clientY: number }) {
      // Keeps the last good point when the pad can't give a position.
      reached = padPosition(box, point) ?? reached;
      latest.current.onCutoffChange(reached[0]);
      latest.current.onQChange(reached[1]);
    }
    // Both starts carry the values from before the press and must come ahead of `move`, which
    // already changes them. Unlike a handle with a dead zone, the pad jumps to the pointer as soon
    // as it is pressed.
    latest.current.onCutoffDragStart(cutoff);
    latest.current.onQDragStart(resonance);
    move(press);
    setDragged(true);
    return {
      move,
      end(point) {
        setDragged(false);
        // The last point is sent as a change first, so the end values match what was last set.
        move(point);
        latest.current.onCutoffDragEnd(reached[0]);
        latest.current.onQDragEnd(reached[1]);
      },
      cancel() {
        setDragged(false);
        latest.current.onCutoffDragCancel();
        latest.current.onQDragCancel();
      },
    };
  });

  function onKeyDown(event: KeyboardEvent) {
    const step = keyStep(event);
    // Home and End reach the limits of the cutoff. Home gives 0, so the checks below compare with
    // `undefined` or use `??`; a plain truth test would ignore that key.
    const end = { Home: 0, End: 1 }[event.key];
    if (!enabled || (!step && end === undefined)) return;
    event.preventDefault();
    if (step?.axis === "y") {
      const to = clamp01(resonance + step.by);
      props.onQDragStart(resonance);
      props.onQChange(to);
      props.onQDragEnd(to);
    } else {
      // `step` can't be missing here when `end` is: the check above has returned by then.
      const to = end ?? clamp01(cutoff + step!.by);
      props.onCutoffDragStart(cutoff);
      props.onCutoffChange(to);
      props.onCutoffDragEnd(to);
    }
  }

  // The sample rate is a dependency because the response is computed for it, so the curve follows
  // when the engine's rate changes.
  const curve = useMemo(() => {
    const filter = { cutoffHz, q, mode, isSteep: slopeDbOct === 24, sampleRate };
    const pointAt = (position: number): Point => [
      position * WIDTH,
      levelY(filterResponseDb(displayFrequencyFromPosition(position), filter)),
    ];
    return pointList(Array.from({ length: POINTS }, (_, index) => pointAt(index / (POINTS - 1))));
  }, [cutoffHz, q, mode, slopeDbOct, sampleRate]);
  const opacity = strokeOpacity(enabled);
  // To assistive technology the pad is one slider whose value is the cutoff in Hz; the resonance
  // is heard only in the value's text.
  return (
    <div
      ref={pad}
      role="slider"
      tabIndex={enabled ? 0 : -1}
      aria-label="Filter cutoff and resonance"
      aria-valuemin={CUTOFF_RANGE.lowestHz}
      aria-valuemax={CUTOFF_RANGE.highestHz}
      aria-valuenow={Math.round(cutoffHz)}
      aria-valuetext={`${formatFrequency(cutoffHz)}, Q ${q.toFixed(1)}`}
      aria-disabled={!enabled || undefined}
      data-testid="filter-xy"
      className={isDragged ? "effect-pad dragged" : "effect-pad"}
      onPointerDown={(event) => {
        if (enabled) event.preventDefault();
        onPointerDown(event);
      }}
      onDoubleClick={(event) => {
        if (!enabled) return;
        event.preventDefault();
        props.onReset();
      }}
      onKeyDown={onKeyDown}
    >
      <EffectPicture width={WIDTH} height={HEIGHT} accentColor={accentColor}>
        <polygon
          points={`0,${HEIGHT} ${curve} ${WIDTH},${HEIGHT}`}
          fill="currentColor"
          opacity={enabled ? 0.16 : 0.06}
        />
        <SpectrumBackground
          trackId={trackId}
          enabled={enabled}
          kind="filter"
          range={CUTOFF_RANGE}
          width={WIDTH}
          height={HEIGHT}
        />
        <path
          d={`M${cutoff * WIDTH} 0V${HEIGHT}`}
          stroke="currentColor"
          strokeDasharray="2 2"
          opacity={enabled ? 0.35 : 0.18}
        />
        <polyline
          points={curve}
          stroke="currentColor"
          strokeWidth={LINE_WIDTH}
          strokeLinecap="round"
          opacity={opacity}
        />
      </EffectPicture>
      <i
        data-testid="filter-xy-handle"
        style={{ left: `${cutoff * 100}%`, top: `${(1 - resonance) * 100}%`, background: accentColor, opacity }}
      />
    </div>
  );
}

/** Nothing while the pad has no size. */
function padPosition(
  box: DOMRect | undefined,
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
): Point | undefined {
  // Without this, a pad of no width could divide 0 by 0, and `clamp01` would be handed NaN.
  if (!box || !(box.width > 0 && box.height > 0)) return undefined;
  // Screen y grows downwards, so it is turned round. On a pad of 200 by 100 at (50, 20), a pointer
  // at (100, 45) gives 0.25 and 0.75. Outside the pad, the nearest edge counts.
  return [clamp01((clientX - box.left) / box.width), 1 - clamp01((clientY - box.top) / box.height)];
}

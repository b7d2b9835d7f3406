/*
 * Shows the combined response of three EQ bands and lets a handle change the gain of its band.
 * Gains arrive in dB; what goes out through the handlers is a value from 0 to 1, picked by band
 * index in the order of `EQ_BANDS`. Pointer and keyboard edits both begin with a drag start that
 * carries the old value. The new gains come back as props, from which the curve and the handles
 * are drawn again.
 */
import { clamp01, type GesturePoint, useGesture, useLatest } from "@corvane/page/ui";
import { type KeyboardEvent, useMemo, useRef } from "react";
import { formatDecibels } from "../../formatRackValue.ts";
import { Dot, EffectPicture, HOLE, INK, LINE_WIDTH, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { SpectrumBackground, TONE_RANGE } from "../drawing/EffectSpectrumOverlay.tsx";
import { type Point, pointList } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { createEqResponse, EQ_BANDS, type EqGains, eqHzFromPosition, eqHzToPosition } from "./eqResponse.ts";
import { bandValueAt, bandValueOf, HEIGHT, handleY, levelY, WIDTH, ZERO_DB_Y } from "./levelAxis.ts";
import { keyStep } from "./padKeys.ts";

const POINTS = 128;
const DEAD_ZONE_PX = 3;

/** One for each band: low, mid, high. */
export type EqBandHandlers<Handler> = readonly [low: Handler, mid: Handler, high: Handler];

/** Values go from 0, for -24 dB, to 1, for +24 dB. */
interface EqDisplayProps extends EffectDisplayProps, EqGains {
  readonly onChange: EqBandHandlers<(value: number) => void>;
  readonly onDragStart: EqBandHandlers<(value: number) => void>;
  readonly onDragEnd: EqBandHandlers<(value: number) => void>;
  readonly onDragCancel: EqBandHandlers<() => void>;
  readonly onReset: EqBandHandlers<() => void>;
}

/** What the EQ does to each frequency, with a handle for each band. */
export function EqDisplay(props: EqDisplayProps) {
  const { trackId, accentColor, enabled, low, mid, high } = props;
  // A gesture outlives the render in which it began, so it reads gains and handlers through this,
  // not from `props`.
  const latest = useLatest(props);
  const curve = useMemo(() => responseCurve({ low, mid, high }), [low, mid, high]);
  const opacity = strokeOpacity(enabled);

  // All handles share one gesture. The pressed circle writes its index here before it passes the
  // event on, so that order must stay.
  const grabbed = useRef(0);
  const onPointerDown = useGesture(({ button, target, clientY: pressedY }) => {
    if (button !== 0) return undefined;
    // Copied at the press, so that the running drag keeps its band even if `grabbed` changes.
    const band = grabbed.current;
    const picture = (target as SVGElement).ownerSVGElement!;
    // Measures the picture anew each time, so a drag stays right when the page scrolls or the
    // layout shifts.
    const valueAt = ({ clientY }: { clientY: number }) => bandValueAt(picture.getBoundingClientRect(), clientY);
    latest.current.onDragStart[band]!(bandValueOf(latest.current[EQ_BANDS[band]!.id]));
    let hasMoved = false;
    function move(point: GesturePoint) {
      // The handle is wide: a click beside its middle would change the sound.
      hasMoved ||= Math.abs(point.clientY - pressedY) >= DEAD_ZONE_PX;
      // Once past the dead zone, the drag stays live, even back at its start. The value is that of
      // the pointer itself, without the offset from the handle's middle at the press.
      if (hasMoved) latest.current.onChange[band]!(valueAt(point));
    }
    const cancel = () => latest.current.onDragCancel[band]!();
    return {
      move,
      end(point) {
        // Moves first, so that the last change and the drag end carry the same point. A press that
        // never left the dead zone is cancelled instead, which gives the drag start its
        // counterpart and leaves the gain alone.
        move(point);
        if (hasMoved) latest.current.onDragEnd[band]!(valueAt(point));
        else cancel();
      },
      cancel,
    };
  });

  function onKeyDown(event: KeyboardEvent, band: number) {
    const step = enabled ? keyStep(event) : undefined;
    // Only steps along y change a gain. Other keys keep what the browser does with them.
    if (step?.axis !== "y") return;
    event.preventDefault();
    const from = bandValueOf(props[EQ_BANDS[band]!.id]);
    const to = clamp01(from + step.by);
    // A key press is a whole drag in one go. At the end of the range `to` equals `from`, and the
    // three calls are still made.
    props.onDragStart[band]!(from);
    props.onChange[band]!(to);
    props.onDragEnd[band]!(to);
  }

  // The fill returns along the 0 dB line, so boosts are filled above it and cuts below.
  return (
    <EffectPicture width={WIDTH} height={HEIGHT} accentColor={accentColor} isGroup>
      <polygon
        points={`${curve} ${WIDTH},${ZERO_DB_Y} 0,${ZERO_DB_Y}`}
        fill="currentColor"
        opacity={enabled ? 0.18 : 0.08}
      />
      <SpectrumBackground
        trackId={trackId}
        enabled={enabled}
        kind="eq"
        range={TONE_RANGE}
        width={WIDTH}
        height={HEIGHT}
      />
      <path d={`M0 ${ZERO_DB_Y}H${WIDTH}`} stroke={INK} strokeDasharray="3 3" opacity={0.1} />
      <polyline points={curve} stroke="currentColor" strokeWidth={LINE_WIDTH} strokeLinecap="round" opacity={opacity} />
      {EQ_BANDS.map(({ id, name, hz }, band) => {
        // A handle shows its own band's gain, while the curve is the sum of the bands, so they
        // needn't meet: a low shelf of +12 dB alone has only 6 dB at its 200 Hz.
        const [x, y] = [eqHzToPosition(hz) * WIDTH, handleY(props[id])];
        return (
          <g key={id}>
            <Dot x={x} y={y} size={10} opacity={opacity} />
            {band > 0 && <Dot x={x} y={y} size={6.5} color={HOLE} />}
            <circle
              cx={x}
              cy={y}
              r={9}
              role="slider"
              tabIndex={enabled ? 0 : -1}
              aria-label={`${name} EQ gain`}
              aria-orientation="vertical"
              aria-valuemin={-24}
              aria-valuemax={24}
              aria-valuenow={props[id]}
              aria-valuetext={formatDecibels(props[id])}
              aria-disabled={!enabled || undefined}
              onPointerDown={(event) => {
                if (!enabled) return;
                event.preventDefault();
                event.stopPropagation();
                grabbed.current = band;
                onPointerDown(event);
              }}
              onDoubleClick={(event) => {
                event.preventDefault();
                props.onReset[band]!();
              }}
              onKeyDown={(event) => onKeyDown(event, band)}
            />
          </g>
        );
      })}
    </EffectPicture>
  );
}

function responseCurve(gains: EqGains): string {
  const levelOf = createEqResponse(gains);
  return pointList(
    Array.from({ length: POINTS }, (_, index): Point => {
      // Equal steps on screen are equal ratios in frequency: the middle of the picture is 800 Hz,
      // not 8000.
      const position = index / (POINTS - 1);
      return [position * WIDTH, levelY(levelOf(eqHzFromPosition(position)))];
    }),
  );
}

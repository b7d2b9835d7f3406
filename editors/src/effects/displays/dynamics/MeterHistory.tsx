/*
 * Turns a series of dB values into a filled area and, if `line` is given, a stroke along its edge;
 * the caller's `toY` and `baseY` must belong to the same scale, since the area is closed along
 * `baseY`.
 */
import { LINE_WIDTH } from "../drawing/EffectPicture.tsx";
import { type Point, pointList } from "../drawing/points.ts";

export const HISTORY_LEFT = 4;
export const HISTORY_RIGHT = 132;

interface MeterHistoryProps {
  readonly history: readonly number[];
  readonly toY: (db: number) => number;
  readonly baseY: number;
  readonly areaOpacity: number;
  readonly line?: { readonly opacity: number; readonly width?: number };
}

/** However short it is, a history spans the whole width, the newest at the right. */
export function MeterHistory({ history, toY, baseY, areaOpacity, line }: MeterHistoryProps) {
  // With a single value the step below would divide by 0.
  if (history.length < 2) return null;
  // Three values lie at 4, 68 and 132. A full history of 96 has steps of about 1.35, so the
  // picture narrows its steps until then.
  const step = (HISTORY_RIGHT - HISTORY_LEFT) / (history.length - 1);
  const points = pointList(history.map((db, index): Point => [HISTORY_LEFT + index * step, toY(db)]));
  return (
    <>
      <polygon
        points={`${HISTORY_LEFT},${baseY} ${points} ${HISTORY_RIGHT},${baseY}`}
        fill="currentColor"
        opacity={areaOpacity}
      />
      {line && (
        <polyline
          points={points}
          stroke="currentColor"
          strokeWidth={line.width ?? LINE_WIDTH}
          strokeLinecap="round"
          opacity={line.opacity}
        />
      )}
    </>
  );
}

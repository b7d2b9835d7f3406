/*
 * Draws one track's peak level as a thin bar on the shared canvas and gives the same level in the
 * element's title. A tick smooths the position kept in a ref and asks for a redraw when it has
 * moved. The paint function reads that ref, so it can stay the same function across renders and
 * the meter stays registered.
 */
import "../mixer.css";
import { FADER_MAX_DB } from "@corvane/page/project/read";
import { useCallback, useLayoutEffect, useRef } from "react";
import type { MeterBrush } from "./meterBoard.ts";
import { readTrackMeter, subscribeMeterTick } from "./meterReadings.ts";
import { linearToMeterDb, METER_FLOOR_DB, smoothMeterPosition } from "./meterScales.ts";
import { useMeterPicture } from "./useMeterPicture.ts";

interface TrackOutputMeterProps {
  readonly trackId: string;
  readonly color: string;
  readonly compact?: boolean;
}

const RADIUS = 2;

/** The thin bar in a track's header. */
export function TrackOutputMeter({ trackId, color, compact = false }: TrackOutputMeterProps) {
  const bar = useRef<HTMLDivElement>(null);
  const level = useRef<HTMLElement>(null);
  const position = useRef(0);
  const paint = useCallback(({ context, width, height, color: fill }: MeterBrush) => {
    const top = height * (1 - position.current);
    // The upper corners get round only near the top edge: 2 pixels below it the radius is 0, 1
    // pixel below it is 1, and at full level 2.
    const upper = Math.max(0, RADIUS - top);
    context.fillStyle = fill;
    context.beginPath();
    context.roundRect(0, top, width, height - top, [upper, upper, RADIUS, RADIUS]);
    context.fill();
  }, []);
  const draw = useMeterPicture(level, { color, trackId, paint });
  useLayoutEffect(() => {
    const element = bar.current!;
    // The bar may have shown another track.
    position.current = 0;
    draw.current();
    let title = element.title;
    return subscribeMeterTick(() => {
      const db = linearToMeterDb(readTrackMeter(trackId)?.peak ?? 0);
      // Spreads the range from METER_FLOOR_DB to FADER_MAX_DB over 0 to 1. Silence comes as −120
      // dB and gives a negative number, which smoothMeterPosition clamps to 0.
      const next = smoothMeterPosition(position.current, (db - METER_FLOOR_DB) / (FADER_MAX_DB - METER_FLOOR_DB));
      if (next !== position.current) {
        position.current = next;
        draw.current();
      }
      const text = formatLevelTitle(db);
      if (text === title) return;
      title = text;
      element.title = text;
    });
  }, [trackId, draw]);
  return (
    <div
      ref={bar}
      className="track-output-meter"
      title={formatLevelTitle(METER_FLOOR_DB)}
      data-compact={compact || undefined}
      data-no-drag=""
    >
      <i ref={level} className="meter-picture" style={{ color }} aria-hidden />
    </div>
  );
}

function formatLevelTitle(db: number): string {
  if (!Number.isFinite(db) || db <= METER_FLOOR_DB) return "−∞ dBFS";
  if (Math.abs(db) < 0.05) return "0 dBFS";
  return `${db > 0 ? "+" : ""}${db.toFixed(1).replace("-", "−")} dBFS`;
}

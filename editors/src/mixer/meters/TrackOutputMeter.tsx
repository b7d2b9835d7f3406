import "../mixer.css";
import { FADER_MAX_DB } from "@corvane/page/project/read";
import { isOutOfSight, watchSight } from "@corvane/page/ui";
import { useCallback, useLayoutEffect, useRef } from "react";
import { readMasterMeter, readTrackMeter, subscribeMeterTick } from "./meterReadings.ts";
import { linearToMeterDb, METER_FLOOR_DB, smoothMeterPosition } from "./meterScales.ts";
import { type MeterBrush, useMeterPicture } from "./useMeterPicture.ts";

export interface TrackOutputMeterProps {
  readonly trackId: string;
  readonly color: string;
  readonly compact?: boolean;
}

const RADIUS = 2;

/** The thin bar in a track's header. */
export function TrackOutputMeter({ trackId, color, compact = false }: TrackOutputMeterProps) {
  const bar = useRef<HTMLDivElement>(null);
  const level = useRef<HTMLCanvasElement>(null);
  const position = useRef(0);
  const paint = useCallback(({ context, width, height, color: fill }: MeterBrush) => {
    context.save();
    context.beginPath();
    context.roundRect(0, 0, width, height, RADIUS);
    context.clip();
    context.fillStyle = fill;
    context.fillRect(0, height * (1 - position.current), width, height);
    context.restore();
  }, []);
  const draw = useMeterPicture(level, color, paint);
  useLayoutEffect(() => {
    const element = bar.current!;
    // The bar may have shown another track.
    position.current = 0;
    draw.current();
    let title = element.title;
    const body = element.closest(".arrangement-body");
    const stopWatching = body ? watchSight(element, body) : undefined;
    const unsubscribe = subscribeMeterTick(() => {
      // Soon after the sound, the ticks end: all meters have to sink by then, seen or not.
      if (isOutOfSight(element) && readMasterMeter().peak > 0) return;
      const db = linearToMeterDb(readTrackMeter(trackId)?.peak ?? 0);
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
    return () => {
      unsubscribe();
      stopWatching?.();
    };
  }, [trackId, draw]);
  return (
    <div
      ref={bar}
      className="track-output-meter"
      title={formatLevelTitle(METER_FLOOR_DB)}
      data-compact={compact || undefined}
      data-no-drag=""
    >
      <canvas ref={level} className="meter-picture" style={{ color }} aria-hidden />
    </div>
  );
}

function formatLevelTitle(db: number): string {
  if (!Number.isFinite(db) || db <= METER_FLOOR_DB) return "−∞ dBFS";
  if (Math.abs(db) < 0.05) return "0 dBFS";
  return `${db > 0 ? "+" : ""}${db.toFixed(1)} dBFS`;
}

import "../mixer.css";
import { FADER_MAX_DB } from "@corvane/page/project/read";
import { isOutOfSight, stretchTo, watchSight } from "@corvane/page/ui";
import { useLayoutEffect, useRef } from "react";
import { readMasterMeter, readTrackMeter, subscribeMeterTick } from "./meterReadings.ts";
import { linearToMeterDb, METER_FLOOR_DB, smoothMeterPosition } from "./meterScales.ts";

/** The thin bar in a track's header. */
export function TrackOutputMeter({ trackId, compact = false }: { trackId: string; compact?: boolean }) {
  const bar = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = bar.current!;
    const level = element.firstElementChild!;
    let position = 0;
    // The bar may have shown another track.
    stretchTo(level, "down", position);
    let title = element.title;
    const body = element.closest(".arrangement-body");
    const stopWatching = body ? watchSight(element, body) : undefined;
    const unsubscribe = subscribeMeterTick(() => {
      // Soon after the sound, the ticks end: all meters have to sink by then, seen or not.
      if (isOutOfSight(element) && readMasterMeter().peak > 0) return;
      const db = linearToMeterDb(readTrackMeter(trackId)?.peak ?? 0);
      const next = smoothMeterPosition(position, (db - METER_FLOOR_DB) / (FADER_MAX_DB - METER_FLOOR_DB));
      if (next !== position) {
        position = next;
        stretchTo(level, "down", position);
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
  }, [trackId]);
  return (
    <div
      ref={bar}
      className="track-output-meter"
      title={formatLevelTitle(METER_FLOOR_DB)}
      data-compact={compact || undefined}
      data-no-drag=""
    >
      <i />
    </div>
  );
}

function formatLevelTitle(db: number): string {
  if (!Number.isFinite(db) || db <= METER_FLOOR_DB) return "−∞ dBFS";
  if (Math.abs(db) < 0.05) return "0 dBFS";
  return `${db > 0 ? "+" : ""}${db.toFixed(1)} dBFS`;
}

import "../mixer.css";
import { isOutOfSight } from "@corvane/page/ui";
import { type CSSProperties, type MouseEvent, type ReactNode, useLayoutEffect, useRef } from "react";
import {
  type MeterReading,
  readMasterMeter,
  readTrackMeter,
  resetMasterClip,
  resetTrackClip,
  SILENT_READING,
  subscribeMeterTick,
} from "./meterReadings.ts";
import {
  FADER_SCALE,
  formatPeakDb,
  linearToMeterDb,
  MASTER_SCALE,
  type MeterScale,
  smoothMeterPosition,
} from "./meterScales.ts";

export type MeterSource = { readonly kind: "track"; readonly trackId: string } | { readonly kind: "master" };

export interface MeterPieces {
  /** Lies in the fader's meter. */
  readonly meterFill: ReactNode;
  readonly meterLed: ReactNode;
  /** The readout, which also resets the clip light. */
  readonly peak: ReactNode;
}

export interface LevelMeterProps {
  readonly source: MeterSource;
  readonly resetLabel: string;
  readonly color: string;
  /** Places the pieces. */
  readonly children: (pieces: MeterPieces) => ReactNode;
}

const NO_PEAK = "−∞";

/** A level that moves without rendering: each frame writes to the elements what has changed. */
export function LevelMeter({ source, resetLabel, color, children }: LevelMeterProps) {
  const trackId = source.kind === "track" ? source.trackId : null;
  const fill = useRef<HTMLDivElement>(null);
  const led = useRef<HTMLElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const paintReadout = useRef<(reading: MeterReading) => void>(() => {});

  useLayoutEffect(() => {
    const paintLevels = levelPainter(fill.current!, trackId === null ? MASTER_SCALE : FADER_SCALE);
    paintReadout.current = readoutPainter(button.current!, led.current!);
    const strip = fill.current!.closest(".channel-strip");
    return subscribeMeterTick(() => {
      // Soon after the sound, the ticks end: all meters have to sink by then, seen or not.
      if (isOutOfSight(strip) && readMasterMeter().peak > 0) return;
      const reading = readMeter(trackId);
      paintLevels(reading);
      paintReadout.current(reading);
    });
  }, [trackId]);

  function reset(event: MouseEvent) {
    event.stopPropagation();
    if (trackId === null) resetMasterClip();
    else resetTrackClip(trackId);
    paintReadout.current({ ...readMeter(trackId), clipped: false });
  }

  return children({
    meterFill: (
      <div ref={fill} className="meter-levels" style={{ "--meter-color": color } as CSSProperties}>
        <i data-meter-rms="" />
        <i data-meter-peak="" hidden />
        <i data-meter-hold="" hidden />
      </div>
    ),
    meterLed: <i ref={led} className="meter-led" data-meter-clip-led="" />,
    peak: (
      <button
        ref={button}
        type="button"
        className="meter-readout"
        aria-label={resetLabel}
        aria-pressed="false"
        title={readoutTitle(NO_PEAK, false)}
        data-clipped="false"
        data-meter-clip=""
        data-meter-readout=""
        onClick={reset}
      >
        {NO_PEAK}
      </button>
    ),
  });
}

const readMeter = (trackId: string | null): MeterReading =>
  trackId === null ? readMasterMeter() : (readTrackMeter(trackId) ?? SILENT_READING);

const readoutTitle = (text: string, isClipped: boolean): string =>
  `${isClipped ? "Output clipped · " : ""}Peak ${text} dBFS · Click to reset`;

const percent = (share: number): string => `${(share * 100).toFixed(2)}%`;

/**
 * What moves is the elements' background. A transform of each would cost the browser far more: it would put the whole
 * page's layers together anew in every frame.
 */
function levelPainter(levels: HTMLElement, scale: MeterScale) {
  const [rms, peak, hold] = levels.children as unknown as HTMLElement[];
  const clipPosition = scale.positionOf(0);
  const at = { rms: 0, peak: 0, hold: 0 };

  function moveLine(line: HTMLElement, which: "peak" | "hold", level: number) {
    const next = smoothMeterPosition(at[which], scale.positionOf(linearToMeterDb(level)));
    if (next === at[which]) return;
    at[which] = next;
    line.hidden = next <= 0.001;
    line.style.backgroundPosition = `0 ${percent(1 - Math.min(1, next))}`;
  }
  return (reading: MeterReading) => {
    const next = smoothMeterPosition(at.rms, scale.positionOf(linearToMeterDb(reading.rms)));
    if (next !== at.rms) {
      at.rms = next;
      const [below, over] = [Math.min(next, clipPosition), Math.max(0, Math.min(1, next) - clipPosition)];
      rms!.style.backgroundSize = `100% ${percent(below)}, 100% ${percent(over)}`;
      // What is above full scale stands on what is below.
      rms!.style.backgroundPosition = `0 100%, 0 ${percent(over && (1 - clipPosition - over) / (1 - over))}`;
    }
    moveLine(peak!, "peak", reading.peak);
    moveLine(hold!, "hold", reading.peakHold);
  };
}

function readoutPainter(button: HTMLButtonElement, led: HTMLElement) {
  let shownText = NO_PEAK;
  let shownClipped = false;
  let shownLevel = 0;
  return ({ peakHold, clipped }: MeterReading) => {
    if (peakHold === shownLevel && clipped === shownClipped) return;
    shownLevel = peakHold;
    const text = formatPeakDb(linearToMeterDb(peakHold));
    if (text === shownText && clipped === shownClipped) return;
    if (text !== shownText) button.firstChild!.nodeValue = text;
    if (clipped !== shownClipped) {
      button.dataset.clipped = String(clipped);
      button.setAttribute("aria-pressed", String(clipped));
      led.toggleAttribute("data-clipped", clipped);
    }
    button.title = readoutTitle(text, clipped);
    shownText = text;
    shownClipped = clipped;
  };
}

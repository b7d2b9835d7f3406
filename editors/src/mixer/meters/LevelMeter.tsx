import "../mixer.css";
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
    let isOutOfSight = false;
    const strip = fill.current!.closest(".channel-strip");
    const noteSight = (event: Event) => {
      isOutOfSight = (event as ContentVisibilityAutoStateChangeEvent).skipped;
    };
    strip?.addEventListener("contentvisibilityautostatechange", noteSight);
    const unsubscribe = subscribeMeterTick(() => {
      if (isOutOfSight) return;
      const reading = readMeter(trackId);
      paintLevels(reading);
      paintReadout.current(reading);
    });
    return () => {
      unsubscribe();
      strip?.removeEventListener("contentvisibilityautostatechange", noteSight);
    };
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
        <i data-meter-over="">
          <i />
        </i>
        <i data-meter-peak="" />
        <i data-meter-hold="" />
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

/** Every piece is as high as the meter and is pushed down by what is missing to the top. */
const pushDown = (element: HTMLElement, position: number) => {
  element.style.transform = `translateY(${((1 - Math.min(1, position)) * 100).toFixed(2)}%)`;
};

function levelPainter(levels: HTMLElement, scale: MeterScale) {
  const [rms, over, peak, hold] = levels.children as unknown as HTMLElement[];
  const clipPosition = scale.positionOf(0);
  over!.style.height = `${(1 - clipPosition) * 100}%`;
  const overFill = over!.firstElementChild as HTMLElement;
  const at = { rms: 0, peak: 0, hold: 0 };

  function moveLine(line: HTMLElement, which: "peak" | "hold", level: number) {
    const next = smoothMeterPosition(at[which], scale.positionOf(linearToMeterDb(level)));
    if (next === at[which]) return;
    at[which] = next;
    // At the bottom it is pushed out of sight.
    pushDown(line, next <= 0.001 ? 0 : next);
  }
  return (reading: MeterReading) => {
    const next = smoothMeterPosition(at.rms, scale.positionOf(linearToMeterDb(reading.rms)));
    if (next !== at.rms) {
      const isOver = next > clipPosition;
      if (isOver || at.rms > clipPosition) pushDown(overFill, isOver ? (next - clipPosition) / (1 - clipPosition) : 0);
      at.rms = next;
      pushDown(rms!, next);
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

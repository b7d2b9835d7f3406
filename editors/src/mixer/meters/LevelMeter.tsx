/*
 * Shows the level of one track or of the master in three pieces that the caller places: a fill
 * drawn on a shared canvas, a clip light, and a readout that is also the reset button. On a meter
 * tick the component reads the latest levels, moves its remembered positions by one step and asks
 * for a redraw if they have changed. The board then calls the paint function, which takes the
 * positions from the same ref. Text and clip marks are written straight to the elements, so React
 * doesn't render per frame.
 */
import "../mixer.css";
import { isOutOfSight } from "@corvane/page/ui";
import { type MouseEvent, type ReactNode, useCallback, useLayoutEffect, useRef } from "react";
import { readPianoRollPalette } from "../../timeline/colors/palette.ts";
import { useThemeColors } from "../../timeline/colors/useThemeColors.ts";
import type { MeterBrush } from "./meterBoard.ts";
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
import { useMeterPicture } from "./useMeterPicture.ts";

type MeterSource = { readonly kind: "track"; readonly trackId: string } | { readonly kind: "master" };

export interface MeterPieces {
  /** Lies in the fader's meter. */
  readonly meterFill: ReactNode;
  readonly meterLed: ReactNode;
  /** The readout, which also resets the clip light. */
  readonly peak: ReactNode;
}

interface LevelMeterProps {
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
  const scale = trackId === null ? MASTER_SCALE : FADER_SCALE;
  const fill = useRef<HTMLElement>(null);
  const led = useRef<HTMLElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const paintReadout = useRef<(reading: MeterReading) => void>(() => {});
  const shown = useRef(SILENT_POSITIONS);
  const { danger, text1, text2 } = useThemeColors(readPianoRollPalette);
  // Kept the same between renders, since a new paint function makes useMeterPicture take the meter
  // off the board and add it again.
  const paint = useCallback(
    (brush: MeterBrush) =>
      paintLevels(brush, shown.current, scale.positionOf(0), { over: danger, peak: text2, hold: text1 }),
    [scale, danger, text1, text2],
  );
  const draw = useMeterPicture(fill, { color, trackId, paint });

  useLayoutEffect(() => {
    paintReadout.current = readoutPainter(button.current!, led.current!);
    const strip = fill.current!.closest(".channel-strip");
    return subscribeMeterTick(() => {
      // Soon after the sound, the ticks end: all meters have to sink by then, seen or not.
      if (isOutOfSight(strip) && readMasterMeter().peak > 0) return;
      const reading = readMeter(trackId);
      const next = advancePositions(shown.current, reading, scale);
      if (next !== shown.current) {
        shown.current = next;
        draw.current();
      }
      paintReadout.current(reading);
    });
  }, [trackId, scale, draw]);

  function reset(event: MouseEvent) {
    event.stopPropagation();
    if (trackId === null) resetMasterClip();
    else resetTrackClip(trackId);
    // Painted at once, because after a few seconds of silence the ticks stop and none would come
    // to put the light out.
    paintReadout.current({ ...readMeter(trackId), clipped: false });
  }

  // A later render doesn't undo what the ticks have written: the readout's text, title and clip
  // marks are given here as constants, and React updates what differs from its last render.
  return children({
    meterFill: (
      <i
        ref={fill}
        className="meter-picture"
        style={{ color }}
        data-meter-rms=""
        data-meter-peak=""
        data-meter-hold=""
        aria-hidden
      />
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
        <span className="quick-text">{NO_PEAK}</span>
      </button>
    ),
  });
}

const readMeter = (trackId: string | null): MeterReading =>
  trackId === null ? readMasterMeter() : (readTrackMeter(trackId) ?? SILENT_READING);

const readoutTitle = (text: string, isClipped: boolean): string =>
  `${isClipped ? "Output clipped · " : ""}Peak ${text} dBFS · Click to reset`;

/** Where the three levels stand, from 0 at the bottom to 1. */
interface LevelPositions {
  readonly rms: number;
  readonly peak: number;
  readonly hold: number;
}

const SILENT_POSITIONS: LevelPositions = { rms: 0, peak: 0, hold: 0 };

/** One frame on. The very same positions when nothing has to be painted. */
function advancePositions(at: LevelPositions, reading: MeterReading, scale: MeterScale): LevelPositions {
  // A linear level becomes decibels, then a place on the scale, then one smoothed step. On the
  // master 0.1 is −20 dB, which stands at (−20 + 40) / 40 = 0.5; from 0 the first step reaches
  // 0.46.
  const step = (from: number, level: number) => smoothMeterPosition(from, scale.positionOf(linearToMeterDb(level)));
  const [rms, peak, hold] = [step(at.rms, reading.rms), step(at.peak, reading.peak), step(at.hold, reading.peakHold)];
  return rms === at.rms && peak === at.peak && hold === at.hold ? at : { rms, peak, hold };
}

const LOWEST_LINE = 0.001;

function paintLevels(
  { context, width, height, color }: MeterBrush,
  { rms, peak, hold }: LevelPositions,
  /** Full scale: what is above it has another colour. */
  clipPosition: number,
  colors: { readonly over: string; readonly peak: string; readonly hold: string },
) {
  // Canvas y grows downwards while positions grow upwards: with a height of 200, from 0 to 0.75 is
  // a rectangle at y 50 that is 150 high.
  const fill = (fillColor: string, from: number, to: number) => {
    context.fillStyle = fillColor;
    context.fillRect(0, height * (1 - to), width, height * (to - from));
  };
  fill(color, 0, Math.min(rms, clipPosition));
  // On the master this can't happen, as 0 dB is already the top of its scale.
  if (rms > clipPosition) fill(colors.over, clipPosition, Math.min(1, rms));
  for (const [lineColor, at, thickness] of [
    [colors.peak, peak, 1],
    [colors.hold, hold, 2],
  ] as const) {
    if (at <= LOWEST_LINE) continue;
    context.fillStyle = lineColor;
    // Taking the thickness off first keeps the whole line inside: with a height of 100 the hold
    // line lies at y 0 for position 1 and at 98 near the bottom.
    context.fillRect(0, Math.round((height - thickness) * (1 - Math.min(1, at))), width, thickness);
  }
}

function readoutPainter(button: HTMLButtonElement, led: HTMLElement) {
  let shownText = NO_PEAK;
  let shownClipped = false;
  let shownLevel = 0;
  return ({ peakHold, clipped }: MeterReading) => {
    // Equal levels end here, before the logarithm is taken. A changed level can still give the
    // same text, as 0.5 and 0.501 both read −6.0, and then the page isn't touched either.
    if (peakHold === shownLevel && clipped === shownClipped) return;
    shownLevel = peakHold;
    const text = formatPeakDb(linearToMeterDb(peakHold));
    if (text === shownText && clipped === shownClipped) return;
    // Changes the text node in place, so the node that React made stays in the page.
    if (text !== shownText) button.firstElementChild!.firstChild!.nodeValue = text;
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

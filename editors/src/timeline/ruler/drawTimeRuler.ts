/*
 * Paints a timeline ruler on a canvas and decides which bars and beats get a text. drawTimeRuler
 * fills the background, clips to the time axis, draws the ticks and over them the labels from
 * rulerLabels, and closes with the lower border across the full width. Both functions ask
 * gridDensityForBars about the same number of displayed bars, so the choice of labels and their
 * style agree for one frame.
 */
import { beatsToBarBeatParts, type MeterOrUnits, resolveMeter } from "@corvane/midi-shared";
import { gridLineColors } from "../../pianoRoll/view/drawing/drawNoteGrid.ts";
import type { PianoRollPalette } from "../colors/palette.ts";
import { buildGridLines, crispLineX } from "../grid/gridLines.ts";
import { RULER_HEIGHT, TIMELINE_HEADER_HEIGHT } from "../grid/measures.ts";
import { gridDensityForBars } from "../scroll/zoom.ts";

/** In CSS pixels, but for what is in beats. */
export interface RulerFrame {
  readonly width: number;
  /** The column left of the time axis; 0 in the arrangement. */
  readonly keysWidth: number;
  readonly displayedLength: number;
  readonly scrollX: number;
  /** Without one, felt beats are the finest ticks. */
  readonly quantization?: number;
  readonly meter: MeterOrUnits;
}

interface RulerLook {
  readonly palette: PianoRollPalette;
  /** What the ruler lies on. */
  readonly surface: string;
  readonly barFont: string;
  readonly beatFont: string;
}

interface RulerLabel {
  readonly beat: number;
  readonly text: string;
  readonly kind: "bar" | "beat";
}

const LABEL_GAP_PX = 4;
/** Above the ruler's lower edge. */
const LABEL_BASELINE_PX = 5;
const TICK_HEIGHTS = { bar: TIMELINE_HEADER_HEIGHT, beat: 5, subdivision: 3 };
/** More pixels per beat leave room for beats. */
const BEAT_LABELS_FROM = 24;

export function drawTimeRuler(context: CanvasRenderingContext2D, frame: RulerFrame, look: RulerLook): void {
  const { width, keysWidth, scrollX } = frame;
  const { palette, surface, barFont, beatFont } = look;
  const perBeat = rulerPixelsPerBeat(frame);
  const xAt = (beat: number) => keysWidth + (beat - scrollX) * perBeat;
  context.fillStyle = surface;
  context.fillRect(0, 0, width, TIMELINE_HEADER_HEIGHT);

  // Ticks and labels are cut off at the keys column: a line left of scrollX has an x smaller than
  // keysWidth and would be drawn over it. The background before this and the border after
  // restore() span that column too.
  context.save();
  context.beginPath();
  context.rect(keysWidth, 0, width - keysWidth, TIMELINE_HEADER_HEIGHT);
  context.clip();
  const colors = gridLineColors(palette);
  for (const { beat, kind } of buildGridLines({ ...frame, pixelsPerBeat: perBeat })) {
    const height = TICK_HEIGHTS[kind];
    context.fillStyle = colors[kind];
    context.fillRect(crispLineX(xAt(beat)) - 0.5, TIMELINE_HEADER_HEIGHT - height, 1, height);
  }
  const { detailed } = gridDensityForBars(frame.displayedLength / resolveMeter(frame.meter).absoluteUnitsPerBar);
  const barColor = detailed ? palette.text1 : palette.text2;
  for (const { beat, text, kind } of rulerLabels(frame)) {
    context.font = detailed && kind === "bar" ? barFont : beatFont;
    context.fillStyle = kind === "bar" ? barColor : palette.text3;
    context.fillText(text, xAt(beat) + LABEL_GAP_PX, RULER_HEIGHT - LABEL_BASELINE_PX);
  }
  context.restore();
  context.fillStyle = palette.border1;
  context.fillRect(0, TIMELINE_HEADER_HEIGHT - 1, width, 1);
}

export const rulerPixelsPerBeat = ({
  width,
  keysWidth,
  displayedLength,
}: Pick<RulerFrame, "width" | "keysWidth" | "displayedLength">): number => (width - keysWidth) / displayedLength;

/** The bars that have room for their number, and the beats in between that have. */
export function rulerLabels(frame: RulerFrame): readonly RulerLabel[] {
  const { scrollX, displayedLength } = frame;
  const meter = resolveMeter(frame.meter);
  const { absoluteUnitsPerBar: bar, feltBeatsPerBar, absoluteUnitPerFeltBeat } = meter;
  const { detailed, barsPerStep } = gridDensityForBars(displayedLength / bar);
  const labels: RulerLabel[] = [];
  const add = (beat: number, kind: RulerLabel["kind"]) => {
    // Both ends count as visible. A bar whose line has scrolled past the left edge loses its
    // number at once, though the text stands to the right of the line.
    if (beat < scrollX || beat > scrollX + displayedLength) return;
    const place = beatsToBarBeatParts(beat, meter);
    labels.push({ beat, kind, text: kind === "bar" ? `${place.bar}` : `${place.bar}.${place.beat}` });
  };
  // With 1000 pixels for 40 beats there are 25 per beat, enough for beat labels; at exactly 24
  // there are none.
  const labelsBeats = detailed && rulerPixelsPerBeat(frame) > BEAT_LABELS_FROM;
  const last = Math.ceil((scrollX + displayedLength) / bar) + barsPerStep;
  // Starts at a multiple of barsPerStep, so the same bars keep their numbers while scrolling. With
  // 4 units per bar, 4 bars per step and scrollX 18, index starts at 4, which is beat 16; add()
  // drops it as out of view, and the next one, at beat 32, is the first label.
  for (let index = Math.floor(scrollX / bar / barsPerStep) * barsPerStep; index <= last; index += barsPerStep) {
    add(index * bar, "bar");
    for (let beat = 1; labelsBeats && beat < feltBeatsPerBar; beat++) {
      add(index * bar + beat * absoluteUnitPerFeltBeat, "beat");
    }
  }
  return labels;
}

import { type MeterInfo, type MeterOrUnits, resolveMeter } from "@corvane/midi-shared";
import { gridDensityForBars } from "../scroll/zoom.ts";

type GridLineKind = "bar" | "beat" | "subdivision";

interface GridLine {
  readonly beat: number;
  readonly kind: GridLineKind;
}

interface GridLineOptions {
  /** The beat at the left edge. */
  readonly scrollX: number;
  /** In beats. */
  readonly displayedLength: number;
  readonly pixelsPerBeat: number;
  /** The grid's step in beats. Without one, as in the arrangement, felt beats are the finest lines. */
  readonly quantization?: number;
  readonly meter?: MeterOrUnits;
}

/** Lines that stand closer make a grey area. */
const CLOSEST_LINES_PX = 8;
const BEAT_LINES_FROM_PIXELS_PER_BEAT = 24;
const TOLERANCE = 1e-6;

/** What can be seen of time in the arrangement: bars, and felt beats where there is room. */
export function arrangementGridBeats(pixelsPerBeat: number, meterOrUnits: MeterOrUnits): number {
  const meter = resolveMeter(meterOrUnits);
  return pixelsPerBeat > BEAT_LINES_FROM_PIXELS_PER_BEAT ? meter.absoluteUnitPerFeltBeat : meter.absoluteUnitsPerBar;
}

/**
 * What a pointer in the arrangement keeps to: the editing grid, or where its steps can't be told apart, beats or bars. A
 * place beside the line that was meant would hardly be seen, and be heard.
 */
export function arrangementSnapBeats(quantization: number, pixelsPerBeat: number, meterOrUnits: MeterOrUnits): number {
  const meter = resolveMeter(meterOrUnits);
  const { absoluteUnitPerFeltBeat: feltBeat, absoluteUnitsPerBar: bar } = meter;
  const isFarEnough = (step: number) => step >= quantization && step * pixelsPerBeat >= CLOSEST_LINES_PX;
  if (!(quantization > 0 && pixelsPerBeat > 0)) return quantization;
  const step = [quantization, feltBeat].find(isFarEnough);
  if (step !== undefined) return step;
  // Those that are drawn are twice as many bars apart, again and again.
  return bar * 2 ** Math.max(0, Math.ceil(Math.log2(CLOSEST_LINES_PX / (bar * pixelsPerBeat))));
}

export function buildGridLines(options: GridLineOptions): readonly GridLine[] {
  const { scrollX, displayedLength, pixelsPerBeat, quantization } = options;
  const meter = resolveMeter(options.meter ?? "4/4");
  const { absoluteUnitsPerBar: bar, absoluteUnitPerFeltBeat: feltBeat } = meter;
  const isVisible = ({ beat }: GridLine) => {
    const x = (beat - scrollX) * pixelsPerBeat;
    return x >= -1 && x <= displayedLength * pixelsPerBeat + 1;
  };
  const linesEvery = (step: number, kindOf: (beat: number) => GridLineKind | null): readonly GridLine[] => {
    const lines: GridLine[] = [];
    const last = Math.ceil((scrollX + displayedLength + step) / step);
    for (let k = Math.floor((scrollX - step) / step); k <= last; k++) {
      const kind = kindOf(k * step);
      const line = kind && { beat: k * step, kind };
      if (line && isVisible(line)) lines.push(line);
    }
    return lines;
  };

  const density = gridDensityForBars(displayedLength / bar);
  if (!density.detailed) {
    let step = density.barsPerStep * bar;
    // A length of millions of bars has more lines than the window could ever draw.
    while (step * pixelsPerBeat < 1) step *= 2;
    return linesEvery(step, () => "bar");
  }

  if (quantization === undefined || quantization <= 0) {
    const bars = linesEvery(bar, () => "bar");
    if (quantization !== undefined || pixelsPerBeat <= BEAT_LINES_FROM_PIXELS_PER_BEAT) return bars;
    return [...bars, ...linesEvery(feltBeat, (beat) => (isMultiple(beat, bar) ? null : "beat"))];
  }

  const step = [quantization, 1, 0.5, 0.25].find((each) => each * pixelsPerBeat >= CLOSEST_LINES_PX);
  if (step === undefined) return [];
  const steps = linesEvery(step, (beat) => {
    if (isMultiple(beat, bar)) return "bar";
    if (isMultiple(beat, feltBeat)) return "beat";
    return step === quantization || isOnSubdivision(beat, meter) ? "subdivision" : null;
  });
  // In 9/8, steps of a quarter miss every other bar.
  return [...steps, ...linesEvery(bar, (beat) => (isMultiple(beat, step) ? null : "bar"))];
}

/** The middle of a line of that width that is drawn without a blur. */
export const crispLineX = (x: number, lineWidth = 1): number => Math.round(x) + (lineWidth % 2 === 1 ? 0.5 : 0);

function isOnSubdivision(beat: number, meter: MeterInfo): boolean {
  const { isCompound, absoluteUnitPerFeltBeat, subdivisionsPerFeltBeat } = meter;
  return isMultiple(beat, isCompound ? absoluteUnitPerFeltBeat / subdivisionsPerFeltBeat : 1 / 32);
}

const isMultiple = (beat: number, step: number): boolean =>
  Math.abs(beat - Math.round(beat / step) * step) <= TOLERANCE;

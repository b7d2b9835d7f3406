import type { PlaybackAutomationPoint } from "@corvane/agent/audioEngine";
import type { ParamSpec } from "@corvane/sound-catalog";

/** How a value goes from one point to the next. */
const STEP = 0;
const STRAIGHT = 1;
/** In equal ratios, as frequencies are heard. */
const GEOMETRIC = 2;

/** The automated values of one parameter, in its own unit, by frames of the timeline. */
export interface AutomationCurve {
  readonly frames: Float64Array;
  readonly values: Float64Array;
  readonly ways: Uint8Array;
}

/** `tempoBeats` are the beats at which the tempo changes: there a line that is straight in beats has a corner. */
export function planAutomationCurve(
  points: readonly PlaybackAutomationPoint[],
  spec: Pick<ParamSpec, "interpolation" | "unit">,
  frameAt: (beat: number) => number,
  tempoBeats: readonly number[],
): AutomationCurve {
  const frames: number[] = [];
  const values: number[] = [];
  const ways: number[] = [];
  for (const [index, point] of points.entries()) {
    const next = points[index + 1];
    const way = wayFrom(point, spec);
    add(point.timeBeats, point.value);
    if (!next) continue;
    for (const beat of tempoBeats) {
      if (beat <= point.timeBeats || beat >= next.timeBeats) continue;
      const share = (beat - point.timeBeats) / (next.timeBeats - point.timeBeats);
      add(beat, between(point.value, next.value, share, way));
    }

    function add(beat: number, value: number) {
      frames.push(frameAt(beat));
      values.push(value);
      ways.push(way);
    }
  }
  return { frames: Float64Array.from(frames), values: Float64Array.from(values), ways: Uint8Array.from(ways) };
}

/** Reads a curve from its beginning to its end. Going back takes a little longer. */
export class AutomationReader {
  readonly #curve: AutomationCurve;
  /** The place of the last point that has been reached, or of the first one. */
  #index = 0;

  constructor(curve: AutomationCurve) {
    this.#curve = curve;
  }

  /** Before its first point and after its last one the curve stays as it is there. */
  valueAt(frame: number): number {
    const { frames, values, ways } = this.#curve;
    if (frame < frames[this.#index]) this.#index = 0;
    while (this.#index + 1 < frames.length && frames[this.#index + 1] <= frame) this.#index++;
    const index = this.#index;
    const isWithin = frame > frames[index] && index + 1 < frames.length;
    if (!isWithin) return values[index];
    const share = (frame - frames[index]) / (frames[index + 1] - frames[index]);
    return between(values[index], values[index + 1], share, ways[index]);
  }
}

/** A parameter with nothing between two of its values steps, whatever its points say. */
function wayFrom(
  { curveToNext }: PlaybackAutomationPoint,
  { interpolation, unit }: Pick<ParamSpec, "interpolation" | "unit">,
): number {
  if (interpolation === "step" || curveToNext === "step") return STEP;
  return interpolation === "log" && unit === "Hz" ? GEOMETRIC : STRAIGHT;
}

function between(from: number, to: number, share: number, way: number): number {
  if (way === STEP) return from;
  return way === GEOMETRIC ? from * (to / from) ** share : from + (to - from) * share;
}

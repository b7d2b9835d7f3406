/*
 * Builds the SVG path data for one cycle of a wave in two ways: fixed outlines for the icons, and
 * sampled points for any position between the plain shapes. Both end in `path`, which joins the
 * points by straight lines. As y grows downwards in SVG, a higher sample is subtracted from the
 * middle.
 */
import type { SynthWaveform } from "@corvane/sound-catalog";
import { morphWaveSample, wrapPhase } from "../curves/waveShape.ts";

const STEPS = 96;

const path = (points: readonly (readonly [x: number, y: number])[]): string =>
  `M${points.map(([x, y]) => `${round(x)} ${round(y)}`).join("L")}`;
const round = (value: number) => Number(value.toFixed(2));

/** One cycle as a small sign: sharp corners, and drawn as everybody draws them. */
export function waveformIconPath(waveform: SynthWaveform, width: number, height: number): string {
  // At a height of 16, the sign reaches from 1.6 to 14.4 around a middle of 8.
  const middle = height / 2;
  const top = middle - 0.4 * height;
  const bottom = middle + 0.4 * height;
  switch (waveform) {
    case "sine":
      return path(
        Array.from({ length: STEPS + 1 }, (_, step) => {
          const x = step / STEPS;
          return [x * width, middle - Math.sin(2 * Math.PI * x) * 0.4 * height];
        }),
      );
    case "saw":
      return path([
        [0, bottom],
        [width, top],
        [width, bottom],
      ]);
    case "square":
      return path([
        [0, top],
        [width / 2, top],
        [width / 2, bottom],
        [width, bottom],
      ]);
    case "triangle":
      return path([
        [0, middle],
        [width / 4, top],
        [(3 * width) / 4, bottom],
        [width, middle],
      ]);
  }
}

interface MorphWavePathRequest {
  readonly position: number;
  readonly width: number;
  readonly height: number;
  /**
   * In cycles: 0.25 begins a quarter of the way into the wave.
   */
  readonly phase?: number;
  /** The free space on all sides. */
  readonly inset?: number;
  /** How much of the height the wave takes. */
  readonly heightFraction?: number;
}

/** One cycle of an oscillator as it sounds. */
export function morphWavePath(request: MorphWavePathRequest): string {
  const { position, width, height, phase = 0, inset = 0, heightFraction = 0.8 } = request;
  const left = Math.min(inset, width / 2);
  // For a height of 84, an inset of 9 and a fraction of 0.7, this is the smaller of 29.4 and 33.
  // In a box lower than both insets it is 0, a flat line, rather than a wave turned upside down.
  const amplitude = Math.max(0, Math.min((height * heightFraction) / 2, height / 2 - inset));
  return path(
    Array.from({ length: STEPS + 1 }, (_, step) => {
      const x = step / STEPS;
      // A growing phase reads further along the wave and so moves it to the left. The sum can pass
      // 1, hence the wrapping.
      return [left + x * (width - 2 * left), height / 2 - morphWaveSample(position, wrapPhase(x + phase)) * amplitude];
    }),
  );
}

/*
 * Computes the EQ curve from three gains in dB. `createEqResponse` builds a second-order filter
 * for each band that isn't flat and returns a function that adds up their levels at a frequency.
 * The position helpers are separate and map 40 Hz to 16 kHz onto 0 to 1 by logarithm, each undoing
 * the other within that range.
 */
import { clamp01 } from "@corvane/page/ui";
import { limit } from "../drawing/points.ts";

const EQ_MIN_HZ = 40;
const EQ_MAX_HZ = 16_000;

export const EQ_BANDS = [
  { id: "low", name: "Low", hz: 200, shape: "lowShelf" },
  { id: "mid", name: "Mid", hz: 1000, shape: "peak" },
  { id: "high", name: "High", hz: 4000, shape: "highShelf" },
] as const;
type EqBand = (typeof EQ_BANDS)[number];
export type EqGains = Readonly<Record<EqBand["id"], number>>;

const SAMPLE_RATE = 48_000;
const PEAK_Q = 0.7;
/** Softer than this, a band does nothing that could be seen. */
const FLAT_DB = 0.05;

export const eqHzToPosition = (hz: number): number =>
  clamp01(Math.log(limit(hz, EQ_MIN_HZ, EQ_MAX_HZ) / EQ_MIN_HZ) / Math.log(EQ_MAX_HZ / EQ_MIN_HZ));
export const eqHzFromPosition = (position: number): number => EQ_MIN_HZ * (EQ_MAX_HZ / EQ_MIN_HZ) ** position;

/** How much louder or softer each frequency becomes, in dB. */
export function createEqResponse(gains: EqGains): (hz: number) => number {
  const bands = EQ_BANDS.filter(({ id }) => Math.abs(gains[id]) >= FLAT_DB).map((band) =>
    bandFilter(band, gains[band.id]),
  );
  // Adding dB multiplies the gains, as for filters in a row. With no bands left the sum is 0 dB.
  return (hz) => bands.reduce((sum, band) => sum + bandLevelDb(band, (2 * Math.PI * hz) / SAMPLE_RATE), 0);
}

/** The numerator's and the denominator's coefficients. */
type BandFilter = readonly [b: Coefficients, a: Coefficients];
type Coefficients = readonly [number, number, number];

function bandFilter({ hz, shape }: EqBand, gainDb: number): BandFilter {
  const angle = (2 * Math.PI * limit(hz, 20, 0.45 * SAMPLE_RATE)) / SAMPLE_RATE;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  // The square root of the amplitude, since it counts once in the numerator and once in the
  // denominator: +12 dB gives 2.0 here and a factor of 4 at a peak's centre.
  const gain = 10 ** (gainDb / 40);
  if (shape === "peak") {
    const width = sin / (2 * PEAK_Q);
    return [
      [1 + width * gain, -2 * cos, 1 - width * gain],
      [1 + width / gain, -2 * cos, 1 - width / gain],
    ];
  }
  // A high shelf is a low one with the frequencies turned round.
  const turned = shape === "lowShelf" ? cos : -cos;
  const sign = shape === "lowShelf" ? 1 : -1;
  const [more, less, slope] = [gain + 1, gain - 1, 2 * sin];
  return [
    [
      gain * (more - less * turned + slope),
      sign * 2 * gain * (less - more * turned),
      gain * (more - less * turned - slope),
    ],
    [more + less * turned + slope, sign * -2 * (less + more * turned), more + less * turned - slope],
  ];
}

function bandLevelDb([b, a]: BandFilter, angle: number): number {
  // The floor keeps the logarithm finite, at -240 dB. Coefficients needn't be normalised, as a
  // common factor cancels in this ratio.
  return 20 * Math.log10(Math.max(1e-12, size(b, angle) / size(a, angle)));
}

/**
 * The polynomial's magnitude on the unit circle; at angle 0 it is just the sum of the
 * coefficients, without its sign.
 */
function size([first, second, third]: Coefficients, angle: number): number {
  const real = first + second * Math.cos(angle) + third * Math.cos(2 * angle);
  return Math.hypot(real, second * Math.sin(angle) + third * Math.sin(2 * angle));
}

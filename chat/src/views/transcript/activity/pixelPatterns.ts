// The 9 cells are numbered row by row. A frame is the list of its lit cells.

type Frame = readonly number[];

export interface PixelSpinnerVariant {
  /** Plain numbers light one cell after the other. */
  readonly pattern: readonly (number | Frame)[];
  /**
   * A time constant, not a duration: after this many milliseconds a cell has come about 63% of the
   * way to full light.
   */
  readonly attackMs: number;
  /**
   * The same for the way back to dark. With 0, the cell jumps at once.
   */
  readonly releaseMs: number;
  /** How long a frame stands; 0 stands still. */
  readonly intervalMs: number;
  /**
   * The spinner draws this many shadows around the grid and one element fewer inside each cell.
   */
  readonly glowLayers: number;
}

const variant = (
  pattern: PixelSpinnerVariant["pattern"],
  attackMs: number,
  releaseMs: number,
  intervalMs: number,
  glowLayers: number,
): PixelSpinnerVariant => ({ pattern, attackMs, releaseMs, intervalMs, glowLayers });

const ALL = [0, 1, 2, 3, 4, 5, 6, 7, 8];

/**
 * `satisfies` checks each entry and still keeps the keys as literals for
 * `PixelSpinnerVariantName`. In `scan`, nine frames fill the grid cell by cell and eight more
 * empty it from the start: 17 frames of 200 ms, or 3.4 seconds a round.
 */
export const PIXEL_SPINNER_VARIANTS = {
  frame: variant([0, 1, 2, 5, 8, 7, 6, 3], 70, 300, 200, 3),
  corners: variant([0, 2, 8, 6], 70, 300, 200, 3),
  "wave-lr": variant(
    [
      [0, 3, 6],
      [1, 4, 7],
      [2, 5, 8],
    ],
    120,
    240,
    400,
    4,
  ),
  "wave-tb": variant(
    [
      [0, 1, 2],
      [3, 4, 5],
      [6, 7, 8],
    ],
    120,
    240,
    400,
    4,
  ),
  scan: variant(
    [...ALL.map((cell) => ALL.slice(0, cell + 1)), ...ALL.slice(1).map((cell) => ALL.slice(cell))],
    70,
    300,
    200,
    3,
  ),
  "mid-line": variant([3, 4, 5], 90, 220, 170, 3),
  "plus-pulse": variant([[4], [1, 3, 5, 7]], 200, 100, 1000, 4),
  "diag-main": variant([0, 4, 8], 95, 260, 180, 3),
  "checker-pulse": variant(
    [
      [0, 2, 4, 6, 8],
      [1, 3, 5, 7],
    ],
    200,
    200,
    1000,
    4,
  ),
  "diag-scan": variant(
    [[0], [0, 1, 3], [0, 1, 2, 3, 4, 6], ALL.slice(0, 8), ALL, ALL.slice(1), [2, 4, 5, 6, 7, 8], [5, 7, 8], [8]],
    ...([85, 300, 300, 3] as const),
  ),
  "center-static": variant([4], 0, 0, 0, 2),
  "center-blink": variant([[4], []], 110, 140, 460, 3),
} satisfies Record<string, PixelSpinnerVariant>;

export type PixelSpinnerVariantName = keyof typeof PIXEL_SPINNER_VARIANTS;

/** At least one frame, whatever the pattern. */
export function normalizePixelPattern(pattern: unknown): readonly Frame[] {
  // One dark frame instead of none, since `pixelFrameAt` needs a frame count of at least 1.
  if (!Array.isArray(pattern) || pattern.length === 0) return [[]];
  if (pattern.every((entry) => typeof entry === "number")) return framesOrEmpty(oneByOne(pattern));
  // Plain numbers in a mixed pattern are dropped: `[4, [1, 3]]` leaves the one group `[1, 3]`,
  // which then runs as `[1], [3]`.
  const groups = pattern.filter(Array.isArray);
  if (groups.length === 0) return [[]];
  if (groups.length === 1) return framesOrEmpty(oneByOne(groups[0]!));
  // Groups of one cell each blink together: `[[0], [8]]` becomes the frame `[0, 8]` and a dark
  // one. `[[4], []]` doesn't match, because its second group is empty, and passes through as it
  // is.
  if (groups.every(({ length }) => length === 1)) return [validCells(groups.flat()), []];
  return groups.map(validCells);
}

const framesOrEmpty = (frames: readonly Frame[]) => (frames.length > 0 ? frames : [[]]);
const oneByOne = (cells: readonly unknown[]) => validCells(cells).map((cell) => [cell]);

/**
 * Fractions are cut off before the range check and the removal of duplicates, so `[2.7, 2, 9,
 * NaN]` becomes `[2]`.
 */
function validCells(cells: readonly unknown[]): Frame {
  const whole = cells.filter((cell) => Number.isFinite(cell)).map((cell) => Math.trunc(cell as number));
  return [...new Set(whole.filter((cell) => cell >= 0 && cell <= 8))];
}

/**
 * With 3 frames of 400 ms, a round takes 1,200 ms: 900 ms falls in frame 2, and 1,300 ms is 100 ms
 * into the next round, so frame 0. The interval must be above 0.
 */
export const pixelFrameAt = (elapsedMs: number, frameCount: number, intervalMs: number): number =>
  Math.min(frameCount - 1, Math.floor((elapsedMs % (frameCount * intervalMs)) / intervalMs));

/** Moves a cell's light towards on or off. */
export function nextPixelLevel(
  level: number,
  isLit: boolean,
  elapsedMs: number,
  { attackMs, releaseMs }: Pick<PixelSpinnerVariant, "attackMs" | "releaseMs">,
): number {
  const target = isLit ? 1 : 0;
  const tau = target > level ? attackMs : releaseMs;
  if (tau <= 0) return target;
  // Covers a share of the remaining way that depends on the elapsed time, so uneven steps still
  // give the same curve. With an attack of 120 ms, a step of 50 ms takes a dark cell to about 0.34
  // and the next one to about 0.57. At least 1 ms is counted.
  const next = level + (target - level) * (1 - Math.exp(-Math.max(1, elapsedMs) / tau));
  return Math.min(1, Math.max(0, next));
}

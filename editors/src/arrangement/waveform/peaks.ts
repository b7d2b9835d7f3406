// A sound is drawn from its outline: the least and the greatest value of each column, which share its duration equally.

export interface Peaks {
  /**
   * Both arrays run side by side: index i in min and in max is the same column. Code that builds a
   * Peaks has to keep their lengths equal, because peakColumnCount takes unequal lengths for no
   * outline at all.
   */
  readonly min: readonly number[];
  readonly max: readonly number[];
}

export const EMPTY_PEAKS: Peaks = Object.freeze({ min: Object.freeze([]), max: Object.freeze([]) });

/**
 * Gives 0 for a missing outline, a missing half or halves of unequal length, so the callers below
 * need just one check before they index.
 */
export function peakColumnCount(peaks: Partial<Peaks> | null | undefined): number {
  const { min, max } = peaks ?? {};
  return min && max && min.length === max.length ? min.length : 0;
}

/** The columns of a part of the sound. All three lengths are in the same unit. */
export function slicePeaksForRange(peaks: Peaks, total: number, start: number, length: number): Peaks {
  const columns = peakColumnCount(peaks);
  // Written as a negation so that a NaN total is turned away too.
  if (columns === 0 || !(total > 0)) return EMPTY_PEAKS;
  const from = Math.max(0, start);
  const to = from + Math.max(0, length);
  // Rounds outwards, so a column that is only partly in the range is kept. With 8 columns, total
  // 4, start 1.25 and length 1, the edges 2.5 and 4.5 become 2 and 5: columns 2, 3 and 4.
  const first = Math.floor(Math.min(1, from / total) * columns);
  const end = Math.max(first + 1, Math.ceil(Math.min(1, to / total) * columns));
  return { min: peaks.min.slice(first, end), max: peaks.max.slice(first, end) };
}

export const reversePeaks = ({ min, max }: Peaks): Peaks => ({ min: min.toReversed(), max: max.toReversed() });

export function resamplePeaks(peaks: Peaks, columnCount: number): Peaks {
  const columns = peakColumnCount(peaks);
  const wanted = Math.max(1, Math.floor(columnCount));
  if (columns === 0) return EMPTY_PEAKS;
  // Hands back the same object, not a copy.
  if (columns === wanted) return peaks;
  return columns > wanted ? mergeColumns(peaks, columns, wanted) : stretchColumns(peaks, columns, wanted);
}

/** The outline always touches the centre line. */
function mergeColumns({ min, max }: Peaks, columns: number, wanted: number): Peaks {
  const merged = { min: new Array<number>(wanted), max: new Array<number>(wanted) };
  for (let column = 0; column < wanted; column++) {
    // The end of one group is the start of the next, so no source column is skipped or used twice:
    // 5 columns into 2 gives 0–1 and 2–4.
    const first = Math.floor((column * columns) / wanted);
    const end = Math.max(first + 1, Math.floor(((column + 1) * columns) / wanted));
    let [low, high] = [0, 0];
    for (let each = first; each < end; each++) {
      low = Math.min(low, min[each] ?? 0);
      high = Math.max(high, max[each] ?? 0);
    }
    merged.min[column] = low;
    merged.max[column] = high;
  }
  return merged;
}

function stretchColumns({ min, max }: Peaks, columns: number, wanted: number): Peaks {
  const last = columns - 1;
  const stretched = { min: new Array<number>(wanted), max: new Array<number>(wanted) };
  for (let column = 0; column < wanted; column++) {
    // First and last columns stay in place. From 3 columns to 5, column 3 sits at 3 * 2 / 4 = 1.5,
    // halfway between 1 and 2. The divisor can't be 0, since wanted is greater than columns here.
    const position = last === 0 ? 0 : (column * last) / (wanted - 1);
    const lower = Math.min(last, Math.floor(position));
    const upper = Math.min(last, lower + 1);
    const between = (values: readonly number[]) =>
      values[lower]! + (values[upper]! - values[lower]!) * (position - lower);
    stretched.min[column] = between(min);
    stretched.max[column] = between(max);
  }
  return stretched;
}

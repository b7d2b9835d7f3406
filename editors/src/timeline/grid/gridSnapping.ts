// What lies near a line of the grid is pulled onto it; what lies further away was meant so. A grid of 0 is none.

/** The share of a step within which a value is pulled. */
const PULL = 0.15;
const TOLERANCE = 1e-9;

export const roundToGrid = (value: number, grid: number): number =>
  grid > 0 ? Math.round(value / grid) * grid : value;

/** At least one step long. */
export const quantizeNoteLength = (length: number, grid: number): number =>
  grid > 0 ? Math.max(grid, pullToGrid(length, grid)) : length;

export const snapStartToGrid = (start: number, grid: number): number =>
  grid > 0 ? Math.max(0, pullToGrid(start, grid)) : start;

/** The beginning of the grid's cell that the time lies in. */
export const snapStartDown = (time: number, grid: number): number =>
  grid > 0 ? Math.floor(time / grid + TOLERANCE) * grid : Math.max(0, time);

export const defaultNoteLength = (grid: number): number => (grid > 0 ? grid : 1);

function pullToGrid(value: number, grid: number): number {
  const onGrid = roundToGrid(value, grid);
  return Math.abs(value - onGrid) <= PULL * grid ? onGrid : value;
}

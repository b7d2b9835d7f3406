/** Positions of controls run from 0 to 1. What isn't a number counts as 0. */
export const clamp01 = (value: number): number => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0);

/**
 * Keeps positions at 0 or above; NaN and the infinities become 0.
 */
export const clampBeatPosition = (beats: number): number => (Number.isFinite(beats) ? Math.max(0, beats) : 0);

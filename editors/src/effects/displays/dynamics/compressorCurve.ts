export interface CompressorShape {
  readonly thresholdDb: number;
  readonly ratio: number;
  readonly kneeDb: number;
  readonly makeupDb: number;
  readonly autoMakeup: boolean;
}

/** How much softer the compressor makes a steady sound of this level. */
export function compressorReductionDb(inputDb: number, { thresholdDb, ratio, kneeDb }: CompressorShape): number {
  const over = inputDb - thresholdDb;
  const slope = 1 - 1 / Math.max(1, ratio);
  const knee = Math.max(0, kneeDb);
  if (over > knee / 2) return over * slope;
  return over > -knee / 2 ? ((over + knee / 2) ** 2 / (2 * Math.max(0.001, knee))) * slope : 0;
}

/** The gain that follows the compressor. By itself it gives back half of what a full-scale sound loses. */
export function compressorMakeupDb({ autoMakeup, makeupDb, thresholdDb, ratio }: CompressorShape): number {
  if (!autoMakeup) return makeupDb;
  const reduces = Number.isFinite(ratio) && ratio > 1 && Number.isFinite(thresholdDb);
  return reduces ? Math.max(0, -thresholdDb) * (1 - 1 / ratio) * 0.5 : 0;
}

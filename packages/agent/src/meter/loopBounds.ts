import { barsToBeats, metersEquivalent, parseMeterInfo } from "@corvane/midi-shared";

const DEFAULT_LOOP_BARS = 4;

export function getDefaultLoopEndBeats(timeSignature: string = "4/4"): number {
  return barsToBeats(DEFAULT_LOOP_BARS, timeSignature);
}

/** The loop over the same bars in the new meter: a loop is set in whole bars, so its beats must move with them. */
export function rescaleLoopBoundsForTimeSignature(
  loopStart: number,
  loopEnd: number,
  oldTimeSignature: string | null | undefined,
  newTimeSignature: string | null | undefined,
): { loopStart: number; loopEnd: number } {
  const [oldMeter, newMeter] = [parseMeterInfo(oldTimeSignature), parseMeterInfo(newTimeSignature)];
  if (metersEquivalent(oldMeter, newMeter)) return { loopStart, loopEnd };
  const start = Number.isFinite(loopStart) ? Math.max(0, loopStart) : 0;
  const end = Number.isFinite(loopEnd) ? Math.max(start + 1, loopEnd) : getDefaultLoopEndBeats(newMeter.timeSignature);
  const startBar = Math.floor(start / oldMeter.absoluteUnitsPerBar);
  const endBar = Math.max(startBar + 1, Math.round(end / oldMeter.absoluteUnitsPerBar));
  return { loopStart: startBar * newMeter.absoluteUnitsPerBar, loopEnd: endBar * newMeter.absoluteUnitsPerBar };
}

const DEFAULT_BPM = 120;
const MIN_BPM = 20;

export function secondsPerBeat(tempoBpm: number): number {
  return 60 / Math.max(MIN_BPM, positiveOr(tempoBpm, DEFAULT_BPM));
}

/** A felt beat is what a musician counts: in 6/8 a dotted quarter, which is more than one beat of the tempo. */
export function secondsPerFeltBeat(tempoBpm: number, absoluteUnitPerFeltBeat: number): number {
  return positiveOr(absoluteUnitPerFeltBeat, 1) * secondsPerBeat(tempoBpm);
}

export function secondsPerBar(tempoBpm: number, feltBeatsPerBar: number, absoluteUnitPerFeltBeat: number): number {
  return positiveOr(feltBeatsPerBar, 4) * secondsPerFeltBeat(tempoBpm, absoluteUnitPerFeltBeat);
}

const positiveOr = (value: number, fallback: number) => (Number.isFinite(value) && value > 0 ? value : fallback);

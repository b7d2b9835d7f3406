/**
 * Turns ticks into seconds by adding up the stretches between tempo changes, at 120 BPM until the
 * first one.
 */
export const MIDI_DEFAULT_TEMPO_BPM = 120;

interface FileTempo {
  readonly ticks: number;
  readonly bpm: number;
}

export function isValidTempo({ bpm }: FileTempo): boolean {
  return Number.isFinite(bpm) && bpm > 0;
}

/** Of tempos in the order of their ticks. */
export function secondsAt(ticks: number, tempos: readonly FileTempo[], ppq: number): number {
  let seconds = 0;
  let reached = 0;
  let bpm = MIDI_DEFAULT_TEMPO_BPM;
  for (const tempo of tempos) {
    // At 480 ticks per quarter with 60 BPM from tick 480, tick 960 is at 0.5 + 1 = 1.5 seconds.
    if (tempo.ticks >= ticks) break;
    seconds += secondsOf(tempo.ticks - reached, bpm, ppq);
    reached = tempo.ticks;
    bpm = tempo.bpm;
  }
  return seconds + secondsOf(ticks - reached, bpm, ppq);
}

function secondsOf(ticks: number, bpm: number, ppq: number): number {
  return ((ticks / ppq) * 60) / bpm;
}

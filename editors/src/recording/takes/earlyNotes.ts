import type { MidiInputRecorder } from "./midiInputRecorder.ts";

interface EarlyEvent {
  readonly pitch: number;
  /** Null when the key goes up. */
  readonly velocity: number | null;
  readonly timeMs: number;
}

export interface EarlyNotes extends ReturnType<typeof createEarlyNotes> {}

/** A key that goes down so little before the start, and stays down, means the first beat. */
const EARLY_BEATS = 0.5;

/** Remembers what is played before the take runs: that it does is known only some time after its first beat. */
export function createEarlyNotes() {
  const events: EarlyEvent[] = [];
  return {
    noteOn: (pitch: number, velocity: number, timeMs: number) => void events.push({ pitch, velocity, timeMs }),
    noteOff: (pitch: number, timeMs: number) => void events.push({ pitch, velocity: null, timeMs }),
    playInto({ noteOn, noteOff }: Pick<MidiInputRecorder, "noteOn" | "noteOff">, startMs: number, tempo: number): void {
      const held = new Map<number, EarlyEvent>();
      for (const event of events.filter(({ timeMs }) => timeMs < startMs)) {
        if (event.velocity === null) held.delete(event.pitch);
        else held.set(event.pitch, event);
      }
      const earliestMs = startMs - (EARLY_BEATS * 60_000) / tempo;
      for (const { pitch, velocity, timeMs } of held.values()) {
        if (timeMs >= earliestMs) noteOn(pitch, velocity!, startMs);
      }
      for (const { pitch, velocity, timeMs } of events) {
        if (timeMs < startMs) continue;
        if (velocity === null) noteOff(pitch, timeMs);
        else noteOn(pitch, velocity, timeMs);
      }
    },
  };
}

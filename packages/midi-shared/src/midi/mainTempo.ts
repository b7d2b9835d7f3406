import { segmentAt } from "./fileTimeline.ts";
import type { MidiFileFacts } from "./midiFileFacts.ts";
import { MIDI_FACT_NOTE_STRIDE } from "./packedNotes.ts";
import { MIDI_DEFAULT_TEMPO_BPM } from "./tempoMap.ts";

interface MainTempo {
  readonly bpm: number;
  /** Some notes are played at another one. */
  readonly isLeft: boolean;
}

/**
 * The tempo at which most notes are played, for a project that has only one: many songs begin with a tempo that holds
 * for a moment. Tempos with the same whole number of beats a minute are one.
 */
export function mainTempo({ parts, tempos }: Pick<MidiFileFacts, "parts" | "tempos">): MainTempo {
  const stated = [{ ticks: 0, bpm: MIDI_DEFAULT_TEMPO_BPM }, ...tempos];
  const start = stated[segmentAt(0, stated)]!.bpm;
  const noteCounts = new Map<number, { bpm: number; count: number }>();
  for (const { notes } of parts) {
    for (let place = 0; place < notes.length; place += MIDI_FACT_NOTE_STRIDE) {
      const { bpm } = stated[segmentAt(notes[place]!, stated)]!;
      const whole = Math.round(bpm);
      const counted = noteCounts.get(whole);
      if (counted) counted.count += 1;
      else noteCounts.set(whole, { bpm, count: 1 });
    }
  }
  const most = [...noteCounts.values()].reduce((one, other) => (other.count > one.count ? other : one), {
    bpm: start,
    count: 0,
  });
  return { bpm: most.bpm, isLeft: noteCounts.size > 1 };
}

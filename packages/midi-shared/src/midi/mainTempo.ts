import { segmentAt } from "./fileTimeline.ts";
import type { MidiFileFacts } from "./midiFileFacts.ts";
import { MIDI_FACT_NOTE_STRIDE } from "./packedNotes.ts";
import { MIDI_DEFAULT_TEMPO_BPM } from "./tempoMap.ts";

interface MainTempo {
  readonly bpm: number;
  /** There are others before the last note: even in a rest, they set what follows apart from a recording of the song. */
  readonly isLeft: boolean;
}

/**
 * For a project that has only one tempo: half of the notes are played no faster, half no slower. So it is the one at
 * which most of a song is played, whatever holds for a moment at its start, and the middle of a tempo that never rests.
 * Tempos with the same whole number of beats a minute are one.
 */
export function mainTempo({ parts, tempos }: Pick<MidiFileFacts, "parts" | "tempos">): MainTempo {
  const stated = [{ ticks: 0, bpm: MIDI_DEFAULT_TEMPO_BPM }, ...tempos];
  const played: number[] = [];
  for (const { notes } of parts) {
    for (let place = 0; place < notes.length; place += MIDI_FACT_NOTE_STRIDE) {
      played.push(stated[segmentAt(notes[place]!, stated)]!.bpm);
    }
  }
  if (played.length === 0) played.push(stated[segmentAt(0, stated)]!.bpm);
  played.sort((one, other) => one - other);
  const main = played[(played.length - 1) >> 1]!;
  const lastStart = Math.max(0, ...parts.map(({ notes }) => notes.at(-MIDI_FACT_NOTE_STRIDE) ?? 0));
  const isLeft = stated.some(
    ({ ticks, bpm }, place) =>
      ticks <= lastStart && ticks !== stated[place + 1]?.ticks && Math.round(bpm) !== Math.round(main),
  );
  return { bpm: main, isLeft };
}

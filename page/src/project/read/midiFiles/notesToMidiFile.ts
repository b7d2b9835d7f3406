import { type MidiKey, type MidiTrackFacts, writeMidiKeys } from "@corvane/agent";

const TICKS_PER_BEAT = 480;
const FULL_VELOCITY = 127;

/** In beats, as the project has it or as the agent's tools do. */
export type MidiFileNote = {
  readonly pitch: number;
  /** From 0 to 127; full when absent. */
  readonly velocity?: number;
} & ({ readonly startBeats: number } | { readonly start_time: number }) &
  ({ readonly durationBeats: number } | { readonly duration: number });

/** A Standard MIDI File with one track. It asks for no instrument: which one plays it is up to whoever opens it. */
export function notesToMidiFile(
  notes: readonly MidiFileNote[] | null | undefined,
  tempo = 120,
  facts: MidiTrackFacts = {},
): Uint8Array<ArrayBuffer> {
  return writeMidiKeys((notes ?? []).map(midiKeyOf), Math.round(60_000_000 / tempo), facts);
}

function midiKeyOf(note: MidiFileNote): MidiKey {
  const start = "start_time" in note ? note.start_time : note.startBeats;
  const duration = "duration" in note ? note.duration : note.durationBeats;
  const startTick = Math.max(0, Math.round(start * TICKS_PER_BEAT));
  return {
    pitch: note.pitch,
    velocity: Math.round(Math.min(FULL_VELOCITY, Math.max(0, note.velocity ?? FULL_VELOCITY))),
    startTick,
    endTick: Math.max(startTick + 1, Math.round((start + duration) * TICKS_PER_BEAT)),
  };
}

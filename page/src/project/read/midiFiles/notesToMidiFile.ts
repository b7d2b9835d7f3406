import type { MidiTrackFacts } from "@corvane/agent";
import { fileMeterOf, PERCUSSION_CHANNEL } from "@corvane/midi-shared";
import { type MidiEvent, writeMidi } from "midi-file";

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
  { name = "", timeSignature = "", percussion = false }: MidiTrackFacts = {},
): Uint8Array<ArrayBuffer> {
  const channel = percussion ? PERCUSSION_CHANNEL - 1 : 0;
  const meter = fileMeterOf(timeSignature);
  const timed = (notes ?? [])
    .flatMap((note) => noteEvents(note, channel))
    .sort((a, b) => a.ticks - b.ticks || a.order - b.order);
  let ticks = 0;
  const events = timed.map(({ ticks: at, event }) => {
    const deltaTime = at - ticks;
    ticks = at;
    return { ...event, deltaTime };
  });
  const track: MidiEvent[] = [
    ...(name ? [{ deltaTime: 0, meta: true, type: "trackName", text: utf8(name) } as const] : []),
    ...(meter
      ? [{ deltaTime: 0, meta: true, type: "timeSignature", ...meter, metronome: 24, thirtyseconds: 8 } as const]
      : []),
    { deltaTime: 0, meta: true, type: "setTempo", microsecondsPerBeat: Math.round(60_000_000 / tempo) },
    ...events,
    { deltaTime: 0, meta: true, type: "endOfTrack" },
  ];
  const header = { format: 0, numTracks: 1, ticksPerBeat: TICKS_PER_BEAT } as const;
  return Uint8Array.from(writeMidi({ header, tracks: [track] }));
}

/** The writer takes a character for a byte. */
const utf8 = (text: string): string => String.fromCharCode(...new TextEncoder().encode(text));

function noteEvents(note: MidiFileNote, channel: number) {
  const start = "start_time" in note ? note.start_time : note.startBeats;
  const duration = "duration" in note ? note.duration : note.durationBeats;
  const noteNumber = note.pitch;
  const velocity = Math.round(Math.min(FULL_VELOCITY, Math.max(0, note.velocity ?? FULL_VELOCITY)));
  const on = Math.max(0, Math.round(start * TICKS_PER_BEAT));
  const off = Math.max(on + 1, Math.round((start + duration) * TICKS_PER_BEAT));
  // At the same moment the earlier note ends first, so that a repeated key is struck anew.
  return [
    { ticks: on, order: 1, event: { type: "noteOn", channel, noteNumber, velocity } as const },
    { ticks: off, order: 0, event: { type: "noteOff", channel, noteNumber, velocity: 0 } as const },
  ];
}

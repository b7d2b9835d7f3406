import { GENERAL_MIDI_PROGRAMS } from "./generalMidiPrograms.ts";
import { channelOfKey, type MidiTrack, type NoteEvents } from "./midiEvents.ts";

/** What one part plays: a track or, in a file that has one track for everything, a channel. */
export interface PartEvents {
  readonly name: Uint8Array | undefined;
  readonly program: number | undefined;
  readonly notes: readonly NoteEvents[];
  readonly endTicks: number;
  /** Absent when all channels belong to the part. */
  readonly channel?: number;
}

interface MidiPartTrack {
  readonly name: string;
  /** Empty when the file names none, and for percussion, whose programs are drum kits. */
  readonly instrument: string;
  readonly percussion: boolean;
  readonly channel: number | null;
}

/** Counted from 1. */
export const PERCUSSION_CHANNEL = 10;

/**
 * Channels come in the order in which they first do anything, be it without a note. A channel has one program for all its
 * tracks, such as the two hands of a piano.
 */
export function partEventGroups(format: number, tracks: readonly MidiTrack[]): PartEvents[] {
  const programOf = (channel: number) => tracks.find(({ programs }) => programs.has(channel))?.programs.get(channel);
  if (format !== 0) {
    return tracks.map(({ name, programs, notes, endTicks }) => {
      const part = { name, notes: [notes], endTicks };
      return { ...part, program: programs.values().next().value ?? programOf((partChannel(part) ?? 0) - 1) };
    });
  }
  const notes = tracks.map((track) => track.notes);
  const endTicks = Math.max(...tracks.map((track) => track.endTicks));
  return Array.from(new Set(tracks.flatMap(({ channels }) => [...channels])), (channel) => {
    return { name: undefined, program: programOf(channel), notes, endTicks, channel };
  });
}

export function midiPartTrack(part: PartEvents): MidiPartTrack {
  const { name, program } = part;
  const channel = partChannel(part);
  const percussion = channel === PERCUSSION_CHANNEL;
  return {
    name: name ? decodeText(name).trim() : "",
    instrument: (!percussion && program !== undefined && GENERAL_MIDI_PROGRAMS[program]) || "",
    percussion,
    channel,
  };
}

/** Counted from 1. Of several channels, the one that plays the last note. */
export function partChannel({ channel, notes }: Pick<PartEvents, "channel" | "notes">): number | null {
  if (channel !== undefined) return channel + 1;
  const lastKey = notes
    .map(({ keys, velocities }) => keys[velocities.findLastIndex((velocity) => velocity > 0)])
    .at(-1);
  return lastKey === undefined ? null : channelOfKey(lastKey) + 1;
}

/** The format names no encoding. Text that isn't UTF-8 is from older programs. */
function decodeText(bytes: Uint8Array): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("latin1").decode(bytes);
  }
}

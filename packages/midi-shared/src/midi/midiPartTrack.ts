import { drumKitOfProgram, GENERAL_MIDI_PROGRAMS } from "./generalMidiPrograms.ts";
import { channelOfKey, type MidiTrack, type NoteEvents, noteKey, XG_DRUMS } from "./midiEvents.ts";

/** What one part plays. */
export interface PartEvents {
  readonly name: Uint8Array | undefined;
  readonly program: number | undefined;
  /** Also those of other parts. */
  readonly notes: readonly NoteEvents[];
  readonly endTicks: number;
  readonly channels: ReadonlySet<number>;
  readonly percussion: boolean;
}

interface MidiPartTrack {
  readonly name: string;
  /** Empty when the file names none, and for the standard drum kit. */
  readonly instrument: string;
  readonly percussion: boolean;
  readonly channel: number | null;
}

/** Counted from 1. */
export const PERCUSSION_CHANNEL = 10;

/** In one track, if it names no sound for any of them. */
const MOST_CHANNELS_OF_PARTS = 8;

/** Of a track's note-ons and note-offs. */
const LEAST_SHARE_OF_CUT_NOTES = 0.02;

/**
 * In a file that has one track for everything, a channel is a part. In others a track is one, or several when its channels
 * play different instruments: many programs write a bass or the drums into the piano's track. Parts come in the order in
 * which their channels first do anything, be it without a note.
 */
export function partEventGroups(format: number, tracks: readonly MidiTrack[]): PartEvents[] {
  // Others on its channel may name it, as with the two hands of a piano.
  const programOf = (channel: number, port?: number) => {
    const isOnPort = (track: MidiTrack) => port === undefined || (track.port ?? port) === port;
    return tracks.find((track) => track.programs.has(channel) && isOnPort(track))?.programs.get(channel);
  };
  const drums = drumChannels(tracks);
  if (format !== 0) {
    // Some files name all sounds in a track of their own.
    const isSetUpApart = tracks.some(({ programs, notes }) => programs.size > 1 && notes.keys.length === 0);
    return tracks.flatMap(({ name, port, channels, programs, notes, endTicks }): PartEvents[] => {
      // A keyboard that can bend each note by itself plays every one on another channel, the drums' among them.
      if (programs.size === 0 && !isSetUpApart && playsOnMany(notes) && !strikesDrumsTogether(notes)) {
        return [{ name, program: undefined, notes: [notes], endTicks, channels, percussion: false }];
      }
      const [firstProgram] = programs.values();
      // A bass or a guitar beside the drums says nothing of their kit.
      const usualProgram = (channel: number) => (drums.has(channel) ? undefined : firstProgram);
      const program = (channel: number) => programs.get(channel) ?? programOf(channel, port) ?? usualProgram(channel);
      const sounds = Map.groupBy(channels, (channel) => (drums.has(channel) ? "percussion" : program(channel)));
      return [...sounds].flatMap(([sound, group]) => {
        const percussion = sound === "percussion";
        const parts = !percussion && strikeHeldKeys(notes, group) ? group.map((channel) => [channel]) : [group];
        return parts.map((part) => {
          return { name, program: program(part[0]!), notes: [notes], endTicks, channels: new Set(part), percussion };
        });
      });
    });
  }
  const notes = tracks.map((track) => track.notes);
  const endTicks = Math.max(...tracks.map((track) => track.endTicks));
  return Array.from(new Set(tracks.flatMap(({ channels }) => [...channels])), (channel) => {
    const percussion = drums.has(channel);
    return { name: undefined, program: programOf(channel), notes, endTicks, channels: new Set([channel]), percussion };
  });
}

/** Its setup doesn't count: a track may set the volume of all channels, and play on one. */
const playsOnMany = ({ keys }: NoteEvents): boolean =>
  new Set(Array.from(keys, channelOfKey)).size > MOST_CHANNELS_OF_PARTS;

/** A whole song's drums do, on one channel. A keyboard that has a channel for each note does not. */
function strikesDrumsTogether({ ticks, keys, velocities }: NoteEvents): boolean {
  let struck = -1;
  return ticks.some((tick, index) => {
    if (velocities[index] === 0 || channelOfKey(keys[index]!) !== PERCUSSION_CHANNEL - 1) return false;
    const isTogether = tick === struck;
    struck = tick;
    return isTogether;
  });
}

/**
 * A notation program plays a song's chord symbols below the melody, on its track and with its sound, but on a channel of
 * their own. In one part, each melody note would end the chord's note of its pitch. A guitar's bent notes have a channel,
 * too; now and then they meet a string that rings.
 */
function strikeHeldKeys({ ticks, keys, velocities }: NoteEvents, channels: readonly number[]): boolean {
  const [first, second] = channels;
  if (first === undefined || second === undefined || channels.length > 2) return false;
  const struckAt = new Map<number, number>();
  let cutCount = 0;
  keys.forEach((key, index) => {
    const tick = ticks[index]!;
    if (velocities[index]! > 0) {
      struckAt.set(key, tick);
      return;
    }
    const otherChannel = channelOfKey(key) === first ? second : first;
    const cutAt = struckAt.get(noteKey(otherChannel, key - noteKey(channelOfKey(key), 0))) ?? -1;
    if (cutAt > (struckAt.get(key) ?? cutAt) && cutAt < tick) cutCount += 1;
  });
  return cutCount > keys.length * LEAST_SHARE_OF_CUT_NOTES;
}

/** Many keyboards and sound modules play a second drum kit beside the usual channel's. */
function drumChannels(tracks: readonly MidiTrack[]): ReadonlySet<number> {
  const isXg = tracks.some((track) => track.isXg);
  const named = tracks.flatMap(({ drumChannels }) => [...drumChannels]);
  const banks = tracks.flatMap(({ drumBanks }) => [...drumBanks]).filter(([, bank]) => isXg || bank !== XG_DRUMS);
  return new Set([PERCUSSION_CHANNEL - 1, ...named, ...banks.map(([channel]) => channel)]);
}

export function midiPartTrack(part: PartEvents): MidiPartTrack {
  const { name, program = -1, percussion } = part;
  return {
    name: name ? decodeText(name).trim() : "",
    instrument: (percussion ? drumKitOfProgram(program) : GENERAL_MIDI_PROGRAMS[program]) ?? "",
    percussion,
    channel: partChannel(part),
  };
}

/** Counted from 1. Of several channels, the one that plays the last note. */
function partChannel({ channels, notes }: PartEvents): number | null {
  const lastKey = notes
    .map(({ keys, velocities }) =>
      keys.findLast((key, index) => velocities[index]! > 0 && channels.has(channelOfKey(key))),
    )
    .findLast((key) => key !== undefined);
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

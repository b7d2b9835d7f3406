import { ByteReader, badMidiFile } from "./byteReader.ts";

// From the bytes of a Standard MIDI File to what its tracks play. The library that the tests write their files with could
// take the bytes apart too, but a damaged length sends it into an endless loop, and the whole page or worker with it.

interface MidiFileContent {
  readonly format: number;
  /** Absent when the file counts film frames. */
  readonly ticksPerQuarter: number | undefined;
  readonly tracks: readonly MidiTrack[];
}

/** All lists are in the order of the file. Channels count from 0, as there. */
export interface MidiTrack {
  /** The first name that the track gives itself, in whatever encoding. */
  readonly name: Uint8Array | undefined;
  /** Absent when the track names none. A large score needs several, and each has channels of its own. */
  readonly port: number | undefined;
  /** Those that play or control anything. */
  readonly channels: ReadonlySet<number>;
  /** What each channel that asks for a program plays its first note with. The first one, where it has no notes here. */
  readonly programs: ReadonlyMap<number, number>;
  /** Those that it makes play drums, beside the one that always does. */
  readonly drumChannels: ReadonlySet<number>;
  /** The banks of drums that channels ask for, of which `XG_DRUMS` holds other instruments unless the file is meant for XG. */
  readonly drumBanks: ReadonlyMap<number, number>;
  readonly isXg: boolean;
  /** It holds notes with the sustain pedal or bends them, which no clip can. */
  readonly usesPedalOrWheel: boolean;
  /** Those that it asks for, of whatever channel. */
  readonly volumes: ReadonlySet<number>;
  /** The same for the second volume, with which a part swells and fades. */
  readonly expressions: ReadonlySet<number>;
  /** It places something beside the middle. */
  readonly usesPan: boolean;
  /** It has notes with another program than the first of their channel. */
  readonly changesProgram: boolean;
  /** It has lyrics, or is marked as part of a karaoke file, which writes them as mere text. */
  readonly hasLyrics: boolean;
  /** Where its last event stands. */
  readonly endTicks: number;
  readonly notes: NoteEvents;
  readonly tempos: readonly TempoEvent[];
  readonly meters: readonly MeterEvent[];
}

/** Column by column: a file may have millions of them, and a record for each would take longer than all the rest. */
export interface NoteEvents {
  readonly ticks: Float64Array;
  /** `noteKey` of each. */
  readonly keys: Uint16Array;
  /** 0 for a note-off. */
  readonly velocities: Uint8Array;
}

interface TempoEvent {
  readonly ticks: number;
  readonly microsecondsPerQuarter: number;
}

interface MeterEvent {
  readonly ticks: number;
  readonly numerator: number;
  readonly denominator: number;
}

/** A piano, which plays until a file asks for something else. */
const DEFAULT_PROGRAM = 0;

const FIRST_STATUS = 0x80;
const SYSTEM_EXCLUSIVE = 0xf0;
const ESCAPE = 0xf7;
const META = 0xff;

// The upper half of a status byte. The lower one is the channel.
const NOTE_OFF = 0x8;
const NOTE_ON = 0x9;
const CONTROL_CHANGE = 0xb;
const PROGRAM_CHANGE = 0xc;
const CHANNEL_PRESSURE = 0xd;
const PITCH_WHEEL = 0xe;
const SYSTEM = 0xf;

const BANK = 0;
const VOLUME = 7;
const PAN = 10;
const EXPRESSION = 11;
const SUSTAIN_PEDAL = 64;
/** From here up a pedal is down, and here a wheel or a pan is at rest. */
const MIDDLE = 64;

export const XG_DRUMS = 127;
/** That of GM2, and of many keyboards that play a song's percussion beside its drums. */
const GM2_DRUMS = 120;

const TEXT = 0x01;
const TRACK_NAME = 0x03;
const LYRICS = 0x05;
const PORT = 0x21;
/** An “@” begins what a karaoke file says about itself. */
const KARAOKE_MARK = 0x40;
const END_OF_TRACK = 0x2f;
const TEMPO = 0x51;
const METER = 0x58;

export function readMidiEvents(bytes: Uint8Array): MidiFileContent {
  const file = new ByteReader(unframed(bytes));
  if (file.next(4) !== "MThd") throw badMidiFile("it doesn't begin like one");
  const header = new ByteReader(readChunk(file).data);
  const format = header.uint16();
  const trackCount = header.uint16();
  const division = header.uint16();
  return {
    format,
    ticksPerQuarter: division < 0x8000 ? division : undefined,
    tracks: timedTracks(file, trackCount),
  };
}

/** Some programs save the file as the part "data" of a RIFF frame. */
function unframed(bytes: Uint8Array): Uint8Array {
  const idAt = (place: number) => String.fromCharCode(...bytes.subarray(place, place + 4));
  if (idAt(0) !== "RIFF" || idAt(8) !== "RMID") return bytes;
  const lengths = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  for (let place = 12; place + 8 <= bytes.length; ) {
    if (idAt(place) === "data") return bytes.subarray(place + 8);
    const length = lengths.getUint32(place + 4, true);
    place += 8 + length + (length % 2);
  }
  return bytes;
}

/** Other chunks may stand between the tracks, and anything behind them; a track more than announced is still music. */
export function timedTracks(file: ByteReader, trackCount: number): MidiTrack[] {
  const tracks: MidiTrack[] = [];
  while (tracks.length < trackCount || file.next(4) === "MTrk") {
    if (file.atEnd) throw badMidiFile(`it has ${tracks.length} of its ${trackCount} tracks`);
    const { id, data } = readChunk(file);
    if (id !== "MTrk") continue;
    const { track, ended } = readTrack(new ByteReader(data));
    // Not every program marks the end of a track. But when the track goes on behind its chunk, notes would be lost.
    if (!ended && !file.atEnd && !/^[ -~]{4}$/.test(file.next(4))) throw badMidiFile("a track has the wrong length");
    tracks.push(track);
  }
  return tracks;
}

export function noteKey(channel: number, note: number): number {
  return channel * 128 + note;
}

export function channelOfKey(key: number): number {
  return key >> 7;
}

function readChunk(file: ByteReader): { id: string; data: Uint8Array } {
  const id = file.next(4);
  file.take(4);
  return { id, data: file.take(file.uint32()) };
}

function readTrack(chunk: ByteReader): { track: MidiTrack; ended: boolean } {
  let name: Uint8Array | undefined;
  let port: number | undefined;
  const channels = new Set<number>();
  const programs = new Map<number, number>();
  const drumChannels = new Set<number>();
  const drumBanks = new Map<number, number>();
  let isXg = false;
  const tempos: TempoEvent[] = [];
  const meters: MeterEvent[] = [];
  // A note-on or note-off takes three bytes or more.
  const mostNotes = Math.floor(chunk.bytes.length / 3);
  const noteTicks = new Float64Array(mostNotes);
  const keys = new Uint16Array(mostNotes);
  const velocities = new Uint8Array(mostNotes);
  let noteCount = 0;
  let usesPedalOrWheel = false;
  const volumes = new Set<number>();
  const expressions = new Set<number>();
  let usesPan = false;
  const presentPrograms = new Map<number, number>();
  const firstNoteTicks = new Map<number, number>();
  let changesProgram = false;
  let hasLyrics = false;

  let ticks = 0;
  let status = 0;
  let lastChannel = -1;
  let ended = false;
  // Some programs fill the chunk up behind the end.
  while (!ended && !chunk.atEnd) {
    ticks += chunk.variableLength();
    const lead = chunk.byte();
    if (lead === META) {
      const type = chunk.byte();
      const data = chunk.take(chunk.variableLength());
      if (type === TRACK_NAME) name ??= data;
      if (type === PORT) port ??= data[0];
      hasLyrics ||= type === LYRICS || (type === TEXT && data[0] === KARAOKE_MARK);
      if (type === TEMPO) tempos.push(tempoEvent(ticks, data));
      if (type === METER) meters.push(meterEvent(ticks, data));
      ended = type === END_OF_TRACK;
      continue;
    }
    if (lead === SYSTEM_EXCLUSIVE || lead === ESCAPE) {
      const data = chunk.take(chunk.variableLength());
      isXg ||= data[0] === 0x43 && data[2] === 0x4c;
      const drumChannel = drumChannelOf(data);
      if (drumChannel !== undefined) drumChannels.add(drumChannel);
      continue;
    }

    // A channel event like the one before leaves its status out.
    if (lead >= FIRST_STATUS) status = lead;
    const kind = status >> 4;
    const channel = status & 0xf;
    if (kind < NOTE_OFF || kind === SYSTEM) throw badMidiFile("it has an event of no known kind");
    const first = lead >= FIRST_STATUS ? chunk.byte() : lead;
    const second = kind === PROGRAM_CHANGE || kind === CHANNEL_PRESSURE ? 0 : chunk.byte();
    if (channel !== lastChannel) channels.add(channel);
    lastChannel = channel;
    if (kind === PROGRAM_CHANGE) {
      if (!programs.has(channel)) {
        programs.set(channel, first);
        if (first !== DEFAULT_PROGRAM && (firstNoteTicks.get(channel) ?? ticks) < ticks) changesProgram = true;
      }
      presentPrograms.set(channel, first);
    }
    if (kind === CONTROL_CHANGE && first === BANK && !firstNoteTicks.has(channel)) {
      if (second === XG_DRUMS || second === GM2_DRUMS) drumBanks.set(channel, second);
      else drumBanks.delete(channel);
    }
    if (kind === CONTROL_CHANGE && first === SUSTAIN_PEDAL && second >= MIDDLE) usesPedalOrWheel = true;
    if (kind === PITCH_WHEEL && second !== MIDDLE) usesPedalOrWheel = true;
    if (kind === CONTROL_CHANGE && first === VOLUME) volumes.add(second);
    if (kind === CONTROL_CHANGE && first === EXPRESSION) expressions.add(second);
    if (kind === CONTROL_CHANGE && first === PAN && second !== MIDDLE) usesPan = true;
    if (kind > NOTE_ON) continue;
    if (first >= FIRST_STATUS || second >= FIRST_STATUS) throw badMidiFile("a note in it is damaged");
    noteTicks[noteCount] = ticks;
    keys[noteCount] = noteKey(channel, first);
    // A note-on without velocity is a note-off.
    velocities[noteCount] = kind === NOTE_ON ? second : 0;
    if (velocities[noteCount] > 0) {
      const program = presentPrograms.get(channel);
      if (!firstNoteTicks.has(channel)) {
        firstNoteTicks.set(channel, ticks);
        // Some programs ask for a usual one first, and then for the part's own.
        if (program !== undefined) programs.set(channel, program);
      }
      changesProgram ||= program !== programs.get(channel);
    }
    noteCount += 1;
  }
  const notes = {
    ticks: noteTicks.subarray(0, noteCount),
    keys: keys.subarray(0, noteCount),
    velocities: velocities.subarray(0, noteCount),
  };
  const used = {
    usesPedalOrWheel,
    volumes,
    expressions,
    usesPan,
    changesProgram,
    hasLyrics,
    drumChannels,
    drumBanks,
    isXg,
  };
  return { track: { name, port, channels, programs, ...used, endTicks: ticks, notes, tempos, meters }, ended };
}

/** A message in the language of GS or XG that gives a channel a drum kit. */
function drumChannelOf([maker, , model, ...message]: Uint8Array): number | undefined {
  if (maker === 0x41 && model === 0x42) {
    const [command, area, part = 0, setting, kit = 0] = message;
    if (command !== 0x12 || area !== 0x40 || part >> 4 !== 1 || setting !== 0x15 || kit === 0) return;
    // Its parts count from 1, but the tenth comes first.
    const place = part & 0xf;
    return place === 0 ? 9 : place < 10 ? place - 1 : place;
  }
  if (maker === 0x43 && model === 0x4c) {
    const [area, part = 0, setting, kit = 0] = message;
    if (area === 0x08 && part < 16 && setting === 0x07 && kit > 0) return part;
  }
}

/** One that is cut short becomes a tempo of 0, which counts as invalid later on. */
function tempoEvent(ticks: number, data: Uint8Array): TempoEvent {
  const [high = 0, middle = 0, low = 0] = data.length < 3 ? [] : data;
  return { ticks, microsecondsPerQuarter: high * 2 ** 16 + middle * 2 ** 8 + low };
}

function meterEvent(ticks: number, data: Uint8Array): MeterEvent {
  const [numerator = 0, exponent = 0] = data.length < 2 ? [] : data;
  return { ticks, numerator, denominator: 2 ** exponent };
}

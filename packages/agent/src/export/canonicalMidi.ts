import { fileMeterOf, PERCUSSION_CHANNEL } from "@corvane/midi-shared";
import { isRecord } from "@corvane/sound-catalog";
import { isFiniteNumber, isIntegerWithin } from "../audioEngine/values.ts";
import type { MidiExportNote } from "../edges/plain/mediaExport.ts";

export type CanonicalMidiNote = MidiExportNote;

export const CANONICAL_MIDI_PPQ = 480;
/** The largest number that a MIDI file can hold in its variable-length form. */
export const SMF_MAX_VLQ_VALUE = 2 ** 28 - 1;
export const SMF_MAX_MICROSECONDS_PER_BEAT = 2 ** 24 - 1;
const MICROSECONDS_PER_MINUTE = 60_000_000;

const NOTE_ON = 0x90;
const NOTE_OFF = 0x80;
/** "MThd" with the format 0, one track and 480 ticks a beat; then "MTrk", whose length is filled in. */
const HEADER = [77, 84, 104, 100, 0, 0, 0, 6, 0, 0, 0, 1, 1, 0xe0, 77, 84, 114, 107, 0, 0, 0, 0];
const END_OF_TRACK = [0, 0xff, 0x2f, 0];
const TEMPO_BYTES = 7;
/** In characters. */
const LONGEST_NAME = 42;
/** Four for the time since the last event. */
const MAX_EVENT_BYTES = 7;

/** Times in other units, under names that notes have had elsewhere. */
const FORBIDDEN_TIMING_ALIASES = [
  "start_time",
  "startTime",
  "startBeat",
  "start",
  "duration",
  "endTime",
  "endBeat",
] as const;

type MidiContractErrorCode =
  | "invalid_notes"
  | "invalid_note"
  | "invalid_pitch"
  | "invalid_start"
  | "invalid_duration"
  | "invalid_velocity"
  | "invalid_tempo"
  | "unrepresentable_seconds"
  | "tick_out_of_range";

/** `path` says where the fault lies, as in notes[3].pitch. */
export class MidiContractError extends Error {
  override readonly name = "MidiContractError";
  readonly code: MidiContractErrorCode;
  readonly path: string;

  constructor(
    message = "MIDI notes do not match the canonical note contract.",
    code: MidiContractErrorCode = "invalid_notes",
    path = "notes",
  ) {
    super(message);
    this.code = code;
    this.path = path;
  }
}

interface PreparedMidiNote {
  note: CanonicalMidiNote;
  startTick: number;
  endTick: number;
}

export function assertCanonicalMidiNotes(notes: unknown): asserts notes is CanonicalMidiNote[] {
  if (!Array.isArray(notes)) throw new MidiContractError("Canonical MIDI notes must be an array.");
  for (const [index, note] of notes.entries()) assertCanonicalMidiNote(note, index);
}

function assertCanonicalMidiNote(note: unknown, index: number): void {
  if (!isRecord(note)) {
    throw new MidiContractError("Canonical MIDI note must be a non-null object.", "invalid_note", `notes[${index}]`);
  }
  const alias = FORBIDDEN_TIMING_ALIASES.find((field) => field in note);
  if (alias !== undefined) {
    const message = `Canonical MIDI note must not use the legacy "${alias}" timing field.`;
    throw new MidiContractError(message, "invalid_note", `notes[${index}].${alias}`);
  }
  const { pitch, startBeats, durationBeats, velocity } = note;
  if (!isIntegerWithin(pitch, 0, 127)) {
    throw new MidiContractError("MIDI pitch must be an integer in 0..127.", "invalid_pitch", `notes[${index}].pitch`);
  }
  if (!isFiniteNumber(startBeats) || startBeats < 0) {
    const message = "Canonical MIDI startBeats must be a finite number greater than or equal to zero.";
    throw new MidiContractError(message, "invalid_start", `notes[${index}].startBeats`);
  }
  if (!isFiniteNumber(durationBeats) || durationBeats <= 0) {
    const message = "Canonical MIDI durationBeats must be a positive finite number.";
    throw new MidiContractError(message, "invalid_duration", `notes[${index}].durationBeats`);
  }
  if (!isIntegerWithin(velocity, 1, 127)) {
    const message = "Canonical MIDI velocity must be an integer in 1..127.";
    throw new MidiContractError(message, "invalid_velocity", `notes[${index}].velocity`);
  }
}

/** The ticks that the file will hold; fails for notes and tempos that a file can't. */
export function prepareCanonicalMidiWrite(notes: unknown, tempo: number): PreparedMidiNote[] {
  assertCanonicalMidiNotes(notes);
  microsecondsPerBeat(tempo);
  const secondsPerBeat = 60 / tempo;
  assertSafeSeconds(secondsPerBeat, "MIDI seconds per beat", "tempo");
  return notes.map((note, index) => ({ note, ...encodedTicks(note, secondsPerBeat, index) }));
}

function microsecondsPerBeat(tempo: number): number {
  if (!isFiniteNumber(tempo) || tempo <= 0) {
    throw new MidiContractError("MIDI tempo must be a positive finite number.", "invalid_tempo", "tempo");
  }
  const microseconds = Math.floor(MICROSECONDS_PER_MINUTE / tempo);
  if (isIntegerWithin(microseconds, 1, SMF_MAX_MICROSECONDS_PER_BEAT)) return microseconds;
  const message = `MIDI tempo must encode to 1..${SMF_MAX_MICROSECONDS_PER_BEAT} microseconds per beat.`;
  throw new MidiContractError(message, "invalid_tempo", "tempo");
}

/** The end follows from where the start has come to lie, so that a note's length doesn't depend on its rounding. */
function encodedTicks(
  { startBeats, durationBeats }: CanonicalMidiNote,
  secondsPerBeat: number,
  index: number,
): { startTick: number; endTick: number } {
  const startPath = `notes[${index}].startBeats`;
  const durationPath = `notes[${index}].durationBeats`;
  const startSeconds = startBeats * secondsPerBeat;
  const durationSeconds = durationBeats * secondsPerBeat;
  assertSafeSeconds(startSeconds, "MIDI note start", startPath, { zeroAllowed: true });
  assertSafeSeconds(durationSeconds, "MIDI note duration", durationPath);
  if (startBeats > 0 && startSeconds === 0) {
    const message = "MIDI note start underflows when converted to seconds.";
    throw new MidiContractError(message, "unrepresentable_seconds", startPath);
  }
  const startTick = Math.round((startSeconds / secondsPerBeat) * CANONICAL_MIDI_PPQ);
  assertSmfTick(startTick, "MIDI note-on tick", startPath);

  const encodedStartSeconds = (startTick / CANONICAL_MIDI_PPQ) * secondsPerBeat;
  const endSeconds = encodedStartSeconds + durationSeconds;
  assertSafeSeconds(encodedStartSeconds, "Encoded MIDI note start", startPath, { zeroAllowed: true });
  assertSafeSeconds(endSeconds, "MIDI note end", durationPath);
  if (endSeconds <= encodedStartSeconds) {
    const message = "MIDI note duration is lost when added to its encoded start time.";
    throw new MidiContractError(message, "unrepresentable_seconds", durationPath);
  }
  const endTick = Math.round((endSeconds / secondsPerBeat) * CANONICAL_MIDI_PPQ);
  assertSmfTick(endTick, "MIDI note-off tick", durationPath);
  if (endTick <= startTick) {
    const message = "Canonical MIDI duration must encode to at least one tick.";
    throw new MidiContractError(message, "tick_out_of_range", durationPath);
  }
  return { startTick, endTick };
}

function assertSafeSeconds(seconds: number, label: string, path: string, { zeroAllowed = false } = {}): void {
  if (seconds <= Number.MAX_SAFE_INTEGER && (seconds > 0 || (zeroAllowed && seconds === 0))) return;
  const message = `${label} cannot be represented safely as seconds.`;
  throw new MidiContractError(message, "unrepresentable_seconds", path);
}

function assertSmfTick(tick: number, label: string, path: string): void {
  if (isIntegerWithin(tick, 0, SMF_MAX_VLQ_VALUE)) return;
  const message = `${label} must encode to an integer tick in 0..${SMF_MAX_VLQ_VALUE}.`;
  throw new MidiContractError(message, "tick_out_of_range", path);
}

/** What a file says of its track besides the notes. */
export interface MidiTrackFacts {
  readonly name?: string;
  readonly timeSignature?: string;
  /** Its notes are drums. */
  readonly percussion?: boolean;
}

/** A MIDI file of one track, with one tempo. */
export function createCanonicalMidiUint8Array(notes: unknown, tempo = 120, facts: MidiTrackFacts = {}): Uint8Array {
  const keys = prepareCanonicalMidiWrite(notes, tempo).map(
    ({ note: { pitch, velocity }, startTick, endTick }): MidiKey => ({ pitch, velocity, startTick, endTick }),
  );
  return writeMidiKeys(keys, microsecondsPerBeat(tempo), { ...facts, name: facts.name?.slice(0, LONGEST_NAME) });
}

/** A key of a MIDI file that is pressed and let go. */
export interface MidiKey {
  readonly pitch: number;
  readonly velocity: number;
  readonly startTick: number;
  readonly endTick: number;
}

/** Its time grows with the notes, so that also a long track is written at once. */
export function writeMidiKeys(
  keys: readonly MidiKey[],
  microsecondsPerBeat: number,
  facts: MidiTrackFacts,
): Uint8Array<ArrayBuffer> {
  const events = keys.flatMap(({ pitch, velocity, startTick, endTick }) => [
    { tick: startTick, status: NOTE_ON, pitch, velocity },
    { tick: endTick, status: NOTE_OFF, pitch, velocity: 0 },
  ]);
  // A note that follows on the same pitch must not be ended by the one before it.
  events.sort((one, other) => one.tick - other.tick || one.status - other.status);

  const head = trackFactsEvents(facts);
  const channel = facts.percussion ? PERCUSSION_CHANNEL - 1 : 0;
  const file = new Uint8Array(
    HEADER.length + head.length + TEMPO_BYTES + MAX_EVENT_BYTES * events.length + END_OF_TRACK.length,
  );
  file.set(HEADER);
  file.set(head, HEADER.length);
  let length = HEADER.length + head.length;
  const write = (...bytes: number[]) => {
    for (const byte of bytes) file[length++] = byte;
  };
  // The array keeps the lowest eight bits of each number.
  write(0, 0xff, 0x51, 3, microsecondsPerBeat >>> 16, microsecondsPerBeat >>> 8, microsecondsPerBeat);
  let last = 0;
  for (const { tick, status, pitch, velocity } of events) {
    write(...variableLength(tick - last), status + channel, pitch, velocity);
    last = tick;
  }
  write(...END_OF_TRACK);
  new DataView(file.buffer).setUint32(HEADER.length - 4, length - HEADER.length);
  return file.slice(0, length);
}

/** Seven bits in each byte, of which all but the last have their highest bit set. */
function variableLength(value: number): number[] {
  const bytes = [value & 0x7f];
  for (let rest = value >>> 7; rest > 0; rest >>>= 7) bytes.unshift((rest & 0x7f) | 0x80);
  return bytes;
}

function trackFactsEvents({ name, timeSignature }: MidiTrackFacts): number[] {
  const text = new TextEncoder().encode(name);
  const meter = timeSignature && fileMeterOf(timeSignature);
  return [
    ...(text.length > 0 ? [0, 0xff, 0x03, ...variableLength(text.length), ...text] : []),
    ...(meter ? [0, 0xff, 0x58, 4, meter.numerator, Math.log2(meter.denominator), 24, 8] : []),
  ];
}

import { LOWEST_WRITTEN_NOTE } from "../ravoscript/noteName.ts";
import { serializeNoteAt } from "../ravoscript/serializer.ts";
import { type MeterSegment, meterSegments, positionAt, segmentAt, segmentsOfFacts } from "./fileTimeline.ts";
import { mainTempo } from "./mainTempo.ts";
import { type MidiFileFacts, type MidiPartFacts, type MidiReadOptions, readMidiFileFacts } from "./midiFileFacts.ts";
import type { PairedNote } from "./notePairing.ts";
import { packedNoteCount, unpackedNotes } from "./packedNotes.ts";

/** The tempo that most notes have, and the time signature that holds at the file's start, or behind its upbeat. */
interface MidiFileTiming {
  readonly tempo: number;
  readonly timeSignature: string;
}

/** What the file says that plays a part. */
export interface MidiPartSound {
  /** As General MIDI calls it, or a drum kit's name; empty when the file names none, and for the standard kit. */
  readonly instrument: string;
  readonly percussion: boolean;
}

/** What of a file a project has no place for. */
export interface MidiFileLosses {
  /** Notes that the notation has no name for, left out of the texts and of the tracks' counts. */
  readonly skippedNoteCount: number;
  /** The file has other tempos than the one that is given before its last note. */
  readonly changesTempo: boolean;
  /** The file has notes under other time signatures than the one that is given. */
  readonly changesMeter: boolean;
  /** The file holds notes with the sustain pedal or bends them. */
  readonly usesPedalOrWheel?: boolean | undefined;
  /** The file has volumes that differ, or pans. */
  readonly mixesParts?: boolean | undefined;
  /** A part of the file changes its instrument after its first one. */
  readonly changesProgram?: boolean | undefined;
  /** The file has the lyrics of a song. */
  readonly hasLyrics?: boolean | undefined;
  /** The beat of the first bar with which the file begins: not 1 where an upbeat ends that bar. */
  readonly firstBeat?: number;
}

/** A MIDI file as text for clips in the file's first meter: a text for each part, and one for all of them. */
export interface MidiFileImport extends MidiFileTiming, MidiFileLosses {
  readonly tracks: readonly (MidiPartSound & {
    readonly name: string;
    readonly ravoscript: string;
    readonly noteCount: number;
  })[];
  readonly merged: { readonly ravoscript: string };
}

/** A file's bytes, or the file itself as a page gets it from the user. */
export type MidiFileSource = Uint8Array | ArrayBuffer | { arrayBuffer(): Promise<ArrayBuffer> };

/** About a tick of the files that the studio writes: a shorter note couldn't be exported. */
const SHORTEST_WRITTEN_BEATS = 0.002;

export async function importMidiFileToRavoScript(
  source: MidiFileSource,
  options?: MidiReadOptions,
): Promise<MidiFileImport> {
  return midiFileImportOfFacts(readMidiFileFacts(await bytesOf(source), options));
}

export async function importMidiFileMergedRavoScript(
  source: MidiFileSource,
  options?: MidiReadOptions,
): Promise<MidiFileTiming & { ravoscript: string }> {
  const facts = readMidiFileFacts(await bytesOf(source), options);
  return { ravoscript: midiFilePartsToRavoScript(facts, partNumbers(facts)), ...midiFileStartTiming(facts) };
}

export function midiFileImportOfFacts(facts: MidiFileFacts): MidiFileImport {
  const tracks = facts.parts.map((part, index) => ({
    name: part.name,
    instrument: part.instrument,
    percussion: part.percussion,
    ravoscript: midiFilePartsToRavoScript(facts, [index + 1]),
    noteCount: writtenNoteCount(part),
  }));
  return {
    tracks,
    merged: { ravoscript: midiFilePartsToRavoScript(facts, partNumbers(facts)) },
    ...midiFileStartTiming(facts),
    ...midiFileLosses(facts, facts.parts),
  };
}

export function midiFileLosses(facts: MidiFileFacts, parts: readonly MidiPartFacts[]): MidiFileLosses {
  return {
    skippedNoteCount: parts.reduce((sum, part) => sum + packedNoteCount(part.notes) - writtenNoteCount(part), 0),
    changesTempo: mainTempo(facts).isLeft,
    changesMeter: hasNotesInOtherMeters(facts),
    usesPedalOrWheel: facts.usesPedalOrWheel,
    mixesParts: facts.mixesParts,
    changesProgram: facts.changesProgram,
    hasLyrics: facts.hasLyrics,
    firstBeat: positionAt(0, [startingMeter(facts)], facts.ppq).beat,
  };
}

/**
 * The notes of these parts, numbered from 1, in the order of time. Every bar is one of the file's first meter, whatever
 * meters follow, so that each note stays as far from the others as it was. A note ends at the latest where the next one
 * of its key begins.
 */
export function midiFilePartsToRavoScript(facts: MidiFileFacts, parts: readonly number[]): string {
  const { ppq } = facts;
  const meter = [startingMeter(facts)];
  const notes = parts
    .flatMap((part) => writtenNotes(facts.parts[part - 1]))
    .sort((one, other) => one.start - other.start || one.note - other.note);
  const shortestTicks = SHORTEST_WRITTEN_BEATS * ppq;
  return cutAtNext(withWholeUnisons(notes, shortestTicks), shortestTicks)
    .map(({ start, length, note, velocity }) =>
      serializeNoteAt({ pitch: note, durationBeats: length / ppq, velocity }, positionAt(start, meter, ppq)),
    )
    .join("\n");
}

/**
 * Of notes that begin together on one key a clip keeps the last, so that one sounds as long and as loud as any of them. One
 * that is struck while another part holds its key sounds on as long as that.
 */
function withWholeUnisons(notes: readonly PairedNote[], shortestTicks: number): PairedNote[] {
  const previous = new Map<number, PairedNote>();
  return notes.map((note) => {
    const other = previous.get(note.note);
    const isUnison = other !== undefined && note.start - other.start < shortestTicks;
    const length = other ? Math.max(note.length, other.start + other.length - note.start) : note.length;
    const velocity = isUnison ? Math.max(note.velocity, other.velocity) : note.velocity;
    const whole = { ...note, length, velocity };
    previous.set(note.note, whole);
    return whole;
  });
}

/**
 * A clip drops a note of which the next one of its key would leave little, but never one that ends where that begins.
 * What would be too short to be written counts as begun together with the next.
 */
function cutAtNext(notes: readonly PairedNote[], shortestTicks: number): PairedNote[] {
  const nextStart = new Map<number, number>();
  return notes
    .toReversed()
    .map((note) => {
      const room = (nextStart.get(note.note) ?? Number.POSITIVE_INFINITY) - note.start;
      nextStart.set(note.note, note.start);
      return room >= shortestTicks && room < note.length ? { ...note, length: room } : note;
    })
    .reverse();
}

export function midiFileStartTiming(facts: MidiFileFacts): MidiFileTiming {
  const { numerator, denominator } = startingMeter(facts);
  return { tempo: mainTempo(facts).bpm, timeSignature: `${numerator}/${denominator}` };
}

export function writtenNoteCount(part: MidiPartFacts): number {
  return writtenNotes(part).length;
}

function writtenNotes(part: MidiPartFacts | undefined): PairedNote[] {
  return part ? unpackedNotes(part.notes).filter(({ note }) => note >= LOWEST_WRITTEN_NOTE) : [];
}

function startingMeter({ meterChanges, ppq }: MidiFileFacts): MeterSegment {
  // Of several changes at the start, the last is the one that is heard.
  const first = meterChanges[segmentAt(0, meterChanges)];
  return meterSegments(first ? [first] : [], ppq)[0]!;
}

function hasNotesInOtherMeters(facts: MidiFileFacts): boolean {
  const segments = segmentsOfFacts(facts);
  const { numerator, denominator } = startingMeter(facts);
  const isOther = (meter: MeterSegment) => meter.numerator !== numerator || meter.denominator !== denominator;
  if (!segments.some(isOther)) return false;
  return facts.parts.some((part) =>
    unpackedNotes(part.notes).some(({ start }) => isOther(segments[segmentAt(start, segments)]!)),
  );
}

function partNumbers({ parts }: MidiFileFacts): number[] {
  return parts.map((_, index) => index + 1);
}

async function bytesOf(source: MidiFileSource): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source;
  return new Uint8Array("arrayBuffer" in source ? await source.arrayBuffer() : source);
}

import { midiFormatSchema } from "@corvane/agent-contracts";
import { z } from "zod";
import { isValidMeter, withWholeFirstBar } from "./fileTimeline.ts";
import { type MidiTrack, readMidiEvents } from "./midiEvents.ts";
import { midiPartTrack, partEventGroups } from "./midiPartTrack.ts";
import { pairedNotes } from "./notePairing.ts";
import { packedNotes } from "./packedNotes.ts";
import { isValidTempo, secondsAt } from "./tempoMap.ts";

// A MIDI file, read once. Everything later is made from these facts, which go from thread to thread and may be kept
// while the file's bytes are gone.

export const midiFileFactsSchema = z.object({
  format: midiFormatSchema,
  /** Ticks in a quarter note. */
  ppq: z.number().positive(),
  parts: z.array(
    z.object({
      name: z.string(),
      instrument: z.string(),
      percussion: z.boolean(),
      channel: z.int().min(1).max(16).nullable(),
      notes: z.instanceof(Float64Array),
    }),
  ),
  tempos: z.array(z.object({ ticks: z.number(), bpm: z.number() })),
  meterChanges: z.array(z.object({ ticks: z.number(), numerator: z.number(), denominator: z.number() })),
  endTicks: z.number(),
  durationSeconds: z.number(),
  skippedTempoCount: z.number(),
  skippedTimeSignatureCount: z.number(),
  usesPedalOrWheel: z.boolean().optional(),
  mixesParts: z.boolean().optional(),
  changesProgram: z.boolean().optional(),
  hasLyrics: z.boolean().optional(),
});

export type MidiFileFacts = z.infer<typeof midiFileFactsSchema>;
export type MidiPartFacts = MidiFileFacts["parts"][number];

export interface MidiReadOptions {
  /** In quarter notes. Shorter ones last that long: many programs write a drum hit as long as a tick, or as nothing. */
  readonly minNoteLength?: number | undefined;
}

const DEFAULT_MIN_NOTE_LENGTH = 0.01;
/** In quarter notes. */
const LATEST_START = 1 / 64;
/** In quarter notes: how long a last note that nothing ends may ring on. */
const LONGEST_TAIL = 16;

export function readMidiFileFacts(bytes: Uint8Array, options: MidiReadOptions = {}): MidiFileFacts {
  const { format: statedFormat, ticksPerQuarter: ppq, tracks } = readMidiEvents(bytes);
  const format = midiFormatSchema.safeParse(statedFormat).data;
  if (format === undefined) throw new Error(`Unsupported MIDI format ${statedFormat}`);
  if (!ppq) throw new Error("MIDI file has no ticks-per-beat resolution");

  const statedTempos = inTickOrder(
    tracks.flatMap((track) => track.tempos),
    ppq,
  ).map(({ ticks, microsecondsPerQuarter }) => ({ ticks, bpm: 60_000_000 / microsecondsPerQuarter }));
  const statedMeters = inTickOrder(
    tracks.flatMap((track) => track.meters),
    ppq,
  );
  const tempos = statedTempos.filter(isValidTempo);
  const validMeters = statedMeters.filter(isValidMeter);

  const { minNoteLength = DEFAULT_MIN_NOTE_LENGTH } = options;
  const parts = midiFileParts(format, tracks, Math.ceil(minNoteLength * ppq), LONGEST_TAIL * ppq);
  const endTicks = parts.reduce((latest, part) => Math.max(latest, part.endTicks), 0);
  const firstNoteTicks = Math.min(...parts.map(({ facts }) => facts.notes[0]!));
  return {
    format,
    ppq,
    parts: parts.map((part) => part.facts),
    tempos,
    meterChanges: withWholeFirstBar(validMeters, ppq, firstNoteTicks),
    endTicks,
    durationSeconds: Number(secondsAt(endTicks, tempos, ppq).toFixed(6)),
    skippedTempoCount: statedTempos.length - tempos.length,
    skippedTimeSignatureCount: statedMeters.length - validMeters.length,
    usesPedalOrWheel: tracks.some((track) => track.usesPedalOrWheel) || undefined,
    mixesParts: mixesParts(tracks) || undefined,
    changesProgram: tracks.some((track) => track.changesProgram) || undefined,
    hasLyrics: tracks.some((track) => track.hasLyrics) || undefined,
  };
}

/** The parts that have notes, each with the tick at which the last of them ends. */
export function midiFileParts(
  format: number,
  tracks: readonly MidiTrack[],
  shortestTicks: number,
  tailTicks: number,
): { facts: MidiPartFacts; endTicks: number }[] {
  return partEventGroups(format, tracks).flatMap((part) => {
    const notes = pairedNotes(part, shortestTicks, tailTicks);
    if (notes.length === 0) return [];
    const endTicks = notes.reduce((latest, { start, length }) => Math.max(latest, start + length), 0);
    return { facts: { ...midiPartTrack(part), notes: packedNotes(notes) }, endTicks };
  });
}

/** One volume for all is no mix. */
function mixesParts(tracks: readonly MidiTrack[]): boolean {
  const volumes = new Set(tracks.flatMap((track) => [...track.volumes]));
  const expressions = new Set(tracks.flatMap((track) => [...track.expressions]));
  return volumes.size > 1 || expressions.size > 1 || tracks.some(({ usesPan }) => usesPan);
}

/**
 * On one tick, the later track has the last word. Some programs begin a song a tick late, also its tempo and time
 * signature: these hold from the start.
 */
function inTickOrder<Change extends { ticks: number }>(changes: readonly Change[], ppq: number): Change[] {
  return changes
    .map((change) => (change.ticks <= LATEST_START * ppq ? { ...change, ticks: 0 } : change))
    .sort((one, other) => one.ticks - other.ticks);
}

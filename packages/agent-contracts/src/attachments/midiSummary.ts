/*
 * Reduces a reader's description of a MIDI file to a bounded summary, and defines the Zod schemas
 * that such a summary has to meet. The timing lists are settled first, with a start value put in
 * where the file sets none and repeats taken out, and only then are parts and timing cut to their
 * caps. Full counts are kept beside the cut lists, so a reader of the summary can tell that
 * something was left off. The functions build plain objects typed by the schemas and don't run the
 * schemas themselves.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

import { cleanDisplayText } from "./displayText.ts";
import { listOf } from "./listOf.ts";

// What a chat message keeps of an attached MIDI file, so that the chip and the agent can tell what is in it without the
// file at hand.

export const CHAT_ATTACHMENT_MAX_MIDI_PARTS = 256;
export const CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH = 64;
export const CHAT_ATTACHMENT_MAX_STORED_TIMING_CHANGES = 512;
export const CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_NUMERATOR = 255;
export const CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_DENOMINATOR = 2 ** 16;

export const midiFormatSchema = z.literal([0, 1, 2]);

/**
 * The lower bound is 0, so a part without a name or instrument is stored with an empty text and
 * not refused.
 */
const midiNameSchema = z.string().check(...textLength(0, CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH));

export const midiPartSummarySchema = z.object({
  index: z.int().min(1),
  name: midiNameSchema,
  instrument: midiNameSchema,
  percussion: z.boolean(),
  channel: z.int().min(1).max(16).nullable(),
  noteCount: z.int().min(0),
});

/**
 * The bar and beat count from 1 while quarterNotes counts from 0, so the start of the file is bar
 * 1, beat 1, quarter note 0. Only the bar has to be whole: a change may fall between two beats.
 */
export const timelinePositionSchema = z.object({
  bar: z.int().min(1),
  beat: z.number().min(1),
  quarterNotes: z.number().min(0),
});

/** Stands on a change that isn't in the file but tells the default at its start. */
const impliedSchema = z.literal(true).optional();

export const tempoChangeSchema = z.object({
  bpm: z.number().positive(),
  at: timelinePositionSchema,
  implied: impliedSchema,
});

/**
 * The logarithm test lets through 1, 2, 4, 8 and so on up to 65536. A denominator of 6 gives about
 * 2.58, which is no integer, and is refused.
 */
export const midiTimeSignatureSchema = z.object({
  numerator: z.int().min(1).max(CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_NUMERATOR),
  denominator: z
    .int()
    .min(1)
    .max(CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_DENOMINATOR)
    .refine((value) => Number.isInteger(Math.log2(value)), "Denominator must be a power of two"),
});

export const timeSignatureChangeSchema = midiTimeSignatureSchema.extend({
  at: timelinePositionSchema,
  implied: impliedSchema,
});

/**
 * Each count must be at least as long as the list it belongs to, since the list may have been cut
 * and the count not. partCount is optional and its absence means that the stored parts are
 * complete; the two timing counts are required. Both timing lists need at least one entry, the one
 * that holds at the start.
 */
export const midiAttachmentSummarySchema = z
  .object({
    format: midiFormatSchema,
    parts: listOf(midiPartSummarySchema, 0, CHAT_ATTACHMENT_MAX_MIDI_PARTS),
    partCount: z.int().min(1).optional(),
    tempos: listOf(tempoChangeSchema, 1, CHAT_ATTACHMENT_MAX_STORED_TIMING_CHANGES),
    tempoChangeCount: z.int().min(1),
    timeSignatures: listOf(timeSignatureChangeSchema, 1, CHAT_ATTACHMENT_MAX_STORED_TIMING_CHANGES),
    timeSignatureChangeCount: z.int().min(1),
    noteCount: z.int().min(0),
    lengthQuarterNotes: z.number().min(0),
    lengthBars: z.int().min(0),
    studioBarsDifferFromFile: z.literal(true).optional(),
    durationSeconds: z.number().min(0),
  })
  .refine(({ partCount, parts }) => partCount === undefined || partCount >= parts.length, {
    path: ["partCount"],
    error: "partCount cannot be less than the stored parts",
  })
  .refine(({ tempoChangeCount, tempos }) => tempoChangeCount >= tempos.length, {
    path: ["tempoChangeCount"],
    error: "tempoChangeCount cannot be less than the stored tempos",
  })
  .refine(({ timeSignatureChangeCount, timeSignatures }) => timeSignatureChangeCount >= timeSignatures.length, {
    path: ["timeSignatureChangeCount"],
    error: "timeSignatureChangeCount cannot be less than the stored time signatures",
  });

export type MidiPartSummary = z.infer<typeof midiPartSummarySchema>;
export type TimelinePosition = z.infer<typeof timelinePositionSchema>;
type MidiTimeSignature = z.infer<typeof midiTimeSignatureSchema>;
type TempoChange = z.infer<typeof tempoChangeSchema>;
type TimeSignatureChange = z.infer<typeof timeSignatureChangeSchema>;
export type MidiAttachmentSummary = z.infer<typeof midiAttachmentSummarySchema>;

/** A MIDI file as its reader describes it. */
export interface MidiFileDescription {
  format: 0 | 1 | 2;
  /**
   * The index is left out because midiAttachmentPartsOf derives it from the order of this list, so
   * the order must be kept up to that point.
   */
  parts: readonly Omit<MidiPartSummary, "index">[];
  tempos: readonly { bpm: number; at: TimelinePosition }[];
  timeSignatures: readonly (MidiTimeSignature & { at: TimelinePosition })[];
  defaultTempoBpm: number;
  defaultTimeSignature: MidiTimeSignature;
  noteCount: number;
  lengthQuarterNotes: number;
  lengthBars: number;
  studioBarsDifferFromFile?: true;
  durationSeconds: number;
}

/**
 * Counts are read from the uncut lists, so 300 parts give 256 stored ones and a partCount of 300,
 * while exactly 256 parts give no partCount at all. Spreading the false result of such a condition
 * adds no key. The timing counts are taken after midiTimingOf, so they include an implied start
 * and leave out repeats: a file that sets no tempo has a tempoChangeCount of 1.
 */
export function midiAttachmentSummaryOf(file: MidiFileDescription): MidiAttachmentSummary {
  const { tempos, timeSignatures } = midiTimingOf(file);
  return {
    format: file.format,
    parts: midiAttachmentPartsOf(file.parts.slice(0, CHAT_ATTACHMENT_MAX_MIDI_PARTS)),
    ...(file.parts.length > CHAT_ATTACHMENT_MAX_MIDI_PARTS && { partCount: file.parts.length }),
    tempos: tempos
      .slice(0, CHAT_ATTACHMENT_MAX_STORED_TIMING_CHANGES)
      .map((tempo) => ({ ...tempo, bpm: roundToHundredths(tempo.bpm) })),
    tempoChangeCount: tempos.length,
    timeSignatures: timeSignatures.slice(0, CHAT_ATTACHMENT_MAX_STORED_TIMING_CHANGES),
    timeSignatureChangeCount: timeSignatures.length,
    noteCount: file.noteCount,
    lengthQuarterNotes: file.lengthQuarterNotes,
    lengthBars: file.lengthBars,
    ...(file.studioBarsDifferFromFile && { studioBarsDifferFromFile: true }),
    durationSeconds: file.durationSeconds,
  };
}

export function midiAttachmentPartsOf(parts: MidiFileDescription["parts"]): MidiPartSummary[] {
  // Numbers follow the position in the list passed in. A list cut from the front keeps its
  // numbering, but one filtered beforehand would be numbered anew and no longer match the file.
  return parts.map(({ name, instrument, percussion, channel, noteCount }, position) => ({
    index: position + 1,
    name: cleanDisplayText(name, CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH),
    instrument: cleanDisplayText(instrument, CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH),
    percussion,
    channel,
    noteCount,
  }));
}

/**
 * Frozen because the same object is placed in the implied entries that midiTimingOf returns; a
 * write through one of them would otherwise move the others.
 */
export const MIDI_TIMELINE_START: Readonly<TimelinePosition> = Object.freeze({ bar: 1, beat: 1, quarterNotes: 0 });

/**
 * Every change in force somewhere in the file, beginning with what holds at its start. Those that change nothing are left
 * out: many files set the same tempo again and again.
 */
export function midiTimingOf(
  file: Pick<MidiFileDescription, "tempos" | "timeSignatures" | "defaultTempoBpm" | "defaultTimeSignature">,
): { tempos: TempoChange[]; timeSignatures: TimeSignatureChange[] } {
  const { numerator, denominator } = file.defaultTimeSignature;
  // The implied start has to go in before repeats are taken out, so that a first change can be
  // compared with the default. With a default of 120 and a single change to 120 at quarter note 4,
  // only the implied entry is left.
  const tempos = withImpliedStart(file.tempos, { bpm: file.defaultTempoBpm, at: MIDI_TIMELINE_START });
  const meters = withImpliedStart(file.timeSignatures, { numerator, denominator, at: MIDI_TIMELINE_START });
  // Tempos are compared as rounded, so 120.001 followed by 120.004 counts as a repeat. The kept
  // entries still hold the unrounded bpm; midiAttachmentSummaryOf rounds it when storing.
  return {
    tempos: withoutRepeats(tempos, ({ bpm }) => roundToHundredths(bpm)),
    timeSignatures: withoutRepeats(meters, (meter) => `${meter.numerator}/${meter.denominator}`),
  };
}

/**
 * Comparing with the direct predecessor is enough, even if that one was dropped itself, since it
 * then had the same value as the entry kept before it. Values are compared with ===, which is why
 * a time signature is read as a text such as 4/4 and not as an object.
 */
const withoutRepeats = <Change>(changes: readonly Change[], readValue: (change: Change) => unknown): Change[] =>
  changes.filter((change, index) => index === 0 || readValue(change) !== readValue(changes[index - 1]!));

/**
 * Looks only at the first change, so the list must be in the order of time. An empty list has no
 * first change and gets the implied entry too, so the result holds at least one entry. The input
 * array is copied and never changed.
 */
export function withImpliedStart<Change extends { at: TimelinePosition }>(
  changes: readonly Change[],
  implied: Change,
): (Change & { implied?: true })[] {
  return changes[0]?.at.quarterNotes === 0 ? [...changes] : [{ ...implied, implied: true }, ...changes];
}

export function roundToHundredths(value: number): number {
  return Number(value.toFixed(2));
}

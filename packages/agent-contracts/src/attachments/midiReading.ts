import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

import { listOf } from "./listOf.ts";
import {
  CHAT_ATTACHMENT_MAX_MIDI_PARTS,
  type MidiFileDescription,
  midiAttachmentPartsOf,
  midiFormatSchema,
  midiPartSummarySchema,
  midiTimeSignatureSchema,
  midiTimingOf,
  roundToHundredths,
  type TimelinePosition,
} from "./midiSummary.ts";
import { barRangeSchema, barSchema } from "./requests.ts";

export const READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS = 24_000;
export const READ_ATTACHMENT_MAX_TIMING_CHANGES = 2048;

export const readingPositionShape = {
  bar: barSchema,
  beat: z.number().min(1),
  implied: z.literal(true).optional(),
};
export const readingTempoSchema = z.object({ bpm: z.number().positive(), ...readingPositionShape });
export const readingTimeSignatureSchema = midiTimeSignatureSchema.extend(readingPositionShape);

/** Where a reading stopped that didn't fit, and where the next one goes on. */
export const readingTruncationSchema = z.object({
  throughBar: barSchema,
  nextBar: barSchema,
  lastBar: barSchema,
  /** Not even the first bar fitted: only its earliest lines are there. */
  partialBar: z.literal(true).optional(),
});

/** What the agent gets when it reads a MIDI attachment. */
export const midiAttachmentReadingSchema = z.object({
  format: midiFormatSchema,
  lengthBars: z.int().min(0),
  lengthQuarterNotes: z.number().min(0),
  durationSeconds: z.number().min(0),
  parts: listOf(midiPartSummarySchema, 0, CHAT_ATTACHMENT_MAX_MIDI_PARTS),
  partCount: z.int().min(1).optional(),
  tempos: listOf(readingTempoSchema, 0, READ_ATTACHMENT_MAX_TIMING_CHANGES),
  timeSignatures: listOf(readingTimeSignatureSchema, 0, READ_ATTACHMENT_MAX_TIMING_CHANGES),
  timingOmitted: z.object({ tempos: z.int().min(0), timeSignatures: z.int().min(0) }).optional(),
  selection: z.object({ part: z.int().min(1).nullable(), bars: barRangeSchema }),
  ravoscript: z.string().check(...textLength(0, READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS)),
  truncated: readingTruncationSchema.optional(),
});

export type BarRange = z.infer<typeof barRangeSchema>;
export type ReadingTruncation = z.infer<typeof readingTruncationSchema>;
export type MidiAttachmentReading = z.infer<typeof midiAttachmentReadingSchema>;

/** A window of a MIDI file, read as RavoScript. */
export interface MidiWindowReading {
  summary: Omit<MidiFileDescription, "noteCount" | "studioBarsDifferFromFile">;
  selection: { part: number | null; bars: BarRange };
  ravoscript: string;
  truncated?: ReadingTruncation;
}

export function midiAttachmentReadingOf({
  summary,
  selection,
  ravoscript,
  truncated,
}: MidiWindowReading): MidiAttachmentReading {
  const { parts, format, lengthBars, lengthQuarterNotes, durationSeconds } = summary;
  const timing = midiTimingOf(summary);
  const tempos = inBars(timing.tempos, selection.bars);
  const timeSignatures = inBars(timing.timeSignatures, selection.bars);
  const omitted = {
    tempos: Math.max(0, tempos.length - READ_ATTACHMENT_MAX_TIMING_CHANGES),
    timeSignatures: Math.max(0, timeSignatures.length - READ_ATTACHMENT_MAX_TIMING_CHANGES),
  };
  return {
    format,
    lengthBars,
    lengthQuarterNotes,
    durationSeconds,
    parts: midiAttachmentPartsOf(parts.slice(0, CHAT_ATTACHMENT_MAX_MIDI_PARTS)),
    ...(parts.length > CHAT_ATTACHMENT_MAX_MIDI_PARTS && { partCount: parts.length }),
    tempos: tempos
      .slice(0, READ_ATTACHMENT_MAX_TIMING_CHANGES)
      .map(({ bpm, ...change }) => ({ bpm: roundToHundredths(bpm), ...readingPosition(change) })),
    timeSignatures: timeSignatures
      .slice(0, READ_ATTACHMENT_MAX_TIMING_CHANGES)
      .map(({ numerator, denominator, ...change }) => ({ numerator, denominator, ...readingPosition(change) })),
    ...(omitted.tempos + omitted.timeSignatures > 0 && { timingOmitted: omitted }),
    selection,
    ravoscript,
    ...(truncated && { truncated }),
  };
}

/** The changes that lie in the window, and before them the one already in force when it begins. */
export function inBars<Change extends { at: Pick<TimelinePosition, "bar" | "beat"> }>(
  changes: readonly Change[],
  { start, end }: BarRange,
): Change[] {
  const inForce = changes.findLastIndex(({ at }) => at.bar < start || (at.bar === start && at.beat === 1));
  return changes.filter(({ at }, index) => index === inForce || (at.bar >= start && at.bar <= end));
}

function readingPosition({ at: { bar, beat }, implied }: { at: TimelinePosition; implied?: true }) {
  return { bar, beat, ...(implied && { implied }) };
}

/*
 * Defines what the two attachment tools accept as input, and the smaller requests that carry the
 * reading or the choice of parts without the attachment id. Part numbers, part lists and bar
 * ranges are built once and shared, so input and request keep the same limits. Objects are strict:
 * an unknown key is refused, not dropped.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { wholeNumber } from "../bounds.ts";
import { uuidText } from "./chatAttachment.ts";
import { listOf } from "./listOf.ts";
import { CHAT_ATTACHMENT_MAX_MIDI_PARTS } from "./midiSummary.ts";

// What the agent may ask of an attachment, and what of that goes on to whoever reads the MIDI file.

export const IMPORT_ATTACHMENT_MAX_START_BEAT = 100_000;

/** Bars are counted from 1. */
export const barSchema = wholeNumber.min(1);
/**
 * Checks the bounds of each end but not their order; barsSchema adds that.
 */
export const barRangeSchema = z.strictObject({ start: barSchema, end: barSchema });

/**
 * Equal ends are allowed and name a single bar.
 */
export const barsSchema = barRangeSchema.refine(({ start, end }) => end >= start, "bars.end must be ≥ bars.start");

const partNumberSchema = wholeNumber.min(1).max(CHAT_ATTACHMENT_MAX_MIDI_PARTS);
/**
 * Sets the length and the range of each number, yet doesn't refuse a part named twice.
 */
export const attachmentPartIndexesSchema = listOf(partNumberSchema, 1, CHAT_ATTACHMENT_MAX_MIDI_PARTS);

const readingShape = {
  part: partNumberSchema.optional(),
  bars: barsSchema.optional(),
};

export const readAttachmentInputSchema = z.strictObject({ attachmentId: uuidText, ...readingShape });
export const readAttachmentRequestSchema = z.strictObject(readingShape);

export const importAttachmentInputSchema = z.strictObject({
  attachmentId: uuidText,
  trackName: z
    .string()
    .trim()
    .check(...textLength(1, 128))
    .optional(),
  startBeat: z.number().min(0).max(IMPORT_ATTACHMENT_MAX_START_BEAT).optional(),
  parts: attachmentPartIndexesSchema.optional(),
  layout: z.enum(["split", "merge"]).optional(),
  applyTiming: z.boolean().optional(),
});
/**
 * merge is required here although layout is optional in the tool input, so whoever builds the
 * request has to settle the choice first.
 */
export const importAttachmentRequestSchema = z.strictObject({
  parts: attachmentPartIndexesSchema.optional(),
  merge: z.boolean(),
});

export type ReadAttachmentInput = z.infer<typeof readAttachmentInputSchema>;
export type ReadAttachmentRequest = z.infer<typeof readAttachmentRequestSchema>;
export type ImportAttachmentInput = z.infer<typeof importAttachmentInputSchema>;
export type ImportAttachmentRequest = z.infer<typeof importAttachmentRequestSchema>;

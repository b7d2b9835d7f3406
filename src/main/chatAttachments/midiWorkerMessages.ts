/*
 * Describes the messages to and from the MIDI worker as zod schemas, with the TypeScript types
 * inferred from them so that the two can't drift apart. The task field selects the shape of a
 * request, which holds either a file's bytes or the facts of an earlier answer. Answers have no
 * such field: they are told apart by their summary, outcome or error key.
 */
import {
  importAttachmentRequestSchema,
  midiAttachmentImportSchema,
  midiAttachmentReadingSchema,
  midiAttachmentSummarySchema,
  readAttachmentRequestSchema,
} from "@corvane/agent-contracts";
import { midiFileFactsSchema } from "@corvane/midi-shared";
import { z } from "zod";

// What the MIDI worker is asked and what it answers. Reading a file gives its facts back as well, so that the next
// task on the same file can do without its bytes.

export const bytesSchema: z.ZodType<Uint8Array> = z.instanceof(Uint8Array);

export const midiWorkerTaskSchema = z.discriminatedUnion("task", [
  z.object({ task: z.literal("summarize"), bytes: bytesSchema }),
  z.object({ task: z.literal("read"), bytes: bytesSchema, request: readAttachmentRequestSchema }),
  z.object({ task: z.literal("render"), facts: midiFileFactsSchema, request: readAttachmentRequestSchema }),
  z.object({ task: z.literal("import"), bytes: bytesSchema, request: importAttachmentRequestSchema }),
  z.object({ task: z.literal("render-import"), facts: midiFileFactsSchema, request: importAttachmentRequestSchema }),
]);

/**
 * A choice that the file can't meet is an outcome, not an error, which lets the facts travel
 * beside it.
 */
const invalidSelectionSchema = z.object({ invalidSelection: z.string() });

export const readOutcomeSchema = z.union([z.object({ reading: midiAttachmentReadingSchema }), invalidSelectionSchema]);
export const parseOutcomeSchema = z.union([z.object({ parsed: midiAttachmentImportSchema }), invalidSelectionSchema]);

export const summaryMessageSchema = z.object({ summary: midiAttachmentSummarySchema });
/**
 * The facts are optional because a render task, which was given them, answers with the outcome
 * alone.
 */
export const readMessageSchema = z.object({ outcome: readOutcomeSchema, facts: midiFileFactsSchema.optional() });
export const parseMessageSchema = z.object({ outcome: parseOutcomeSchema, facts: midiFileFactsSchema.optional() });
export const errorMessageSchema = z.object({ error: z.string() });

export type MidiWorkerTask = z.infer<typeof midiWorkerTaskSchema>;
export type InvalidSelection = z.infer<typeof invalidSelectionSchema>;
export type MidiWorkerMessage =
  | z.infer<typeof summaryMessageSchema>
  | z.infer<typeof readMessageSchema>
  | z.infer<typeof parseMessageSchema>
  | z.infer<typeof errorMessageSchema>;

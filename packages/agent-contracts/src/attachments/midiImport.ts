import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

import { listOf } from "./listOf.ts";
import { CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH, CHAT_ATTACHMENT_MAX_MIDI_PARTS } from "./midiSummary.ts";

/** The file's timing at its start, as far as a project can take it over. */
export const importTimingShape = {
  partCount: z.int().min(0),
  tempo: z.number().positive(),
  timeSignature: z.string().regex(/^\d{1,3}\/\d{1,5}$/),
};

/** What of the file a project has no place for. */
const importLossesShape = {
  skippedNoteCount: z.int().positive().optional(),
  changesTempo: z.boolean().optional(),
  changesMeter: z.boolean().optional(),
  usesPedalOrWheel: z.boolean().optional(),
  mixesParts: z.boolean().optional(),
  changesProgram: z.boolean().optional(),
  hasLyrics: z.boolean().optional(),
  firstBeat: z.number().positive().optional(),
};

export const importPartShape = {
  index: z.int().min(1).max(CHAT_ATTACHMENT_MAX_MIDI_PARTS),
  name: z.string().check(...textLength(0, CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH)),
  noteCount: z.int().min(0),
};

/** The chosen parts of a MIDI attachment, ready to become clips: one text for all of them, or one each. */
export const midiAttachmentImportSchema = z.discriminatedUnion("layout", [
  z.strictObject({
    layout: z.literal("merge"),
    ...importTimingShape,
    ...importLossesShape,
    parts: listOf(z.strictObject(importPartShape), 0, CHAT_ATTACHMENT_MAX_MIDI_PARTS),
    ravoscript: z.string(),
  }),
  z.strictObject({
    layout: z.literal("split"),
    ...importTimingShape,
    ...importLossesShape,
    parts: listOf(z.strictObject({ ...importPartShape, ravoscript: z.string() }), 0, CHAT_ATTACHMENT_MAX_MIDI_PARTS),
  }),
]);

export type MidiAttachmentImport = z.infer<typeof midiAttachmentImportSchema>;

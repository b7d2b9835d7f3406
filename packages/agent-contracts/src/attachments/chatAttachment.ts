import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

import {
  AUDIO_FILE_EXTENSIONS,
  AUDIO_FILE_FORMATS,
  AUDIO_FILE_MAX_BYTES,
  MIDI_FILE_EXTENSIONS,
  MIDI_FILE_MAX_BYTES,
} from "./mediaFiles.ts";
import { midiAttachmentSummarySchema } from "./midiSummary.ts";

export const CHAT_ATTACHMENT_MAX_PER_MESSAGE = 5;
export const CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH = 255;

export const CHAT_ATTACHMENT_KIND_NAMES = Object.freeze(["midi", "audio"] as const);

export type ChatAttachmentKind = (typeof CHAT_ATTACHMENT_KIND_NAMES)[number];

export const CHAT_ATTACHMENT_KINDS: Readonly<
  Record<ChatAttachmentKind, { readonly maxBytes: number; readonly extensions: readonly string[] }>
> = Object.freeze({
  midi: Object.freeze({ maxBytes: MIDI_FILE_MAX_BYTES, extensions: MIDI_FILE_EXTENSIONS }),
  audio: Object.freeze({ maxBytes: AUDIO_FILE_MAX_BYTES, extensions: AUDIO_FILE_EXTENSIONS }),
});

export function chatAttachmentKindOfFileName(name: string): ChatAttachmentKind | undefined {
  const baseName = name.slice(Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1);
  const dot = baseName.lastIndexOf(".");
  if (dot < 1) return undefined;
  const extension = baseName.slice(dot + 1).toLowerCase();
  return CHAT_ATTACHMENT_KIND_NAMES.find((kind) => CHAT_ATTACHMENT_KINDS[kind].extensions.includes(extension));
}

/** The ids of attachments, and of the assets, chats and projects they belong to: a UUID of any version. */
export const uuidText = z.guid();

export const audioAttachmentSummarySchema = z.object({
  format: z.enum(AUDIO_FILE_FORMATS),
  durationSeconds: z.number().min(0),
  sampleRate: z.int().positive(),
  channels: z.int().min(1).max(32),
  /** The file ends before the sound that it announces. */
  isCutOff: z.boolean().optional(),
});

export const attachmentBaseShape = {
  version: z.literal(1),
  attachmentId: uuidText,
  assetId: uuidText,
  fileName: z.string().check(...textLength(1, CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH)),
  mediaType: z.string().check(...textLength(1, 128)),
  byteLength: z.int().positive(),
};

/** What a message carries for each attached file. */
export const chatAttachmentDataSchema = z
  .discriminatedUnion("kind", [
    z.object({ ...attachmentBaseShape, kind: z.literal("midi"), summary: midiAttachmentSummarySchema }),
    z.object({ ...attachmentBaseShape, kind: z.literal("audio"), summary: audioAttachmentSummarySchema }),
  ])
  .superRefine(({ kind, byteLength }, context) => {
    const { maxBytes } = CHAT_ATTACHMENT_KINDS[kind];
    if (byteLength <= maxBytes) return;
    context.addIssue({
      code: "too_big",
      origin: "number",
      maximum: maxBytes,
      inclusive: true,
      input: byteLength,
      path: ["byteLength"],
      message: `${kind} attachments are limited to ${maxBytes} bytes`,
    });
  });

export type ChatAttachmentData = z.infer<typeof chatAttachmentDataSchema>;

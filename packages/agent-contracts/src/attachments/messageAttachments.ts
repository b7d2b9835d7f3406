import {
  CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH,
  type ChatAttachmentData,
  chatAttachmentDataSchema,
  uuidText,
} from "./chatAttachment.ts";
import { cleanDisplayText } from "./displayText.ts";
import type { MidiAttachmentSummary } from "./midiSummary.ts";

// Attachments travel as parts of a chat message. Stored messages may be older than this code or damaged, so everything
// here takes them as they come and never throws.

export const CHAT_ATTACHMENT_PART_TYPE = "data-attachment";
export const CHAT_ATTACHMENT_FALLBACK_FILE_NAME = "Attachment";

interface ChatAttachmentPart<Data = ChatAttachmentData> {
  type: typeof CHAT_ATTACHMENT_PART_TYPE;
  id: string;
  data: Data;
}

export function chatAttachmentPart(data: ChatAttachmentData): ChatAttachmentPart {
  return { type: CHAT_ATTACHMENT_PART_TYPE, id: data.attachmentId, data };
}

export function chatAttachmentsOfMessage(message: unknown): ChatAttachmentData[] {
  return partsOfMessage(message).flatMap((part) => chatAttachmentDataOfPart(part) ?? []);
}

export function chatAttachmentDataOfPart(part: unknown): ChatAttachmentData | undefined {
  return isAttachmentPart(part) ? chatAttachmentDataSchema.safeParse(part.data).data : undefined;
}

/** Looks at nothing but the asset id, so that an attachment that can't be read keeps its file. */
export function chatAttachmentAssetIdOf(part: unknown): string | undefined {
  if (!isAttachmentPart(part) || !isObjectValue(part.data)) return undefined;
  return uuidText.safeParse(part.data.assetId).data;
}

/** The attachment parts for a message that takes this one's place. */
export function chatAttachmentPartsWithAssetOf(
  message: unknown,
): (Omit<ChatAttachmentPart<unknown>, "id"> & { id?: string })[] {
  return partsOfMessage(message)
    .filter(isAttachmentPart)
    .filter((part) => chatAttachmentAssetIdOf(part) !== undefined)
    .map(({ id, data }) => ({ type: CHAT_ATTACHMENT_PART_TYPE, ...(typeof id === "string" && { id }), data }));
}

type ChatAttachmentListEntry =
  { key: string; known: true; data: ChatAttachmentData } | { key: string; known: false; fileName: string };

/** One entry for each attachment to show, also for those whose record can't be read. */
export function chatAttachmentListEntries(message: unknown): ChatAttachmentListEntry[] {
  return partsOfMessage(message).flatMap((part, position): ChatAttachmentListEntry[] => {
    if (!isAttachmentPart(part)) return [];
    const data = chatAttachmentDataOfPart(part);
    if (data) return [{ key: data.attachmentId, known: true, data }];
    const key = typeof part.id === "string" && part.id !== "" ? part.id : `attachment-${position}`;
    return [{ key, known: false, fileName: displayFileName(part.data) }];
  });
}

export function midiAttachmentPartCount({ partCount, parts }: MidiAttachmentSummary): number {
  return partCount ?? parts.length;
}

export function partsOfMessage(message: unknown): readonly unknown[] {
  return isObjectValue(message) && Array.isArray(message.parts) ? message.parts : [];
}

/** Any object, lists included. */
export function isObjectValue(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

function isAttachmentPart(part: unknown): part is Record<string, unknown> {
  return isObjectValue(part) && part.type === CHAT_ATTACHMENT_PART_TYPE;
}

function displayFileName(data: unknown): string {
  if (!isObjectValue(data) || typeof data.fileName !== "string") return CHAT_ATTACHMENT_FALLBACK_FILE_NAME;
  return cleanDisplayText(data.fileName, CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH) || CHAT_ATTACHMENT_FALLBACK_FILE_NAME;
}

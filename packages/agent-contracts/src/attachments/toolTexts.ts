import type { ChatAttachmentKind } from "./chatAttachment.ts";

// What the attachment tools tell the agent when a file can't be had, or can't be fully described.

export const SOURCE_TEMPO_NOT_MEASURED_NOTE =
  "Unknown. A BPM in the file name is unmeasured; say so if you mention it.";

/** Warns of a read whose analysis failed; the metadata in that result still holds. */
export const AUDIO_ANALYSIS_UNAVAILABLE_CODE = "AUDIO_ANALYSIS_UNAVAILABLE";

export function attachmentNotFoundMessage(attachmentId: string): string {
  return `No attachment ${attachmentId} in this chat. Use an id from an [Attachment …] block.`;
}

export function attachmentUnavailableMessage(
  fileName: string,
  reason: string,
  kind: ChatAttachmentKind = "midi",
): string {
  const purpose = kind === "audio" ? "analyze or import it" : "work with the notes";
  return `The file "${fileName}" isn't on this device and couldn't be downloaded (${reason}). Its summary above is still accurate; ask the user to attach it again to ${purpose}.`;
}

/*
 * Turns attachment kinds, error codes and summaries into the texts that the chat shows. The
 * extensions, the size limits and the number of files come from the shared contracts, so the texts
 * follow when those change.
 */
import {
  CHAT_ATTACHMENT_KINDS,
  CHAT_ATTACHMENT_MAX_PER_MESSAGE,
  type ChatAttachmentData,
  type ChatAttachmentKind,
  midiAttachmentPartCount,
} from "@corvane/agent-contracts";
import { countOf } from "../../cards/resultData.ts";

/** For the composer's file picker. */
export const ATTACHMENT_FILE_ACCEPT = Object.values(CHAT_ATTACHMENT_KINDS)
  .flatMap(({ extensions }) => extensions.map((extension) => `.${extension}`))
  .join(",");

export function attachmentErrorText(code: string, kind?: ChatAttachmentKind): string {
  switch (code) {
    case "unsupported_type":
      return "Unsupported file type";
    case "too_large": {
      // The limit depends on the kind, so without one no number can be given.
      if (!kind) return "Too large";
      // 1,048,576 bytes are one megabyte here: a limit of 26,214,400 bytes would read "25 MB".
      const megabytes = Math.round(CHAT_ATTACHMENT_KINDS[kind].maxBytes / 1_048_576);
      return `Too large (max ${megabytes} MB for ${kind === "midi" ? "MIDI" : "audio"})`;
    }
    case "too_many":
      return `Only ${CHAT_ATTACHMENT_MAX_PER_MESSAGE} files per message`;
    case "unreadable":
    case "no_path":
      return "Couldn't read this file";
    case "failed_to_parse":
      return kind === "audio" ? "Couldn't decode this audio file" : "Couldn't parse this MIDI file";
    case "not_bound":
      // Of a file that isn't sent, the copy stays for a day.
      return "Attach it again";
    // `code` is a plain string, so a code that isn't listed above ends here, too.
    default:
      return "Couldn't store this file";
  }
}

export function attachmentDetailText(attachment: ChatAttachmentData): string {
  if (attachment.kind === "midi") return countOf(midiAttachmentPartCount(attachment.summary), "part");
  // Rounded before it is split into minutes and seconds, so 59.6 seconds gives "1:00" and not
  // "0:60". Negative durations give "0:00".
  const seconds = Math.max(0, Math.round(attachment.summary.durationSeconds));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

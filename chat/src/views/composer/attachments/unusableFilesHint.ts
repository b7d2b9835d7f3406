/*
 * Builds one line of advice from the chips that failed. Each kind of failure adds its own
 * sentence, and the reason why the message can't be sent comes last. Whether there is a hint at
 * all is left to sendObstacle(), so that it agrees with the send button's tooltip.
 */
import { CHAT_ATTACHMENT_MAX_PER_MESSAGE } from "@corvane/agent-contracts";
import { fileRemedies } from "@corvane/editors/media";
import type { ComposerAttachment } from "../../../state/composerAttachmentsSlice.ts";
import { sendObstacle } from "../../../state/composerDecisions.ts";

/**
 * Looks only at the ending, in upper or lower case: "Lyrics.PDF" matches, "pdf notes.wav" doesn't.
 */
const TEXT = /\.(txt|pdf|docx?|rtf|odt|md|pages)$/i;

/** What helps where files can't be attached, and why the message waits. */
export function unusableFilesHint(chips: readonly ComposerAttachment[]): string | null {
  const obstacle = sendObstacle(chips);
  if (!obstacle) return null;
  const failed = chips.filter((chip) => chip.status === "error");
  // Only names are kept, since the advice for refused types goes by the file's ending.
  const refused = failed.filter(({ error }) => error === "unsupported_type").map(({ fileName }) => fileName);
  // True if at least one file of that kind was accepted by type but couldn't be parsed.
  const isUnread = (fileKind: string) =>
    failed.some(({ error, kind }) => error === "failed_to_parse" && kind === fileKind);
  // Conditions that don't hold leave `false` in the list, which the filter drops before joining.
  // One failure can add two sentences: "no_path" brings both the advice on the disk and that on
  // room. A file refused as one too many is mentioned only once there is a free place, counting
  // the chips that haven't failed.
  return [
    ...fileRemedies(refused),
    refused.some((name) => TEXT.test(name)) && "Paste lyrics and other words into the message.",
    isUnread("audio") && "Convert a sound that plays elsewhere to WAV. If it plays nowhere, copy or export it again.",
    isUnread("midi") && "Copy or export the MIDI file again.",
    failed.some(({ error }) => error === "unreadable" || error === "no_path") &&
      "Check that the file is still there, its disk is connected, and you may open it, then attach it again.",
    // In a browser's tab, a dropped file has no path until the studio has a copy of it.
    failed.some(({ error }) => error === "storage_failed" || error === "no_path") &&
      "Make room on your disk if it is full, then attach again.",
    failed.some(({ error }) => error === "too_many") &&
      chips.length - failed.length < CHAT_ATTACHMENT_MAX_PER_MESSAGE &&
      "There is room for another file now: attach it again.",
    `${obstacle}.`,
  ]
    .filter(Boolean)
    .join(" ");
}

/*
 * Asks for a listening copy of each ready audio chip as soon as there is a chat and listening is
 * possible. It remembers per chat which ids it has asked for, so a rerun of the effect asks only
 * for the others.
 */
import { useEffect, useRef } from "react";
import { prepareAttachmentListening } from "../../../state/chatAttachmentsClient.ts";
import type { ComposerAttachment } from "../../../state/composerAttachmentsSlice.ts";

/** Has the copies that the model listens to made while the user still writes. What fails is tried again with the next change. */
export function useWarmListeningCopies(
  chatId: string | null,
  chips: readonly ComposerAttachment[],
  canListen: boolean,
): void {
  const warmed = useRef<{ readonly chatId: string; readonly ids: Set<string> } | null>(null);
  useEffect(() => {
    if (!canListen || !chatId) {
      warmed.current = null;
      return;
    }
    if (warmed.current?.chatId !== chatId) warmed.current = { chatId, ids: new Set() };
    const { ids } = warmed.current;
    for (const chip of chips) {
      const { attachmentId, projectId } = chip;
      if (!isReadyAudio(chip) || ids.has(attachmentId)) continue;
      // Marked before the answer is there, so a change of the chips meanwhile doesn't ask twice.
      // An answer that isn't ok takes the mark off again.
      ids.add(attachmentId);
      void prepareAttachmentListening({ projectId, chatId, attachmentId }, { warmOnly: true }).then(({ ok }) => {
        if (!ok) ids.delete(attachmentId);
      });
    }
  }, [chatId, chips, canListen]);
}

export const isReadyAudio = (chip: ComposerAttachment): boolean =>
  chip.status === "ready" && chip.data.kind === "audio";

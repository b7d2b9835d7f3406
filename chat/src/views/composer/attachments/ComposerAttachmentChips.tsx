/*
 * Lists the files attached to the draft, each as a chip with its state, and below them a hint if
 * some stand in the way of sending. The status of an attachment decides its text, icon and tone.
 * Removing one changes the shared attachments store, from which the caller gets the chips it
 * passes in.
 */
import { shellStore } from "@corvane/page/appState";
import { type ComposerAttachment, composerAttachmentsStore } from "../../../state/composerAttachmentsSlice.ts";
import { AttachmentChip, type AttachmentChipIcon } from "../../transcript/attachments/AttachmentChip.tsx";
import { attachmentDetailText, attachmentErrorText } from "../../transcript/attachments/attachmentTexts.ts";
import { useCurrentModelCanListen } from "../../transcript/attachments/useCurrentModelCanListen.ts";
import { unusableFilesHint } from "./unusableFilesHint.ts";
import { isReadyAudio, useWarmListeningCopies } from "./useWarmListeningCopies.ts";

interface ComposerAttachmentChipsProps {
  /**
   * While this is null, the remove buttons do nothing.
   */
  readonly chatId: string | null;
  readonly chips: readonly ComposerAttachment[];
  /** The message goes as soon as all of them are read. */
  readonly isSendDue?: boolean;
}

/** The files that will go with the next message. */
export function ComposerAttachmentChips({ chatId, chips, isSendDue = false }: ComposerAttachmentChipsProps) {
  const modelCanListen = useCurrentModelCanListen();
  // Has to stay above the early return: React needs the same hooks in the same order on every
  // render, also when there are no chips.
  useWarmListeningCopies(chatId, chips, modelCanListen);
  if (chips.length === 0) return null;
  // Worked out from all the chips together, so there is one hint below the list and not one for
  // each file.
  const hint = unusableFilesHint(chips);
  return (
    <div className="composer-chips scroll" data-testid="composer-attachments">
      {chips.map((chip) => (
        <AttachmentChip
          key={chip.attachmentId}
          testId="composer-attachment-chip"
          dataAttributes={{ "data-status": chip.status }}
          fileName={chip.fileName}
          detail={composerChipDetail(chip, isSendDue)}
          icon={composerChipIcon(chip)}
          tone={chip.status === "error" ? "error" : "normal"}
          canListen={modelCanListen && isReadyAudio(chip)}
          onRemove={() => {
            // Both the focus request and the removal need the id of a chat.
            if (!chatId) return;
            // Otherwise Enter, which is to send the message, would remove the next file.
            shellStore.getState().requestComposerFocus(chatId);
            // Removed by id, as two files can have the same name.
            composerAttachmentsStore.getState().removeAttachment(chatId, chip.attachmentId);
          }}
        />
      ))}
      {hint && <p role="status">{hint}</p>}
    </div>
  );
}

/**
 * The status has to be checked first: `data` is read only from a ready chip, and `error` only from
 * one that is neither ready nor preparing.
 */
function composerChipDetail(chip: ComposerAttachment, isSendDue: boolean): string {
  // The same check reads differently once the message is due, so that the user sees it will go
  // without another key press.
  if (chip.status === "preparing") return isSendDue ? "Checking, then sending…" : "Checking…";
  return chip.status === "ready" ? attachmentDetailText(chip.data) : attachmentErrorText(chip.error, chip.kind);
}

/**
 * A ready file shows its kind, such as audio or MIDI. Otherwise the status itself, "preparing" or
 * "error", serves as the icon's name.
 */
const composerChipIcon = (chip: ComposerAttachment): AttachmentChipIcon =>
  chip.status === "ready" ? chip.data.kind : chip.status;

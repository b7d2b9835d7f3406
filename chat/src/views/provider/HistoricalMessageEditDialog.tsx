/*
 * Offers three ways out of submitting from an earlier message: cancel, keep the project's changes,
 * or revert those of the agent. Clicks and keys lead to the same two callbacks, and a choice
 * carries the state of the remember box with it. The dialog changes neither messages nor project.
 */
import "./dialogs.css";
import { Button, Modal, ModalBackdrop, ModalFooter, ModalHeader, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import type { HistoricalEditChoice } from "./historicalMessageEdit.ts";
import { RememberBox } from "./RememberBox.tsx";

interface HistoricalMessageEditDialogProps {
  onCancel(): void;
  onChoose(choice: HistoricalEditChoice, remember: boolean): void;
}

/** Asks what is to become of what the agent has done since the message. */
export function HistoricalMessageEditDialog({ onCancel, onChoose }: HistoricalMessageEditDialogProps) {
  const [titleId, descriptionId] = [useId(), useId()];
  const [remember, setRemember] = useState(false);
  // Compared with the event's target below, to tell Enter on this button from Enter elsewhere.
  const keepButton = useRef<HTMLButtonElement>(null);
  /** Enter reverts from wherever the focus is, but for the button that says the opposite. */
  function answerByKey(event: KeyboardEvent) {
    if (event.key !== "Escape" && event.key !== "Enter") return;
    // Otherwise Enter would also click the focused button, so that with the focus on Cancel both
    // callbacks would run. Other keys have returned already and keep their usual effect, such as
    // Tab or Space.
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "Escape") onCancel();
    else onChoose(event.shiftKey || event.target === keepButton.current ? "keep" : "revert", remember);
  }
  // `closeOnEscape` is off because the key handler answers Escape itself. Shift+Enter keeps the
  // changes from any focus, and plain Enter does so only on the "Don't revert" button.
  return (
    <Modal
      open
      onClose={onCancel}
      closeOnEscape={false}
      zIndex="overlay"
      aria-labelledby={titleId}
      aria-describedby={descriptionId}
      onKeyDown={answerByKey}
    >
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title="Submit from a previous message?"
            titleId={titleId}
            description={
              <span id={descriptionId}>
                Submitting from a previous message will clear the messages after this one. You can keep the current
                project changes or revert agent changes made after this message.
              </span>
            }
          />
          <ModalFooter>
            <RememberBox label="Don't Ask Again" checked={remember} onChange={setRemember} />
            <Button variant="ghost" autoFocus onClick={onCancel}>
              Cancel
            </Button>
            <Button ref={keepButton} onClick={() => onChoose("keep", remember)}>
              Don't revert
            </Button>
            <Button variant="primary" onClick={() => onChoose("revert", remember)}>
              Revert
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

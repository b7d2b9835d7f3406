/*
 * Asks a question in a modal, with a box to tick for not being asked again. Nothing is stored
 * here: the caller decides through `open` whether to ask, and learns of the tick only through
 * onConfirm. The Cancel button, the backdrop and the modal's other ways to close all end in
 * onCancel, which carries no tick.
 */
import "./instruments.css";
import {
  Button,
  Checkbox,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "@corvane/page/ui";
import { useId, useState } from "react";

interface SkippableConfirmProps {
  readonly open: boolean;
  readonly titleId: string;
  readonly title: string;
  readonly description: string;
  readonly confirmLabel: string;
  readonly isDestructive?: boolean;
  /**
   * Gets the box as it stands at the click. Remembering it, and closing the question by setting
   * `open` to false, is up to the caller.
   */
  readonly onConfirm: (isNeverAskedAgain: boolean) => void;
  readonly onCancel: () => void;
}

/** A question that the user can switch off for good. */
export function SkippableConfirm({ open, ...question }: SkippableConfirmProps) {
  // The inner component is mounted only while the question is open, so its state begins anew each
  // time. A tick made before cancelling is gone at the next question.
  return open ? <OpenConfirm {...question} /> : null;
}

/**
 * Cancel has the focus at first, so an Enter pressed too early doesn't confirm, which matters most
 * for a destructive question.
 */
function OpenConfirm(props: Omit<SkippableConfirmProps, "open">) {
  const { titleId, title, description, confirmLabel, isDestructive, onConfirm, onCancel } = props;
  const [isNeverAskedAgain, setNeverAskedAgain] = useState(false);
  // Ties the label to its box with an id that no other question on the page shares.
  const boxId = useId();
  return (
    <Modal open onClose={onCancel} zIndex="confirm" aria-labelledby={titleId}>
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader title={title} titleId={titleId} description={description} onClose={onCancel} />
          <ModalBody>
            <label htmlFor={boxId} className="skip-question">
              <Checkbox id={boxId} checked={isNeverAskedAgain} onChange={setNeverAskedAgain} />
              Don't show again
            </label>
          </ModalBody>
          <ModalFooter>
            <Button autoFocus onClick={onCancel}>
              Cancel
            </Button>
            <Button variant={isDestructive ? "destructive" : "primary"} onClick={() => onConfirm(isNeverAskedAgain)}>
              {confirmLabel}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

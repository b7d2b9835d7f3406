/*
 * Asks whether to leave a project while generations run in it, and reports the answer through
 * `onStay` or `onSwitch`. Once `isSwitching` is set, both buttons, Escape and the backdrop stop
 * responding, so the switch can't be answered twice. The text is built from a count held in state,
 * which can differ from the prop during the switch.
 */
import { Button, Modal, ModalBackdrop, ModalFooter, ModalHeader, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { useId, useState } from "react";

interface GenerationCancelDialogProps {
  readonly generationCount: number;
  readonly targetProjectName: string | null | undefined;
  readonly isSwitching: boolean;
  onStay(): void;
  onSwitch(): void;
}

export function GenerationCancelDialog(props: GenerationCancelDialogProps) {
  const { generationCount, targetProjectName, isSwitching, onStay, onSwitch } = props;
  const [titleId, descriptionId] = [useId(), useId()];
  // While the project is being left, its turns end one by one.
  const [shownCount, setShownCount] = useState(generationCount);
  // Setting state while rendering makes React render again at once, and the comparison keeps that
  // from looping. If the switch starts at 3, the text still says 3 while the prop falls to 0.
  if (!isSwitching && shownCount !== generationCount) setShownCount(generationCount);
  return (
    <Modal
      open
      onClose={onStay}
      closeOnEscape={!isSwitching}
      zIndex="overlay"
      aria-labelledby={titleId}
      aria-describedby={descriptionId}
    >
      <ModalBackdrop onClose={isSwitching ? undefined : onStay} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title="Agent generation in progress"
            titleId={titleId}
            description={<span id={descriptionId}>{describeSwitch(shownCount, targetProjectName)}</span>}
          />
          <ModalFooter>
            <Button variant="text" disabled={isSwitching} onClick={onSwitch}>
              Switch anyway
            </Button>
            <Button variant="pill" autoFocus disabled={isSwitching} onClick={onStay}>
              Stay
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

function describeSwitch(generationCount: number, targetProjectName: string | null | undefined): string {
  // With `||` rather than `??`, a name of nothing but spaces also becomes "another project".
  const target = targetProjectName?.trim() || "another project";
  // The dialog may stand there longer than the agent works.
  if (generationCount === 0) return `The agent has finished meanwhile. Switching to ${target} cancels nothing.`;
  const count = generationCount === 1 ? "1 generation" : `${generationCount} generations`;
  const them = generationCount === 1 ? "it" : "them";
  return `${count} still running in this project. Switching to ${target} will cancel ${them}.`;
}

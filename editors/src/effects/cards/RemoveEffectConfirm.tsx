/*
 * Asks before an effect is removed, and leaves both the removal and its own closing to the caller.
 * It is open for as long as it is rendered, so the caller must stop rendering it after either
 * callback.
 */
import { Button, Modal, ModalBackdrop, ModalFooter, ModalHeader, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { useId } from "react";

interface RemoveEffectConfirmProps {
  readonly effectTitle: string;
  /** Goes with the effect, and doesn't come back when that is added again. */
  readonly isAutomated: boolean;
  readonly onConfirm: () => void;
  /**
   * Called for every way out but the destructive button: the modal's own close, the backdrop, the
   * header and "Keep effect". That last button takes the focus, so pressing Enter at once removes
   * nothing.
   */
  readonly onCancel: () => void;
}

export function RemoveEffectConfirm({ effectTitle, isAutomated, onConfirm, onCancel }: RemoveEffectConfirmProps) {
  // Ties the dialog's accessible name to its heading, with an id that no other dialog on the page
  // shares.
  const titleId = useId();
  return (
    <Modal open onClose={onCancel} zIndex="confirm" aria-labelledby={titleId}>
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title="Remove effect?"
            titleId={titleId}
            description={
              <>
                This permanently removes <b className="strong">{effectTitle}</b> from this track's rack. You can add it
                again later, but current settings{isAutomated && " and automation"} will be lost.
              </>
            }
            onClose={onCancel}
          />
          <ModalFooter>
            <Button autoFocus onClick={onCancel}>
              Keep effect
            </Button>
            <Button variant="destructive" onClick={onConfirm}>
              Remove effect
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

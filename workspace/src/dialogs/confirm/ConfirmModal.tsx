/*
 * Puts a question from the shared confirm host on screen and answers it with a boolean. True comes
 * from the destructive button alone; closing the dialog and the other button both answer false.
 */
import {
  Button,
  type ConfirmRequest,
  confirmPromptHost,
  Modal,
  ModalBackdrop,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "@corvane/page/ui";
import { usePromptHost } from "../prompts/usePromptHost.ts";

const TITLE_ID = "confirm-dialog-title";

/** Asks before something is lost, whichever part of the page wants to know. */
export function ConfirmModal() {
  // False is also what the prompt host is given as its canceled answer, so nothing is lost without
  // a clear yes.
  const { request, requestNumber, respond } = usePromptHost<ConfirmRequest, boolean>(confirmPromptHost, false);
  // The keep button takes the focus when the dialog mounts, and the key below makes a new request
  // mount it anew.
  if (!request) return null;
  const { title, subject, explanation, keepLabel, loseLabel } = request;
  return (
    <Modal
      key={requestNumber}
      open
      onClose={() => respond(false)}
      role="alertdialog"
      zIndex="confirm"
      aria-labelledby={TITLE_ID}
    >
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title={title}
            titleId={TITLE_ID}
            description={
              <>
                {subject && <b className="strong">{subject}</b>}
                {explanation}
              </>
            }
          />
          <ModalFooter>
            <Button autoFocus onClick={() => respond(false)}>
              {keepLabel}
            </Button>
            <Button variant="destructive" onClick={() => respond(true)}>
              {loseLabel}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

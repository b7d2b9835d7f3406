/*
 * Shows the list of shortcuts in a dialog that the shell store opens and closes. The host reads
 * the flag and passes it down; closing goes back to the store, whose change then hides the dialog.
 */
import { shellStore } from "@corvane/page/appState";
import { Keycaps, Modal, ModalBackdrop, ModalBody, ModalHeader, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { KeyboardShortcutsHelp } from "./KeyboardShortcutsHelp.tsx";

/** Shows the dialog while the studio's state says so. */
export function KeyboardShortcutsHost() {
  // A modal that was never opened may have no entry, which counts as closed.
  const isOpen = shellStore(({ modals }) => modals["keyboard-shortcuts"] === true);
  return (
    <KeyboardShortcutsDialog open={isOpen} onClose={() => shellStore.getState().closeModal("keyboard-shortcuts")} />
  );
}

/**
 * Keeps no state of its own: onClose reports the wish, and the dialog goes when open becomes
 * false.
 */
export function KeyboardShortcutsDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  return (
    <Modal open={open} onClose={onClose} aria-labelledby="keyboard-shortcuts-title">
      <ModalBackdrop onClose={onClose} />
      <ModalViewport>
        <ModalPanel size="2xl" padded={false} className="shortcuts">
          <ModalHeader title="Keyboard shortcuts" titleId="keyboard-shortcuts-title" />
          <ModalBody>
            <KeyboardShortcutsHelp />
          </ModalBody>
          <footer>
            <Keycaps keys={["Esc"]} /> Close
          </footer>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

import { holdPageFocus } from "./holdPageFocus.browser.ts";

/**
 * Shows the dialog above the page, which loses its focus by it. What this answers closes the dialog, and gives the focus
 * back to whoever had it.
 */
export function openOverPage(dialog: HTMLDialogElement): () => void {
  const giveFocusBack = holdPageFocus();
  document.body.append(dialog);
  dialog.showModal();
  return () => {
    dialog.close();
    dialog.remove();
    // Back to the dialog that has asked. Keys would otherwise change the project beneath it.
    if (!document.querySelector("dialog[open]")) giveFocusBack();
  };
}

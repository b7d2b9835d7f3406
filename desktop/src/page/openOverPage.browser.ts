import { holdPageFocus } from "./holdPageFocus.browser.ts";

/**
 * Shows the dialog above the page, which loses its focus by it. What this answers closes the dialog, and gives the focus
 * back to whoever had it.
 */
export function openOverPage(dialog: HTMLDialogElement): () => void {
  const giveFocusBack = holdPageFocus();
  document.body.append(dialog);
  dialog.showModal();
  const letPageHaveFocus = keepFocusIn(dialog);
  return () => {
    letPageHaveFocus();
    dialog.close();
    dialog.remove();
    // Back to the dialog that has asked. Keys would otherwise change the project beneath it.
    if (!document.querySelector("dialog[open]")) giveFocusBack();
  };
}

/** A field of the page that is shown only now takes the focus by itself. What is typed would go there, and be unseen. */
function keepFocusIn(dialog: HTMLDialogElement): () => void {
  const content = document.querySelector("iframe")?.contentDocument;
  const takeBack = () => {
    const focused = document.activeElement as HTMLElement | null;
    window.focus();
    (dialog.contains(focused) ? focused : dialog)?.focus();
  };
  content?.addEventListener("focusin", takeBack);
  return () => content?.removeEventListener("focusin", takeBack);
}

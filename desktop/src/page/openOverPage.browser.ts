/**
 * Shows the dialog above the page, which loses its focus by it. What this answers closes the dialog, and gives the focus
 * back to whoever had it.
 */
export function openOverPage(dialog: HTMLDialogElement): () => void {
  const content = document.querySelector("iframe");
  const focused = content?.contentDocument?.activeElement as HTMLElement | null | undefined;
  document.body.append(dialog);
  dialog.showModal();
  return () => {
    dialog.close();
    dialog.remove();
    // Back to the dialog that has asked. Keys would otherwise change the project beneath it.
    if (document.querySelector("dialog[open]")) return;
    content?.contentWindow?.focus();
    focused?.focus({ preventScroll: true });
  };
}

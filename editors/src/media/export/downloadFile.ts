/**
 * Saves a Blob through a short-lived link, and frees its object URL one second after the click.
 */
const ADDRESS_KEPT_MS = 1000;

/** Lets the browser save a file. */
export function downloadFile(file: Blob, fileName: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(file);
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(link.href), ADDRESS_KEPT_MS);
}

import type { DocumentChannel } from "../channel/openChannel.browser.ts";
import type { FrameDoor } from "./frameDoor.browser.ts";
import { listenLast } from "./pageGuards.browser.ts";

/**
 * A page may ask for a file's path in the middle of a drop or a paste, but a browser tells only its debugger, and not
 * at once. So an event that brings files is held until their paths are known, and then happens again with the same
 * files.
 */
export function knowFilePaths(channel: DocumentChannel, frame: FrameDoor): (file: object) => string {
  const paths = new WeakMap<object, string>();
  let heldBefore = 0;

  async function findPaths(files: File[]) {
    const request = ++heldBefore;
    frame.heldFiles.set(request, files);
    const found = (await channel.invoke("desktop:file-paths", request, files.length).catch(() => null)) as
      | string[]
      | null;
    frame.heldFiles.delete(request);
    await Promise.all(
      files.map(async (file, index) => paths.set(file, found?.[index] || (await handOver(file, frame.pageKey)))),
    );
  }

  async function holdDrop(event: DragEvent) {
    const { target, dataTransfer } = event;
    if (!event.isTrusted || !dataTransfer?.files.length) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    const again = new DragEvent("drop", { ...settingsOf(event), dataTransfer: copyOf(dataTransfer) });
    await findPaths([...again.dataTransfer!.files]);
    // A browser may have taken seconds, and what the files were dropped on be gone: then the page hears of it as a whole.
    const isThere = target instanceof Node && target.isConnected;
    (isThere ? target : document).dispatchEvent(again);
  }

  async function holdPaste(event: ClipboardEvent) {
    const { target, clipboardData } = event;
    if (!event.isTrusted || !clipboardData?.files.length) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    const data = copyOf(clipboardData);
    await findPaths([...data.files]);
    const again = new ClipboardEvent("paste", { bubbles: true, cancelable: true, composed: true, clipboardData: data });
    const isFree = target?.dispatchEvent(again);
    const text = data.getData("text/plain");
    // What a browser does by itself, it does only for events of its own. Without any text, it leaves alone what is selected.
    if (isFree && text) document.execCommand("insertText", false, text);
  }

  async function holdChoice(event: Event) {
    const field = event.target;
    if (!event.isTrusted || !(field instanceof HTMLInputElement) || !field.files?.length) return;
    event.stopImmediatePropagation();
    await findPaths([...field.files]);
    field.dispatchEvent(new Event("change", { bubbles: true }));
  }

  addEventListener("drop", holdDrop, { capture: true });
  addEventListener("paste", holdPaste, { capture: true });
  addEventListener("change", holdChoice, { capture: true });

  // A file that nobody wants must not take the studio's place.
  listenLast("dragover", (event) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  });
  return (file) => paths.get(file) ?? "";
}

/** Any other browser keeps paths to itself, and what was never saved has none: the application gets a copy. */
async function handOver(file: File, pageKey: string): Promise<string> {
  try {
    const address = `/.desktop/file?${new URLSearchParams({ name: file.name })}`;
    const answer = await fetch(address, { method: "POST", headers: { "x-desktop-page-key": pageKey }, body: file });
    return answer.ok ? await answer.text() : "";
  } catch {
    return "";
  }
}

function copyOf(transfer: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of transfer.types) if (type !== "Files") copy.setData(type, transfer.getData(type));
  for (const file of transfer.files) copy.items.add(file);
  return copy;
}

const settingsOf = (event: DragEvent): DragEventInit => ({
  bubbles: true,
  cancelable: true,
  composed: true,
  view: window,
  clientX: event.clientX,
  clientY: event.clientY,
  screenX: event.screenX,
  screenY: event.screenY,
  ctrlKey: event.ctrlKey,
  shiftKey: event.shiftKey,
  altKey: event.altKey,
  metaKey: event.metaKey,
});

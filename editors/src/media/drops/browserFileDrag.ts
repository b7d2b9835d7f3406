// Files on their way out of the file browser. While a drag moves, a page may only read the types of what it carries, so
// the files are also kept here.
import type { FileBrowserFileKind } from "@corvane/agent";
import { forgetFocus } from "@corvane/page/keyboard";
import { createEventChannel } from "@corvane/page/store";
import { z } from "zod";

export const BROWSER_FILE_DRAG_MIME = "application/x-corvane-browser-file";

export interface BrowserDragFile {
  readonly rootId: string;
  readonly relPath: string;
  readonly kind: FileBrowserFileKind;
}

export const fileBrowserDragEnd = createEventChannel("fileBrowserDragEnd");

let current: readonly BrowserDragFile[] | null = null;

export const currentBrowserDrag = (): readonly BrowserDragFile[] | null => current;

export function startBrowserFileDrag(transfer: DataTransfer, files: readonly BrowserDragFile[]): void {
  current = files.map(({ rootId, relPath, kind }) => ({ rootId, relPath, kind }));
  transfer.effectAllowed = "copy";
  transfer.setData(BROWSER_FILE_DRAG_MIME, JSON.stringify(current));
}

/** Also for drags that came from elsewhere: whoever shows one stops showing it. */
export function endBrowserFileDrag(): void {
  current = null;
  fileBrowserDragEnd.emit();
}

/** Unlike a press, a drop leaves the focus where it was: the next keys would still go to a text field, or to the file. */
export function takeFileDrop(): void {
  endBrowserFileDrag();
  forgetFocus();
}

const browserDragFileSchema: z.ZodType<BrowserDragFile> = z.strictObject({
  rootId: z.string().min(1),
  relPath: z.string().min(1),
  kind: z.enum(["audio", "midi"]),
});

/** Any page can write under this type: what is no file of the browser is left out. */
export function parseBrowserDragPayload(text: string): readonly BrowserDragFile[] {
  let payload: unknown;
  try {
    payload = JSON.parse(text);
  } catch {
    return [];
  }
  return Array.isArray(payload) ? payload.flatMap((entry) => browserDragFileSchema.safeParse(entry).data ?? []) : [];
}

/** The whole text when it ends with a separator. */
export const lastPathSegment = (path: string): string => path.split(/[/\\]/).at(-1) || path;

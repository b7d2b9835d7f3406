import { classifyFileBrowserFileName, type FileBrowserFileKind } from "@corvane/agent";
import type { ImportFile } from "../import/importFiles.ts";
import {
  BROWSER_FILE_DRAG_MIME,
  currentBrowserDrag,
  lastPathSegment,
  parseBrowserDragPayload,
} from "./browserFileDrag.ts";

/** Whether files are dragged, from the file browser or from the desktop. */
export const isImportDrag = ({ types }: DataTransfer): boolean =>
  isBrowserFileDrag({ types }) || types.includes("Files");

const isBrowserFileDrag = ({ types }: Pick<DataTransfer, "types">): boolean => types.includes(BROWSER_FILE_DRAG_MIME);

export interface DraggedFile {
  readonly kind: FileBrowserFileKind;
  /** Null for files from the desktop: their names are told only when they are dropped. */
  readonly name: string | null;
}

/** What can be known while the drag still moves. */
export function summarizeDraggedFiles(transfer: DataTransfer): readonly DraggedFile[] {
  if (isBrowserFileDrag(transfer)) {
    return (currentBrowserDrag() ?? []).map(({ kind, relPath }) => ({ kind, name: lastPathSegment(relPath) }));
  }
  return Array.from(transfer.items).flatMap(({ kind, type }) => {
    if (kind !== "file") return [];
    if (/midi/i.test(type)) return { kind: "midi", name: null };
    return type.startsWith("audio/") ? { kind: "audio", name: null } : [];
  });
}

interface DroppedImportFiles {
  readonly sources: readonly ImportFile[];
  /** The names of files that are neither audio nor MIDI, or lie nowhere on the disk. */
  readonly skipped: readonly string[];
}

export function readDroppedImportFiles(transfer: DataTransfer, pathOf: (file: File) => string): DroppedImportFiles {
  if (isBrowserFileDrag(transfer)) {
    const files = parseBrowserDragPayload(transfer.getData(BROWSER_FILE_DRAG_MIME));
    const sources = files.map(({ rootId, relPath, kind }): ImportFile => {
      return { source: { kind: "browser", rootId, relPath }, kind, name: lastPathSegment(relPath) };
    });
    return { sources, skipped: [] };
  }
  const sources: ImportFile[] = [];
  const skipped: string[] = [];
  for (const file of transfer.files) {
    const { name } = file;
    const kind = classifyFileBrowserFileName(name);
    const droppedPath = kind && pathOf(file);
    if (droppedPath) sources.push({ source: { kind: "dropped", droppedPath }, kind, name });
    else skipped.push(name);
  }
  return { sources, skipped };
}

/** What phones and messengers make, and other sound that isn't read here. */
const OTHER_SOUND = /\.(m4[abv]|mp4|mov|3gpp?|3g2|aac|caf|amr|opus|oga|weba|webm|wma|mk[av]|avi|wave)$/i;

/** What notation programs save: all of them write MIDI as well. */
const SCORE = /\.(musicxml|mxl|mscz|sib|musx|dorico|capx|gp[3-8x]?)$/i;

/** Songs with their words, and MIDI files in a frame: their notes are read under the usual name. */
const MISNAMED_MIDI = /\.(kar|rmi)$/i;

/** How what isn't read here can be used all the same. */
const REMEDIES: readonly (readonly [RegExp, string])[] = [
  [/\.corbundle$/i, "A .corbundle is a whole project: choose File, Import Project… to open it."],
  [MISNAMED_MIDI, "A .kar or .rmi file holds MIDI: let its name end in “.mid”."],
  [OTHER_SOUND, "Convert recordings and videos to WAV, FLAC or MP3, then use those."],
  [SCORE, "Save scores as MIDI in your notation program, then use those."],
];

export const fileRemedies = (names: readonly string[]): string[] =>
  REMEDIES.filter(([kind]) => names.some((name) => kind.test(name))).map(([, remedy]) => remedy);

export function skippedFilesMessage(names: readonly string[]): string | null {
  // These could be imported: the studio couldn't get hold of them. A browser of the user's own hands over a copy.
  const unread = names.filter(classifyFileBrowserFileName);
  const misnamed = names.filter((name) => MISNAMED_MIDI.test(name));
  const unknown = names.filter((name) => !unread.includes(name) && !misnamed.includes(name));
  const messages = [unreadFilesMessage(unread), misnamedFilesMessage(misnamed), unknownFilesMessage(unknown)];
  return messages.filter(Boolean).join(" ") || null;
}

/** For files that are dropped while no project is open. */
export function homelessFilesMessage(names: readonly string[]): string | null {
  const wanted = names.filter(classifyFileBrowserFileName);
  if (wanted.length === 0) return skippedFilesMessage(names);
  const subject = wanted.length > 1 ? "the files" : `“${wanted[0]}”`;
  return `No project is open. Create or open one, then drop ${subject} onto its tracks.`;
}

function unreadFilesMessage({ length, 0: first }: readonly string[]): string | null {
  if (length === 0) return null;
  const [subject, needs] =
    length > 1
      ? [`${length} files`, "you may open them, that they aren't broken links"]
      : [`“${first}”`, "you may open it, that it isn't a broken link"];
  return `${subject} couldn't be read. Make sure that ${needs}, that the studio's folder can be written to and that its disk has room, then try again.`;
}

function misnamedFilesMessage({ length, 0: first }: readonly string[]): string | null {
  if (first === undefined) return null;
  return length > 1
    ? `${length} files hold MIDI under another name. Let their names end in “.mid” to import their notes.`
    : `“${first}” holds MIDI. Rename it to “${first.replace(MISNAMED_MIDI, ".mid")}” to import its notes.`;
}

function unknownFilesMessage(names: readonly string[]): string | null {
  const { length, 0: first } = names;
  if (first === undefined) return null;
  if (length > 1) {
    return [`${length} files can't be imported here, so they were skipped.`, ...fileRemedies(names)].join(" ");
  }
  if (/\.corbundle$/i.test(first)) return `“${first}” is a whole project. Choose File, Import Project… to open it.`;
  const skipped = `“${first}” can't be imported here, so it was skipped.`;
  if (OTHER_SOUND.test(first)) return `${skipped} Convert it to WAV, FLAC or MP3, then drop that.`;
  if (SCORE.test(first)) return `${skipped} Save it as MIDI in your notation program, then drop that.`;
  // Stems often lie in a folder of their own. Of what was dropped, only the name is known.
  return /\.\w+$/.test(first) ? skipped : `${skipped} If it is a folder, open it and drop its files.`;
}

export function dropOverlayMessage(files: readonly DraggedFile[]): string {
  const [first] = files;
  if (!first) return "Drop to import";
  if (files.length > 1) return `Drop to import ${files.length} files`;
  return `Drop to import ${first.name ?? (first.kind === "midi" ? "MIDI file" : "audio file")}`;
}

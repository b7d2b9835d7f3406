import { isAbsolute } from "node:path";
import { FORBIDDEN_CHARACTERS } from "../midiDrag/fileNames.ts";
import { ExportDestinationError } from "./exportErrors.ts";

/** What file systems take, in bytes. */
const MAX_FILE_NAME_BYTES = 255;
/** Room for the number of a name that is taken already. */
const COUNTER_BYTES = " (9998)".length;
/** A dot further from the end belongs to a title. */
const MAX_EXTENSION_BYTES = 16;

/** On Windows they are devices, whatever follows after a dot. */
const WINDOWS_DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i;

export function assertNoNul(text: string): void {
  if (text.includes("\0")) throw new ExportDestinationError("The selected export destination is invalid.");
}

/** A name that stays within its folder, with "/" between its parts. */
export function assertRelativeExportName(name: string): string {
  assertNoNul(name);
  const path = name.replaceAll("\\", "/");
  if (["", ".", ".."].includes(path)) throw new ExportDestinationError("The export file name is invalid.");
  if (isAbsolute(name) || /^(\/|[a-z]:)/i.test(path)) {
    throw new ExportDestinationError("The export file name must be relative.", "traversal");
  }
  const parts = path.split("/").filter((part) => part !== "");
  if (parts.some((part) => part === "." || part === "..")) {
    throw new ExportDestinationError("The export file name escaped the selected destination.", "traversal");
  }
  return parts.join("/");
}

export function assertBatchFileName(name: string): string {
  const path = assertRelativeExportName(name);
  if (path.includes("/")) {
    throw new ExportDestinationError("Transaction file names must be basenames.", "traversal");
  }
  return path;
}

/**
 * What remains of a title as a file name that every system takes; the fallback when nothing does. With a dot at its
 * start, as "...And Then" has it, the file would be hidden on Linux and macOS.
 */
export function sanitizeExportDisplayName(
  text: string | undefined,
  fallback: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const plain = (text ?? "")
    .replaceAll(FORBIDDEN_CHARACTERS, "")
    .replaceAll(/\s+/g, " ")
    .trim()
    .replaceAll(/^[. ]+|\.+$/g, "");
  if (plain === "") return fallback;
  const name = platform === "win32" ? plain.replace(WINDOWS_DEVICE, "$1_") : plain;
  const { base, extension } = splitFileName(name);
  const isTitle = Buffer.byteLength(extension) > MAX_EXTENSION_BYTES;
  return isTitle ? shortened(name, "") : shortened(base, extension);
}

/** `splitFileName("a.tar.gz")` is a.tar and .gz; a dot at the start begins no extension. */
export function splitFileName(name: string): { base: string; extension: string } {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? { base: name.slice(0, dot), extension: name.slice(dot) } : { base: name, extension: "" };
}

/** Cut between characters, so that a number still fits before the extension. */
function shortened(base: string, extension: string): string {
  let room = MAX_FILE_NAME_BYTES - COUNTER_BYTES - Buffer.byteLength(extension);
  if (Buffer.byteLength(base) <= room) return base + extension;
  let kept = "";
  for (const character of base) {
    room -= Buffer.byteLength(character);
    if (room < 0) break;
    kept += character;
  }
  return kept.trimEnd() + extension;
}

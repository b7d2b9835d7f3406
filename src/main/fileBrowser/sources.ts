import { constants } from "node:fs";
import { type FileHandle, open, realpath } from "node:fs/promises";
import { basename, isAbsolute } from "node:path";
import { classifyFileBrowserFileName, type FileBrowserFileKind, type FileImportSource } from "@corvane/agent";
import { errorCodeOf, FileBrowserError, isPermissionError } from "./fileBrowserError.ts";

// How a file that the user has named is opened and read: it may be exchanged or grow at any moment.

const READ_CHUNK_BYTES = 1024 * 1024;
/** Neither follows a link nor waits for somebody to write into a pipe. Windows knows neither flag. */
const OPEN_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

type SourcePurpose = "import" | "preview";

const UNSUPPORTED_MESSAGES: Readonly<Record<SourcePurpose, string>> = {
  import: "This kind of file cannot be imported here",
  preview: "This kind of file cannot be previewed",
};
const TOO_LARGE_MESSAGES: Readonly<Record<SourcePurpose, string>> = {
  import: "File is too large to import",
  preview: "File is too large to preview",
};

export const sourceUnsupported = (purpose: SourcePurpose, cause?: unknown): FileBrowserError =>
  new FileBrowserError("unsupported_type", UNSUPPORTED_MESSAGES[purpose], { cause });
export const sourceTooLarge = (purpose: SourcePurpose, cause?: unknown): FileBrowserError =>
  new FileBrowserError("too_large", TOO_LARGE_MESSAGES[purpose], { cause });
const fileNotFound = (cause?: unknown) => new FileBrowserError("not_found", "File could not be found", { cause });

export type ResolveBrowserFile = (rootId: string, relPath: string) => Promise<string>;

interface ResolvedSource {
  /** The real one. */
  absolutePath: string;
  displayName: string;
}

export async function resolveSource(
  source: FileImportSource,
  resolveBrowserFile: ResolveBrowserFile,
): Promise<ResolvedSource> {
  if (source.kind === "dropped") return resolveDroppedPath(source.droppedPath);
  const { rootId, relPath } = source;
  const absolutePath = await resolveBrowserFile(rootId, relPath);
  return { absolutePath, displayName: relPath.slice(relPath.lastIndexOf("/") + 1) };
}

export async function resolveDroppedPath(path: string): Promise<ResolvedSource> {
  if (path.includes("\0") || !isAbsolute(path)) throw fileNotFound();
  const absolutePath = await realpath(path).catch((error) => {
    throw accessError(error);
  });
  return { absolutePath, displayName: basename(absolutePath) };
}

function accessError(error: unknown): unknown {
  if (isPermissionError(error)) {
    return new FileBrowserError("permission_denied", "Permission to read this file was denied", { cause: error });
  }
  return ["ENOENT", "ENOTDIR", "ELOOP", "EISDIR"].includes(errorCodeOf(error) ?? "") ? fileNotFound(error) : error;
}

/** Answers the file's extension, in lower case and without its dot. */
export function assertKind(displayName: string, kind: FileBrowserFileKind, purpose: SourcePurpose): string {
  if (classifyFileBrowserFileName(displayName) !== kind) throw sourceUnsupported(purpose);
  return displayName.slice(displayName.lastIndexOf(".") + 1).toLowerCase();
}

interface CheckedFile {
  file: FileHandle;
  byteLength: number;
  modifiedMs: number;
}

/** Looks at the file that it has opened, not at the path. Whoever gets it closes it. */
export async function openChecked(path: string, maxBytes: number, purpose: SourcePurpose): Promise<CheckedFile> {
  const file = await open(path, OPEN_FLAGS).catch((error) => {
    throw accessError(error);
  });
  try {
    const status = await file.stat();
    if (!status.isFile()) throw fileNotFound();
    if (status.size > maxBytes) throw sourceTooLarge(purpose);
    return { file, byteLength: status.size, modifiedMs: status.mtimeMs };
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Hands on each part before it reads the next one into the same memory. Answers how many bytes there were. */
export async function readBounded(
  file: FileHandle,
  maxBytes: number,
  consume: (chunk: Uint8Array) => unknown,
): Promise<number> {
  const buffer = new Uint8Array(READ_CHUNK_BYTES);
  for (let total = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
    if (bytesRead === 0) return total;
    total += bytesRead;
    if (total > maxBytes) throw sourceTooLarge("import");
    await consume(buffer.subarray(0, bytesRead));
  }
}

export async function readAll(file: FileHandle, maxBytes: number): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  await readBounded(file, maxBytes, (chunk) => chunks.push(chunk.slice()));
  return new Uint8Array(Buffer.concat(chunks));
}

import { createHash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";

const BUFFER_BYTES = 1024 * 1024;

/** By what a file is known again. Device and file numbers don't fit into a plain number. */
export interface ExportFileIdentity {
  readonly dev: bigint;
  /** Null where the file system gives a moved file another number; then its content tells. */
  readonly ino: bigint | null;
  readonly byteLength: number;
  readonly sha256: string | null;
}

export interface FileId {
  readonly dev: bigint;
  readonly ino: bigint;
}

export function matchesIdentity(status: BigIntStats, { dev, ino, byteLength }: ExportFileIdentity): boolean {
  return (
    status.isFile() && status.dev === dev && (ino === null || status.ino === ino) && status.size === BigInt(byteLength)
  );
}

/** Some file systems number nothing, and then say 0. */
export function usableId({ dev, ino }: FileId): FileId | null {
  return dev !== 0n && ino !== 0n ? { dev, ino } : null;
}

export const isSameId = (one: FileId, other: FileId): boolean => one.dev === other.dev && one.ino === other.ino;

/** The path's own status, also of a link; null when nothing is there or it can't be told. */
export async function statusAt(path: string): Promise<BigIntStats | null> {
  return lstat(path, { bigint: true }).catch(() => null);
}

/** Where the platform can't refuse a link, the checks before and after have to. */
export function openNoFollow(path: string): Promise<FileHandle> {
  return open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
}

/** Each chunk is only good until the next one. */
export async function* chunksOf(file: FileHandle, bufferBytes = BUFFER_BYTES): AsyncGenerator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(bufferBytes);
  for (let position = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, bufferBytes, position);
    if (bytesRead === 0) return;
    position += bytesRead;
    yield buffer.subarray(0, bytesRead);
  }
}

/** The content's digest, once the file has proved to be the expected one from before the reading until after it. */
export async function readExactRegularFile(
  path: string,
  expected: ExportFileIdentity,
  message: string,
): Promise<string> {
  const found = await lstat(path, { bigint: true });
  const pinned = { ...expected, ino: found.ino };
  const assertPinned = (status: BigIntStats) => {
    if (!matchesIdentity(status, pinned)) throw new Error(message);
  };
  if (!matchesIdentity(found, expected)) throw new Error(message);

  const file = await openNoFollow(path);
  try {
    assertPinned(await file.stat({ bigint: true }));
    const hash = createHash("sha256");
    let byteLength = 0;
    for await (const chunk of chunksOf(file)) {
      byteLength += chunk.length;
      if (byteLength > expected.byteLength) throw new Error(message);
      hash.update(chunk);
    }
    if (byteLength !== expected.byteLength) throw new Error(message);
    assertPinned(await file.stat({ bigint: true }));
    assertPinned(await lstat(path, { bigint: true }));
    return hash.digest("hex");
  } finally {
    await file.close().catch(() => {});
  }
}

export async function verifyExactRegularFile(
  path: string,
  expected: ExportFileIdentity,
  message: string,
): Promise<void> {
  if ((await readExactRegularFile(path, expected, message)) !== expected.sha256) throw new Error(message);
}

/** Reads the content only where nothing else can tell. */
export async function fileMatches(path: string, match: ExportFileIdentity): Promise<boolean> {
  if (match.ino !== null) {
    const status = await statusAt(path);
    return status !== null && matchesIdentity(status, match);
  }
  if (match.sha256 === null) return false;
  return verifyExactRegularFile(path, match, "").then(
    () => true,
    () => false,
  );
}

/** Without a position it goes on where the last one ended. */
export async function writeFully(file: FileHandle, bytes: Uint8Array, position?: number): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    const at = position === undefined ? null : position + done;
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, at);
    if (bytesWritten <= 0) throw new Error("Short export write");
    done += bytesWritten;
  }
}

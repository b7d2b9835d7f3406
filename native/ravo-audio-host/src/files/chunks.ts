import type { FileHandle } from "node:fs/promises";
import { damaged } from "./soundFileError.ts";

/** A chunk of a WAV or AIFF file, without its heading. */
export interface Chunk {
  readonly start: number;
  /** The length that the file states, which may reach beyond the file's end. */
  readonly bytes: number;
}

/** More chunks than any sound file has; a damaged one could hold millions of empty ones. */
const MAX_CHUNKS = 1000;
const FIRST_CHUNK = 12;
const HEADING_BYTES = 8;

/** Finds the file's chunks by their names; of several with one name, the first. */
export async function findChunks(
  file: FileHandle,
  fileBytes: number,
  isLittleEndian: boolean,
): Promise<ReadonlyMap<string, Chunk>> {
  const chunks = new Map<string, Chunk>();
  let at = FIRST_CHUNK;
  for (let count = 0; count < MAX_CHUNKS && at + HEADING_BYTES <= fileBytes; count++) {
    const { name, end, ...chunk } = await readChunk(file, at, isLittleEndian);
    if (!chunks.has(name)) chunks.set(name, chunk);
    at = end;
  }
  return chunks;
}

const CHUNK_NAME = /^[ -~]{4}$/;

/**
 * Whether the rest of the file consists of chunks up to its very end. Sound data may look like the start of a chunk by
 * chance.
 */
export async function areChunks(
  file: FileHandle,
  start: number,
  fileBytes: number,
  isLittleEndian: boolean,
): Promise<boolean> {
  let at = start;
  for (let count = 0; count < MAX_CHUNKS && at + HEADING_BYTES <= fileBytes; count++) {
    const { name, end } = await readChunk(file, at, isLittleEndian);
    if (!CHUNK_NAME.test(name)) return false;
    at = end;
  }
  // The last one may lack the byte that makes its length even.
  return at === fileBytes || at === fileBytes + 1;
}

async function readChunk(file: FileHandle, at: number, isLittleEndian: boolean) {
  const heading = await readBytes(file, at, HEADING_BYTES);
  const name = String.fromCharCode(...new Uint8Array(heading.buffer, heading.byteOffset, 4));
  const bytes = heading.getUint32(4, isLittleEndian);
  const start = at + HEADING_BYTES;
  return { name, start, bytes, end: start + bytes + (bytes % 2) };
}

export async function readBytes(file: FileHandle, at: number, length: number): Promise<DataView> {
  const data = new DataView(new ArrayBuffer(length));
  for (let done = 0; done < length; ) {
    const { bytesRead } = await file.read(data, done, length - done, at + done);
    if (bytesRead === 0) throw damaged("The file ends too early.");
    done += bytesRead;
  }
  return data;
}

import type { FileHandle } from "node:fs/promises";
import { damaged } from "./soundFileError.ts";

/** A part of a WAV or AIFF file, without its heading. */
export interface Chunk {
  readonly start: number;
  /** As the file says it: it may reach beyond the file's end. */
  readonly bytes: number;
}

/** More chunks than any sound file has; a damaged one could hold millions of empty ones. */
const MAX_CHUNKS = 1000;
const FIRST_CHUNK = 12;
const HEADING_BYTES = 8;

/** The first chunk of each name. */
export async function findChunks(
  file: FileHandle,
  fileBytes: number,
  isLittleEndian: boolean,
): Promise<ReadonlyMap<string, Chunk>> {
  const chunks = new Map<string, Chunk>();
  let at = FIRST_CHUNK;
  for (let count = 0; count < MAX_CHUNKS && at + HEADING_BYTES <= fileBytes; count++) {
    const heading = await readBytes(file, at, HEADING_BYTES);
    const name = String.fromCharCode(...new Uint8Array(heading.buffer, heading.byteOffset, 4));
    const bytes = heading.getUint32(4, isLittleEndian);
    if (!chunks.has(name)) chunks.set(name, { start: at + HEADING_BYTES, bytes });
    at += HEADING_BYTES + bytes + (bytes % 2);
  }
  return chunks;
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

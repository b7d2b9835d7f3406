import { closeSync, openSync, readSync, writeSync } from "node:fs";
import { crc32 } from "node:zlib";
import { dataDescriptor, localHeader, ZIP_LOCAL_BYTES } from "./zipFormat.ts";

/** For larger writes the system looks for larger pieces of free memory, which can take longer than all else here. */
const BUFFER_BYTES = 256 * 1024;

export const ASSET_NOT_OPENED = "Bundle asset stream could not be opened.";
export const ASSET_NOT_READ = "Bundle asset stream failed.";
export const WRONG_ASSET_CONTENT = "Bundle asset integrity validation failed.";

/** An asset's entry, and where in the archive it has its room. */
export interface EntryCopy {
  name: Uint8Array;
  offset: number;
  absolutePath: string;
  byteLength: number;
}

/** What is wrong with the asset, if it couldn't be copied. */
export type EntryCopied = { crc32: number } | { problem: string; cause?: unknown };

/**
 * Writes whole entries into an archive. It waits for the disk and is for a thread of its own; a failure to write is
 * thrown. Whether it was the right sound is proved in the finished archive: hashing takes longer than all else here.
 */
export function createEntryCopier(archive: number): (entry: EntryCopy) => EntryCopied {
  const buffer = Buffer.allocUnsafeSlow(BUFFER_BYTES);

  function write(bytes: Uint8Array, position: number): void {
    for (let done = 0; done < bytes.length; ) {
      const written = writeSync(archive, bytes, done, bytes.length - done, position + done);
      if (written <= 0) throw new Error("Short export write");
      done += written;
    }
  }

  function copyContent(file: number, { name, offset, byteLength }: EntryCopy): EntryCopied {
    const start = offset + ZIP_LOCAL_BYTES + name.length;
    let checksum = 0;
    let copied = 0;
    for (;;) {
      let length: number;
      try {
        length = readSync(file, buffer, 0, BUFFER_BYTES, copied);
      } catch (cause) {
        return { problem: ASSET_NOT_READ, cause };
      }
      if (length === 0) break;
      // What is too much would stand in the next entry's room.
      if (copied + length > byteLength) return { problem: WRONG_ASSET_CONTENT };
      const chunk = buffer.subarray(0, length);
      write(chunk, start + copied);
      checksum = crc32(chunk, checksum);
      copied += length;
    }
    if (copied !== byteLength) return { problem: WRONG_ASSET_CONTENT };
    write(localHeader(name), offset);
    write(dataDescriptor({ crc32: checksum, byteLength }), start + byteLength);
    return { crc32: checksum };
  }

  return (entry) => {
    let file: number;
    try {
      file = openSync(entry.absolutePath, "r");
    } catch (cause) {
      return { problem: ASSET_NOT_OPENED, cause };
    }
    try {
      return copyContent(file, entry);
    } finally {
      closeSync(file);
    }
  };
}

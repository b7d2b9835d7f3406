import { type FileHandle, open, rename, rm } from "node:fs/promises";
import { whenFree } from "@corvane/sound-catalog";
import { EncodeError } from "./encodeError.ts";

/**
 * Writes a file whose heading is only known at the end; the answer is its size. It gets its name when it is complete,
 * so that the name never stands for a broken file.
 */
export async function writeWholeFile(
  path: string,
  headingBytes: number,
  fill: (append: (bytes: Uint8Array) => Promise<void>) => Promise<Uint8Array>,
): Promise<number> {
  const unfinishedPath = `${path}.partial`;
  const file = await open(unfinishedPath, "w").catch(refuseToWrite);
  try {
    let size = headingBytes;
    try {
      const heading = await fill(async (bytes) => {
        await writeAt(file, bytes, size);
        size += bytes.length;
      });
      await writeAt(file, heading, 0);
    } finally {
      // Some file systems only tell here that the disk is full.
      await file.close().catch(refuseToWrite);
    }
    await whenFree(() => rename(unfinishedPath, path)).catch(refuseToWrite);
    return size;
  } catch (error) {
    await rm(unfinishedPath, { force: true });
    throw error;
  }
}

async function writeAt(file: FileHandle, bytes: Uint8Array, start: number) {
  for (let done = 0; done < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, start + done).catch(refuseToWrite);
    done += bytesWritten;
  }
}

function refuseToWrite(error: NodeJS.ErrnoException): never {
  if (error.code === "ENOSPC" || error.code === "EDQUOT") throw new EncodeError("no_space", "The disk is full.", error);
  throw new EncodeError("output_unwritable", `The output can't be written (${error.code}).`, error);
}

import type { FileHandle } from "node:fs/promises";
import { writeFully } from "./exactFile.ts";

const BLOCK_BYTES = 1024 * 1024;

/** Writes small chunks many at a time, each block while the next one is being filled. */
export function createBlockWriter(file: FileHandle) {
  let filling = Buffer.allocUnsafe(BLOCK_BYTES);
  let spare = Buffer.allocUnsafe(BLOCK_BYTES);
  let filled = 0;
  let position = 0;
  let writing = Promise.resolve();

  async function flush(): Promise<void> {
    await writing;
    writing = writeFully(file, filling.subarray(0, filled), position);
    position += filled;
    // Whoever waits for it next hears of a failure.
    writing.catch(() => {});
    [filling, spare, filled] = [spare, filling, 0];
  }

  return {
    /** The chunk may be used again afterwards. */
    async write(chunk: Uint8Array): Promise<void> {
      for (let done = 0; done < chunk.length; ) {
        const part = chunk.subarray(done, done + BLOCK_BYTES - filled);
        filling.set(part, filled);
        filled += part.length;
        done += part.length;
        if (filled === BLOCK_BYTES) await flush();
      }
    },
    /** What comes next stands so many bytes further. */
    async leaveRoom(byteLength: number): Promise<void> {
      await flush();
      position += byteLength;
    },
    /** Ends when all is in the file. */
    async end(): Promise<void> {
      await flush();
      await writing;
    },
  };
}

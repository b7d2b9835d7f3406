import { randomUUID } from "node:crypto";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isInUse } from "@corvane/sound-catalog";

const TRIES = 10;
const TRY_AGAIN_MS = 50;

/** Whoever reads the file finds the old content or the new one, never half of it, also after a power cut. */
export function replaceFile(path: string, content: string | Uint8Array): void {
  const fresh = join(dirname(path), `.${randomUUID()}.tmp`);
  try {
    writeFileSync(fresh, content, { flag: "wx", flush: true });
    renameWhenFree(fresh, path);
  } catch (error) {
    rmSync(fresh, { force: true });
    throw error;
  }
}

/** On Windows nobody can replace a file while a virus scanner or an indexer reads it, which is over in a moment. */
export function renameWhenFree(from: string, to: string): void {
  for (let triesLeft = process.platform === "win32" ? TRIES : 1; ; triesLeft -= 1) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      if (triesLeft <= 1 || !isInUse(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, TRY_AGAIN_MS);
    }
  }
}

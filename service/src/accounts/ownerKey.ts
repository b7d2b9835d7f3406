import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { newSecret } from "./secrets.ts";

/**
 * Whoever can read this file owns the service's data anyway. Other users of the computer can reach its port, but not the
 * file.
 */
export function readOrWriteOwnerKey(dataFolder: string): string {
  const path = join(dataFolder, "owner-key");
  try {
    const key = readFileSync(path, "utf8").trim();
    if (key) {
      chmodSync(path, 0o600);
      return key;
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  const key = newSecret();
  writeFileSync(path, key, { mode: 0o600 });
  return key;
}

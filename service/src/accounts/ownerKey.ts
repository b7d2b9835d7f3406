import { createHmac } from "node:crypto";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { newSecret } from "./secrets.ts";

/**
 * Whoever can read this file owns the service's data anyway. Other users of the computer can reach its port, but not the
 * file.
 */
export function readOrWriteOwnerKey(dataFolder: string): string {
  const path = pathIn(dataFolder);
  try {
    const key = readOwnerKey(dataFolder);
    // A power cut soon after it was written leaves nothing in it, or zeros, which no request can carry.
    if (/^[\w-]+$/.test(key)) {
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

export const readOwnerKey = (dataFolder: string): string => readFileSync(pathIn(dataFolder), "utf8").trim();

const pathIn = (dataFolder: string): string => join(dataFolder, "owner-key");

/** Shows whoever has the key too that this service has it, and tells it to nobody. */
export const proofOfOwner = (ownerKey: string, question: string): string =>
  createHmac("sha256", ownerKey).update(question).digest("hex");

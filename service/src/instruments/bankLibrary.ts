import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { whenFree } from "@corvane/sound-catalog";
import type { BankLibrary } from "./readSoundBank.ts";

/** What the bank holds, read once and kept for the next starts. */
export async function loadBankLibrary(folder: string, bankPath: string): Promise<BankLibrary> {
  const path = join(folder, `${versionOf(bankPath)}.json`);
  try {
    return JSON.parse(await readFile(path, "utf8"));
  } catch {
    // There is none yet, or a power cut has left it empty.
  }
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const outputPath = `${path}.part`;
  const worker = new Worker(new URL("./soundBankWorker.ts", import.meta.url), {
    workerData: { bankPath, outputPath },
  });
  // Reading it takes seconds, in which the service has to answer.
  await once(worker, "exit");
  await whenFree(() => rename(outputPath, path));
  return JSON.parse(await readFile(path, "utf8"));
}

/** Of the bank and of the code that reads it. */
function versionOf(bankPath: string): string {
  const { size, mtimeMs } = statSync(bankPath);
  const hash = createHash("sha256").update(`${size} ${mtimeMs}`);
  const code = readdirSync(import.meta.dirname).filter((name) => name.endsWith(".ts"));
  for (const name of code.sort()) hash.update(readFileSync(join(import.meta.dirname, name)));
  return hash.digest("hex").slice(0, 16);
}

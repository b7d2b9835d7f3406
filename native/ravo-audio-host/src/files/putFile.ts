import { randomUUID } from "node:crypto";
import { readdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { AudioHostErrorCode } from "@corvane/agent/audioEngine";
import { whenFree } from "@corvane/sound-catalog";

const UNFINISHED = ".partial";

/** The temporary name under which a file is written, so that a reader finds either the whole file or none. */
export function unfinishedPath(path: string): string {
  return `${path}.${randomUUID()}${UNFINISHED}`;
}

/** Removes the temporary files that a writer left behind when its process ended in the middle. */
export async function removeUnfinished(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter((name) => name.startsWith(`${basename(path)}.`) && name.endsWith(UNFINISHED));
  await Promise.all(unfinished.map((name) => rm(join(folder, name), { force: true })));
}

export async function putFile(path: string, content: string): Promise<void> {
  const unfinished = unfinishedPath(path);
  try {
    await writeFile(unfinished, content, { flag: "wx" });
    await whenFree(() => rename(unfinished, path));
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}

/** How it is told that a file can't be written. Only a full disk is something that the user can mend at once. */
export const unwritableCode = ({ code }: NodeJS.ErrnoException): AudioHostErrorCode =>
  code === "ENOSPC" || code === "EDQUOT" ? "disk_full" : "output_unavailable";

import { existsSync, readFileSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../userPreferences/replaceFile.ts";
import { reportTrustedExportError } from "./exportErrors.ts";
import { removeProbeLeftovers, tryRemoveDirectory, unlinkOwnedStagingPath } from "./stagingFolder.ts";

const RECORD_NAME = "unfinished-exports.json";
const STAGING_NAME = /^\.ravo-export-transaction-[\da-f-]{36}$/;

/** The hidden folders that exports work in. Nobody would find one that is left, and it may hold gigabytes. */
const folders = new Set<string>();
let record: string | undefined;

/** From now on each of them is on record; those of a studio that was killed are removed. */
export async function removeKilledExports(userData: string): Promise<void> {
  record = join(userData, RECORD_NAME);
  const left = readRecord(record);
  for (const folder of left) folders.add(folder);
  for (const folder of left) {
    await removeLeftFolder(folder).catch((error) => reportTrustedExportError("killed-export", error));
    // On a drive that isn't there now, it may come back.
    if (existsSync(dirname(folder))) forgetStagingFolder(folder);
  }
}

export function recordStagingFolder(path: string): void {
  folders.add(path);
  writeRecord();
}

/** What couldn't be removed stays on record, for the next start. */
export function forgetStagingFolder(path: string): void {
  if (!existsSync(path) && folders.delete(path)) writeRecord();
}

async function removeLeftFolder(path: string): Promise<void> {
  const status = await lstat(path).catch(() => null);
  if (!status?.isDirectory()) return;
  for (const name of await readdir(path)) {
    if (name.startsWith("stage-")) await unlinkOwnedStagingPath(path, join(path, name));
  }
  await removeProbeLeftovers(path);
  await tryRemoveDirectory(path);
}

function readRecord(path: string): string[] {
  try {
    const listed: unknown = JSON.parse(readFileSync(path, "utf8"));
    const isOurs = (folder: unknown) => typeof folder === "string" && STAGING_NAME.test(basename(folder));
    return Array.isArray(listed) ? listed.filter(isOurs) : [];
  } catch {
    return [];
  }
}

/** An export doesn't fail because the disk with the studio's own data is full. */
function writeRecord(): void {
  if (record === undefined) return;
  try {
    replaceFile(record, JSON.stringify([...folders]));
  } catch (error) {
    reportTrustedExportError("export-record", error);
  }
}

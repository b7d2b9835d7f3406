import { mkdirSync } from "node:fs";
import { readFile, rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { isRecord } from "@corvane/sound-catalog";
import { getUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { replaceFile } from "./replaceFile.ts";

export interface PreferenceStore {
  get(key: string): unknown;
  /** Throws when the file can't be written, and then keeps what it had. */
  set(key: string, value: unknown): unknown;
}

interface PreferenceStoreOptions {
  /** Of the file, without its extension. */
  name: string;
  /** Stands in the system's temporary folder, for a user without a folder for the studio's data. */
  fallbackDirName: string;
}

/** Opens a preference file when it is first wanted; everybody gets the same opened store, or the same failure. */
export function createLazyPreferenceStore(options: PreferenceStoreOptions): () => Promise<PreferenceStore> {
  let opening: Promise<PreferenceStore> | undefined;
  return () => {
    opening ??= openPreferenceStore(join(resolveStoreCwd(options.fallbackDirName), `${options.name}.json`));
    return opening;
  };
}

export function resolveStoreCwd(fallbackDirName: string): string {
  try {
    const directory = getUserDataDirectory();
    if (directory.trim()) return directory;
  } catch (error) {
    console.debug("[preferences] There is no user-data directory:", error);
  }
  return join(tmpdir(), fallbackDirName);
}

async function openPreferenceStore(file: string): Promise<PreferenceStore> {
  let values = await readPreferences(file);
  return {
    get: (key) => (Object.hasOwn(values, key) ? values[key] : undefined),
    set(key, value) {
      const changed = { ...values, [key]: value };
      mkdirSync(dirname(file), { recursive: true });
      replaceFile(file, `${JSON.stringify(changed, null, 2)}\n`);
      values = changed;
    },
  };
}

/** A file that isn't there holds nothing yet. One that can't be read may hold everything, so that is a failure. */
async function readPreferences(file: string): Promise<Record<string, unknown>> {
  let text: string;
  try {
    text = await readFile(file, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
  const values = parseRecord(text);
  if (values) return values;
  const aside = `${file}.${Date.now()}.damaged`;
  await rename(file, aside);
  console.warn(`[preferences] "${file}" is damaged. It was put aside as "${aside}", and starts anew.`);
  return {};
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

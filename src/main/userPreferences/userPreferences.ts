import {
  type LastOpenProjectRecord,
  type MachinePreferences,
  readLastOpenProjectMap,
  resolveLastOpenProject,
  resolveMachinePreferences,
  sanitizePreferenceId,
} from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { whyNotStored } from "../localProject/storageFaults.ts";
import { createLazyPreferenceStore, type PreferenceStore } from "./preferenceStore.ts";

const PREFERENCES_KEY = "preferences";
const LAST_OPEN_PROJECT_KEY = "lastOpenProjectByUser";

export const getUserPreferencesStore = createLazyPreferenceStore({
  name: "user-preferences",
  fallbackDirName: "ravo-user-preferences",
});

export async function getMachinePreferences(): Promise<MachinePreferences> {
  return resolveMachinePreferences(await getStoredMachinePreferences());
}

/** As they are in the file, so that the page can tell a first start from any other. */
export async function getStoredMachinePreferences(): Promise<unknown> {
  return read(await openStore(), PREFERENCES_KEY);
}

/** Answers the whole of what then holds, also when it lasts only until the studio ends. */
export async function setMachinePreferences(patch: unknown): Promise<MachinePreferences> {
  const store = await openStore();
  // From here to the end nothing else gets a turn, so no change is lost to one that was asked for at the same time.
  const current = resolveMachinePreferences(read(store, PREFERENCES_KEY));
  const preferences = resolveMachinePreferences({ ...current, ...(isRecord(patch) ? patch : {}) });
  save(store, PREFERENCES_KEY, preferences);
  return preferences;
}

export async function getLastOpenProject(user: unknown): Promise<LastOpenProjectRecord | null> {
  const userId = sanitizePreferenceId(user);
  const store = userId === undefined ? undefined : await openStore();
  return readLastOpenProjectMap(read(store, LAST_OPEN_PROJECT_KEY)).get(userId ?? "") ?? null;
}

/** Null stands for the home screen. What names neither that nor a project changes nothing. */
export async function setLastOpenProject(user: unknown, value: unknown): Promise<void> {
  const userId = sanitizePreferenceId(user);
  const record = resolveLastOpenProject(value === null ? { projectId: null } : value);
  if (userId === undefined || !record) return;
  const store = await openStore();
  const records = readLastOpenProjectMap(read(store, LAST_OPEN_PROJECT_KEY)).set(userId, record);
  save(store, LAST_OPEN_PROJECT_KEY, Object.fromEntries(records));
}

/** Nothing when the file can't be read: then it is left alone for the rest of this run. */
async function openStore(): Promise<PreferenceStore | undefined> {
  try {
    return await getUserPreferencesStore();
  } catch (error) {
    console.debug("[userPreferences] Failed to open the preferences:", error);
    fault = error;
    return undefined;
  }
}

/** What the disk had no room for. It is written with the next change, or when the studio ends. */
const unsaved = new Map<string, unknown>();
let writeUnsaved = () => {};

export const writeUnsavedPreferences = (): void => writeUnsaved();

/** What the last writing has failed with. */
let fault: unknown;

/** For the user; null while everything is on the disk. */
export function whyPreferencesAreUnsaved(): string | null {
  if (!fault) return null;
  const reason = whyNotStored(fault) ?? "their file can’t be used. Check your disk, then restart the studio.";
  return `Settings that you change now are lost when you close the studio: ${reason}`;
}

function read(store: PreferenceStore | undefined, key: string): unknown {
  return unsaved.has(key) ? unsaved.get(key) : store?.get(key);
}

function save(store: PreferenceStore | undefined, key: string, value: unknown): void {
  if (!store) return;
  unsaved.set(key, value);
  writeUnsaved = () => {
    try {
      for (const [waitingKey, waiting] of unsaved) {
        store.set(waitingKey, waiting);
        unsaved.delete(waitingKey);
      }
      fault = undefined;
    } catch (error) {
      fault = error;
      console.debug("[userPreferences] Failed to write the preferences:", error);
    }
  };
  writeUnsaved();
}

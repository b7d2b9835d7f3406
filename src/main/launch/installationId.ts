import { randomUUID } from "node:crypto";
import { createLazyPreferenceStore, type PreferenceStore } from "../userPreferences/preferenceStore.ts";

export const INSTALLATION_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

const openAuthFile = createLazyPreferenceStore({ name: "auth", fallbackDirName: "ravo-auth" });
let opening: Promise<PreferenceStore> | undefined;

/** The "auth" preferences, with an installation id in them. Opening them never fails: the studio starts without. */
export function getStore(): Promise<PreferenceStore> {
  opening ??= openStore();
  return opening;
}

async function openStore(): Promise<PreferenceStore> {
  try {
    const store = await openAuthFile();
    getOrCreateInstallationId(store, randomUUID);
    return store;
  } catch (error) {
    console.warn("[auth] The installation id can't be kept; this run has one of its own:", error);
    const store = new Map<string, unknown>();
    getOrCreateInstallationId(store, randomUUID);
    return store;
  }
}

/** Random, and the same for as long as the user-data folder lasts. */
export function getOrCreateInstallationId(store: PreferenceStore, createId: () => string): string {
  const stored = store.get("installationId");
  if (typeof stored === "string" && INSTALLATION_ID_PATTERN.test(stored)) return stored;
  const id = createId();
  store.set("installationId", id);
  return id;
}

export const getInstallationId = async (): Promise<string> => getOrCreateInstallationId(await getStore(), randomUUID);

// The user's presets as the page last heard of them, shared by all views.

import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import type { UserPresetEnvelope } from "@corvane/sound-catalog";
import { listUserPresets } from "./userPresetRequests.ts";

interface UserPresetLibrary {
  /** The one that was changed last comes first. */
  readonly envelopes: readonly UserPresetEnvelope[];
  readonly error: string | null;
}

let library: UserPresetLibrary = { envelopes: [], error: null };
let latestRequest = 0;
let firstLoad: Promise<void> | null = null;
const changed = createEventChannel("userPresetLibrary");

export const readUserPresetLibrary = (): UserPresetLibrary => library;
export const subscribeUserPresetLibrary = (listener: () => void): (() => void) => changed.on(listener);

/** Of several at once, the newest counts. */
export async function refreshUserPresetLibrary(): Promise<void> {
  latestRequest += 1;
  const request = latestRequest;
  const result = await listUserPresets();
  if (request !== latestRequest) return;
  const next = result.ok ? { envelopes: result.value ?? [], error: null } : { envelopes: [], error: result.message };
  if (isSame(library, next)) return;
  library = next;
  changed.emit();
}

/** After a failure to ask, the next call tries again. */
export function ensureUserPresetLibraryLoaded(): Promise<void> {
  firstLoad ??= refreshUserPresetLibrary().catch((error) => {
    firstLoad = null;
    throw error;
  });
  return firstLoad;
}

/** For after a change, which has happened whether or not the list can be read. */
export async function showChangedUserPresets(): Promise<void> {
  await refreshUserPresetLibrary().catch(reportUnreadableLibrary);
}

export const reportUnreadableLibrary = (error: unknown): void =>
  pageLogger.error("[userPresets] Failed to list user presets:", error);

function isSame(one: UserPresetLibrary, other: UserPresetLibrary): boolean {
  return (
    one.error === other.error &&
    one.envelopes.length === other.envelopes.length &&
    one.envelopes.every((envelope, index) =>
      (["id", "revision", "updatedAt", "name", "category"] as const).every(
        (field) => envelope[field] === other.envelopes[index][field],
      ),
    )
  );
}

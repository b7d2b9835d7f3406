import type { UpdateChannel } from "@corvane/agent";
import type { PreferenceStore } from "../userPreferences/preferenceStore.ts";
import type { Updater } from "./updater.ts";

/** In the user-data directory. */
export const UPDATE_CHANNEL_STORE_FILE = "update-channel.json";
export const CHANNEL_KEY = "channel";

export const isUpdateChannel = (value: unknown): value is UpdateChannel => value === "stable" || value === "nightly";

export function applyUpdateChannel(updater: Pick<Updater, "setChannel">, channel: UpdateChannel): void {
  updater.setChannel(channel === "nightly" ? "nightly" : "latest");
}

/** A first start keeps the channel that the package came from; where the file fails, that channel holds for this run. */
export async function loadUpdateChannel(
  openStore: () => Promise<PreferenceStore>,
  packagedChannel: UpdateChannel,
): Promise<UpdateChannel> {
  try {
    const store = await openStore();
    const saved = store.get(CHANNEL_KEY);
    if (isUpdateChannel(saved)) return saved;
    store.set(CHANNEL_KEY, packagedChannel);
  } catch (error) {
    console.error("[updates] Failed to read the update channel:", error);
  }
  return packagedChannel;
}

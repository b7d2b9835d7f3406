import { type MachinePreferences, resolveMachinePreferences } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { desktopBridge } from "../desktop/desktopBridge.ts";
import { messageOf } from "../log/messageOf.ts";
import { pageLogger } from "../log/pageLogger.ts";
import type { PlatformAdapter } from "../session/platformAdapter.ts";
import { readStoredUserSettings } from "./userSettings.ts";
import { layOverSettings, type UserSettingsStore } from "./userSettingsState.ts";

type MachinePatch = Partial<MachinePreferences>;

/** The settings that the main process keeps for this computer. */
interface MachineSettings {
  /** Reads them; `onRead` hears when they are there. Answers how to call it off. */
  load(onRead: () => void): () => void;
  /** Saves what has been put over the settings already. */
  save(patch: MachinePatch): void;
}

export function createMachineSettings(store: UserSettingsStore, notify: PlatformAdapter["notify"]): MachineSettings {
  /** Until the main process has answered, what was changed here is newer than its answer. */
  let changedBeforeRead: MachinePatch | null = null;
  const unsavedKeys = new Set<string>();
  /** Once is enough, until they can be saved again. */
  let isLossTold = false;

  async function read(): Promise<MachinePreferences> {
    const fallback = resolveMachinePreferences(readStoredUserSettings());
    try {
      const stored = await desktopBridge()?.userPreferences.get();
      if (isRecord(stored)) return resolveMachinePreferences(stored);
      // Only where there is nothing yet: after a failure, the defaults would replace what is there.
      if (stored === undefined || stored === null) void write({ ...fallback, ...changedBeforeRead });
    } catch (error) {
      pageLogger.error("[UserSettings] Error loading machine preferences:", error);
    }
    return fallback;
  }

  async function write(patch: MachinePatch): Promise<void> {
    try {
      await desktopBridge()?.userPreferences.set(patch);
      isLossTold = false;
    } catch (error) {
      for (const key of Object.keys(patch)) unsavedKeys.add(key);
      if (!isLossTold) notify("error", messageOf(error, "Your settings couldn't be saved."));
      isLossTold = true;
      pageLogger.error("[UserSettings] Error persisting machine preferences:", error);
    }
  }

  return {
    load(onRead) {
      let isWanted = true;
      changedBeforeRead = {};
      void read().then((preferences) => {
        if (!isWanted) return;
        layOverSettings(store, { ...preferences, ...changedBeforeRead });
        changedBeforeRead = null;
        onRead();
      });
      return () => {
        isWanted = false;
      };
    },

    /** What couldn't be written before goes along. */
    save(patch) {
      if (changedBeforeRead) changedBeforeRead = { ...changedBeforeRead, ...patch };
      const missed = Object.entries(store.getState().settings).filter(([key]) => unsavedKeys.has(key));
      unsavedKeys.clear();
      void write({ ...Object.fromEntries(missed), ...patch });
    },
  };
}

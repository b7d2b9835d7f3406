import { pageLogger } from "../log/pageLogger.ts";
import type { PlatformAdapter } from "../session/platformAdapter.ts";
import { writeThemePreference, writeTypographyPreference } from "../theme/storedAppearance.ts";
import { createAccountSettings } from "./accountSettings.ts";
import { applyUserSettingsPatchToStores, applyUserSettingsToStores } from "./liveSettings.ts";
import { createMachineSettings } from "./machineSettings.ts";
import {
  normalizeSettingsPatch,
  splitSettingsPatch,
  type UserSettings,
  type UserSettingsPatch,
} from "./userSettings.ts";
import { createUserSettingsStore, layOverSettings, type UserSettingsStore } from "./userSettingsState.ts";

/** What the user does when they edit a message that the agent has answered already: "keep" or "revert". */
export const HISTORICAL_MESSAGE_EDIT_KEY = "ravo.historical-message-edit.action";

/** "true" once the user has ticked "Don't show again" in that question. */
export const SKIPPED_QUESTION_KEYS = {
  instrumentDownload: "ravo:skip-instrument-download-confirm",
  presetReset: "ravo:skip-instrument-source-reset-confirm",
} as const;

/** The user's settings for the whole page: each value is read from, and written to, the place that keeps it. */
export interface UserSettingsKeeper {
  readonly state: UserSettingsStore;
  /** Answers how to end it. */
  start(): () => void;
  /** Reads the account's part, anew at each call; null while nobody is signed in. */
  followAccount(userId: string | null): void;
  updateUserSettings(patch: UserSettingsPatch): void;
  /** Every question that was answered once and for all is asked again. */
  resetWarnings(): void;
}

export function createUserSettingsKeeper(notify: PlatformAdapter["notify"]): UserSettingsKeeper {
  const state = createUserSettingsStore();
  const machineSettings = createMachineSettings(state, notify);
  const accountSettings = createAccountSettings(state, notify);

  function updateUserSettings(patch: UserSettingsPatch): void {
    const { machine, account } = splitSettingsPatch(normalizeSettingsPatch(patch));
    const given = { ...machine, ...account };
    layOverSettings(state, given);
    applyUserSettingsPatchToStores(given);
    if (Object.keys(machine).length > 0) machineSettings.save(machine);
    if (Object.keys(account).length > 0) accountSettings.save(account);
  }

  return {
    state,
    start() {
      const unsubscribe = state.subscribe(({ settings }, { settings: before }) => storeAppearance(settings, before));
      const stopLoading = machineSettings.load(() => applyUserSettingsToStores(state.getState().settings));
      return () => {
        unsubscribe();
        stopLoading();
        accountSettings.stop();
      };
    },
    followAccount: accountSettings.follow,
    updateUserSettings,
    resetWarnings() {
      for (const key of [HISTORICAL_MESSAGE_EDIT_KEY, ...Object.values(SKIPPED_QUESTION_KEYS)]) {
        try {
          globalThis.localStorage?.removeItem(key);
        } catch (error) {
          pageLogger.debug(`"${key}" was not removed`, error);
        }
      }
      updateUserSettings({
        suppress_force_revert_warning: false,
        midi_import_destination: "ask",
        midi_import_split: "ask",
      });
    },
  };
}

/** Copies for the next start, which paints before anybody has answered. */
function storeAppearance(settings: UserSettings, before: UserSettings): void {
  const { theme, chat_font_size_px: chatFontSizePx, font_family: fontFamily } = settings;
  if (theme !== before.theme) writeThemePreference(theme);
  if (chatFontSizePx !== before.chat_font_size_px || fontFamily !== before.font_family) {
    writeTypographyPreference({ chatFontSizePx, fontFamily });
  }
}

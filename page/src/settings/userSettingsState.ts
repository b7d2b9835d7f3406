import { createStore, type StoreApi } from "zustand/vanilla";
import { readStoredUserSettings, type UserSettings, type UserSettingsPatch } from "./userSettings.ts";

export interface UserSettingsState {
  readonly settings: UserSettings;
  /** Whether the account's part is that of who is signed in. */
  readonly accountSettingsLoaded: boolean;
}

export type UserSettingsStore = StoreApi<UserSettingsState>;

/** Begins with what the page knows before anybody has answered. */
export const createUserSettingsStore = (): UserSettingsStore =>
  createStore(() => ({ settings: readStoredUserSettings(), accountSettingsLoaded: false }));

/** Puts values over the settings. One that is equal stays the same object, so that no view redraws for it. */
export function layOverSettings(
  store: UserSettingsStore,
  patch: UserSettingsPatch,
  rest: Partial<Pick<UserSettingsState, "accountSettingsLoaded">> = {},
): void {
  store.setState(({ settings }) => {
    const isChanged = ([key, value]: [string, unknown]) =>
      JSON.stringify(value) !== JSON.stringify(settings[key as keyof UserSettings]);
    const changes = Object.entries(patch).filter(isChanged);
    return { ...rest, ...(changes.length > 0 && { settings: { ...settings, ...Object.fromEntries(changes) } }) };
  });
}

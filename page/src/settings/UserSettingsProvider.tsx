import { resolveChatFontSizePx, resolveFontFamily, type ThemePreference } from "@corvane/agent";
import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import { useAuth } from "../session/AuthProvider.tsx";
import { AgentThemeProvider } from "../theme/AgentThemeProvider.tsx";
import { usePlatformAdapter } from "../ui/platformAdapter.ts";
import type { UserSettings } from "./userSettings.ts";
import { createUserSettingsKeeper, type UserSettingsKeeper } from "./userSettingsKeeper.ts";
import { createUserSettingsStore, type UserSettingsState } from "./userSettingsState.ts";

interface UserSettingsContextValue
  extends UserSettingsState,
    Pick<UserSettingsKeeper, "updateUserSettings" | "resetWarnings"> {}

/** Holds the keeper, which stays the same: views redraw for the values they read, not for every change. */
const UserSettingsContext = createContext<UserSettingsKeeper | null>(null);

export function UserSettingsProvider({ children }: { children?: ReactNode }) {
  const { notify } = usePlatformAdapter();
  const { session } = useAuth();
  const [keeper] = useState(() => createUserSettingsKeeper(notify));
  const accessToken = session?.access_token;
  const userId = (accessToken && session?.user?.id) || null;
  useLayoutEffect(() => keeper.start(), [keeper]);
  // With a new token, what failed before may work.
  useLayoutEffect(() => keeper.followAccount(userId), [keeper, userId, accessToken]);
  return <UserSettingsContext value={keeper}>{children}</UserSettingsContext>;
}

/** All settings; a view that shows one of them takes `useUserSetting`. */
export function useUserSettings(): UserSettingsContextValue {
  const value = useOptionalUserSettings();
  if (!value) throw new Error("useUserSettings must be used within a UserSettingsProvider");
  return value;
}

export function useOptionalUserSettings(): UserSettingsContextValue | null {
  const keeper = useContext(UserSettingsContext);
  const state = useStore(keeper?.state ?? NO_SETTINGS);
  return useMemo(() => {
    if (!keeper) return null;
    const { updateUserSettings, resetWarnings } = keeper;
    return { ...state, updateUserSettings, resetWarnings };
  }, [keeper, state]);
}

/** A hook needs a store also where there is none. */
const NO_SETTINGS = createUserSettingsStore();

/** One setting. The view redraws only when that one changes. */
export const useUserSetting = <Key extends keyof UserSettings>(key: Key): UserSettings[Key] =>
  useStore(useKeeper().state, ({ settings }) => settings[key]);

export const useAccountSettingsLoaded = (): boolean =>
  useStore(useKeeper().state, ({ accountSettingsLoaded }) => accountSettingsLoaded);

/** The operations alone, for views that read single settings. */
export const useUserSettingsActions = (): Pick<UserSettingsKeeper, "updateUserSettings" | "resetWarnings"> =>
  useKeeper();

function useKeeper(): UserSettingsKeeper {
  const keeper = useContext(UserSettingsContext);
  if (!keeper) throw new Error("useUserSettings must be used within a UserSettingsProvider");
  return keeper;
}

/** The studio's theme and text, as the user has set them. */
export function SettingsThemeProvider({ children }: { children?: ReactNode }) {
  const { updateUserSettings } = useUserSettingsActions();
  const [changeTheme] = useState(() => (theme: ThemePreference) => updateUserSettings({ theme }));
  return (
    <AgentThemeProvider
      themeId={useUserSetting("theme")}
      fontFamily={resolveFontFamily(useUserSetting("font_family"))}
      chatFontSizePx={resolveChatFontSizePx(useUserSetting("chat_font_size_px"))}
      onThemeChange={changeTheme}
    >
      {children}
    </AgentThemeProvider>
  );
}

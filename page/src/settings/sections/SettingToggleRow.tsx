/*
 * Ties a toggle row to one stored boolean setting, named by its key.
 */
import { SettingsToggleRow, type SettingsToggleRowProps } from "../frame/SettingsRows.tsx";
import { useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";
import type { UserSettings } from "../userSettings.ts";

/**
 * Maps each key to itself if its value is boolean and to never otherwise; indexing by all keys
 * then leaves the union of the boolean ones. A text or number setting is thus refused at compile
 * time.
 */
type ToggledSetting = {
  [Key in keyof UserSettings]: UserSettings[Key] extends boolean ? Key : never;
}[keyof UserSettings];

interface SettingToggleRowProps extends Pick<SettingsToggleRowProps, "title" | "description" | "label"> {
  readonly setting: ToggledSetting;
}

/** Shows and switches one of the user's settings, and redraws for that one only. */
export function SettingToggleRow({ setting, ...rest }: SettingToggleRowProps) {
  const { updateUserSettings } = useUserSettingsActions();
  return (
    <SettingsToggleRow
      {...rest}
      enabled={useUserSetting(setting)}
      onChange={(enabled) => updateUserSettings({ [setting]: enabled })}
    />
  );
}

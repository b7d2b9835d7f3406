export { SettingsLayout, SettingsSidebarSlot } from "./frame/SettingsLayout.tsx";
export { SettingsRefreshContext } from "./frame/SettingsRefreshButton.tsx";
export {
  SettingsActionRow,
  SettingsGroup,
  SettingsRow,
  SettingsSection,
  type SettingsSelectOption,
  SettingsSelectRow,
  SettingsToggleRow,
} from "./frame/SettingsRows.tsx";
export { PageSearchField, SettingsSidebar } from "./frame/SettingsSidebar.tsx";
export { useSettingsSectionRouting } from "./frame/sectionRouting.ts";
export { buildSettingsSections, SETTINGS_SECTION_GROUPS, type SettingsSectionDeps } from "./frame/settingsSections.tsx";
export { recordingPort } from "./liveSettings.ts";
export { ChatModelMenuItems } from "./models/ChatModelMenuItems.tsx";
export { useModelPresetsRefresh } from "./models/useModelPresetsRefresh.ts";
export { useProviderKeys } from "./models/useProviderKeys.ts";
export {
  SettingsThemeProvider,
  UserSettingsProvider,
  useAccountSettingsLoaded,
  useOptionalUserSettings,
  useUserSetting,
  useUserSettings,
  useUserSettingsActions,
} from "./UserSettingsProvider.tsx";
export { RestartToUpdateButton } from "./updates/RestartToUpdateButton.tsx";
export { prepareForRestart } from "./updates/restartForUpdate.ts";
export { type UpdateControls, useUpdateControls } from "./updates/useUpdateControls.ts";
export { USER_SETTINGS_DEFAULTS, type UserSettings, type UserSettingsPatch } from "./userSettings.ts";
export { HISTORICAL_MESSAGE_EDIT_KEY, SKIPPED_QUESTION_KEYS } from "./userSettingsKeeper.ts";

import {
  MACHINE_PREFERENCE_KEYS,
  MACHINE_PREFERENCES_DEFAULTS,
  type MachinePreferences,
  resolveTheme,
} from "@corvane/agent";
import {
  canonicalModelId,
  EFFORT_LEVELS,
  type EffortLevel,
  forOwnKeySettings,
  type OwnKeySetting,
} from "@corvane/agent-contracts";
import { AGENT_PRESET_IDS, type AgentPresetId } from "@corvane/api-contracts";
import type { AgentApiService } from "../api/agentApiService.ts";
import { uniqueCanonicalModelIds } from "../models/chatModels.ts";
import type { PresetOverrides } from "../models/presetOverrides.ts";
import { readThemePreference, readTypographyPreference } from "../theme/storedAppearance.ts";

/** The settings that follow the user to every computer. The hosted service keeps them. */
export interface AccountSettings extends Record<OwnKeySetting, boolean> {
  selected_model: string | null;
  agent_effort_preset: AgentPresetId | null;
  agent_effort_level: EffortLevel | null;
  agent_preset_overrides: NonNullable<PresetOverrides> | null;
  agent_can_download_instruments: boolean;
  /** The models that the chat offers first; null for the studio's own choice. */
  default_models: string[] | null;
}

/** Views see one record, wherever its values are kept. */
export type UserSettings = MachinePreferences & AccountSettings;
export type UserSettingsPatch = Partial<UserSettings>;

export const ACCOUNT_SETTINGS_DEFAULTS: Readonly<AccountSettings> = Object.freeze({
  selected_model: null,
  agent_effort_preset: null,
  agent_effort_level: null,
  agent_preset_overrides: null,
  ...forOwnKeySettings(() => false),
  agent_can_download_instruments: false,
  default_models: null,
});

export const USER_SETTINGS_DEFAULTS: Readonly<UserSettings> = Object.freeze({
  ...MACHINE_PREFERENCES_DEFAULTS,
  ...ACCOUNT_SETTINGS_DEFAULTS,
});

/** What is known before anybody has answered: the appearance, which the page keeps a copy of. */
export function readStoredUserSettings(): UserSettings {
  const theme = readThemePreference();
  const { chatFontSizePx, fontFamily } = readTypographyPreference() ?? {};
  return {
    ...USER_SETTINGS_DEFAULTS,
    ...(theme && { theme }),
    ...(chatFontSizePx !== undefined && { chat_font_size_px: chatFontSizePx }),
    ...(fontFamily && { font_family: fontFamily }),
  };
}

type SettingsRow = Awaited<ReturnType<AgentApiService["getUserSettings"]>>["settings"];

/** The account's settings as the service answers them; before the first change it has none. */
export function accountSettingsFromRow(row: SettingsRow): AccountSettings {
  const model = row?.selected_model?.trim();
  return {
    selected_model: model ? canonicalModelId(model) : null,
    agent_effort_preset: AGENT_PRESET_IDS.find((id) => id === row?.agent_effort_preset) ?? null,
    agent_effort_level: EFFORT_LEVELS.find((level) => level === row?.agent_effort_level) ?? null,
    agent_preset_overrides: row?.agent_preset_overrides ?? null,
    ...forOwnKeySettings((setting) => row?.[setting] ?? false),
    agent_can_download_instruments: row?.agent_can_download_instruments ?? false,
    default_models: uniqueCanonicalModelIds(row?.default_models) ?? null,
  };
}

/** Themes and models under the names that they have today. */
export function normalizeSettingsPatch(patch: UserSettingsPatch): UserSettingsPatch {
  const { theme, selected_model, default_models } = patch;
  return {
    ...patch,
    ...(theme && { theme: resolveTheme(theme) }),
    ...(selected_model && { selected_model: canonicalModelId(selected_model) }),
    ...(default_models && { default_models: uniqueCanonicalModelIds(default_models) }),
  };
}

interface SplitSettingsPatch {
  readonly machine: Partial<MachinePreferences>;
  readonly account: Partial<AccountSettings>;
}

const machineKeys: ReadonlySet<string> = new Set(MACHINE_PREFERENCE_KEYS);

/** A patch by who keeps its values. What it names without a value is in neither part. */
export function splitSettingsPatch(patch: UserSettingsPatch): SplitSettingsPatch {
  const entries = Object.entries(patch).filter(([, value]) => value !== undefined);
  return {
    machine: Object.fromEntries(entries.filter(([key]) => machineKeys.has(key))),
    account: Object.fromEntries(entries.filter(([key]) => !machineKeys.has(key))),
  };
}

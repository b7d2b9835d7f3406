/*
 * Holds one resolver for each machine setting and derives the rest from that table: the type of
 * the preferences, the list of keys and the defaults. Stored input runs through the table key by
 * key, so one bad value falls back or is clamped without touching its neighbours. To add a
 * setting, add an entry to RESOLVERS that accepts undefined and returns the default for it.
 */
import { clampNumber, deepFreeze, isRecord } from "@corvane/sound-catalog";
import { normalizeExportAudioSettings } from "../audioEngine/export/audioSettings.ts";
import { resolveChoice } from "./choice.ts";
import { resolveEffectColorCustom, resolveEffectColorMode } from "./effectColors.ts";
import { resolveCollapsedProjectIds, resolveSidebarGroupBy, resolveSidebarProjectOrder } from "./sidebar.ts";
import { resolveTheme } from "./theme.ts";
import { resolveChatFontSizePx, resolveFontFamily } from "./typography.ts";

/**
 * Stored gains are clamped to this range and not rounded: -100 becomes -40, while -3.3 stays.
 */
export const FILE_BROWSER_PREVIEW_GAIN_MIN_DB = -40;
export const FILE_BROWSER_PREVIEW_GAIN_MAX_DB = 6;

export const resolveBoolean = (value: unknown, fallback: boolean): boolean =>
  typeof value === "boolean" ? value : fallback;

/**
 * The first choice in each of these lists is also the fallback, so reordering a list can change a
 * default.
 */
export const resolveLoopRecordMode = (value: unknown) => resolveChoice(["merge", "replace"], value);
export const resolveMidiImportDestination = (value: unknown) => resolveChoice(["ask", "new-track", "overwrite"], value);
export const resolveMidiImportSplit = (value: unknown) => resolveChoice(["ask", "split", "merge"], value);

export const resolveFileBrowserPreviewGainDb = (value: unknown): number =>
  clampNumber(value, FILE_BROWSER_PREVIEW_GAIN_MIN_DB, FILE_BROWSER_PREVIEW_GAIN_MAX_DB, -6);

/**
 * Rounding after the clamp can't leave the range, as both bounds are whole: 2.5 gives 3, 40 gives
 * 16 and 0 gives 1.
 */
export const resolveEmptyClipBars = (value: unknown): number => Math.round(clampNumber(value, 1, 16, 4));

/**
 * Named for the default, not the result: a stored false stays false, but the string "false" is no
 * boolean and reads as true.
 */
const on = (value: unknown): boolean => resolveBoolean(value, true);
const off = (value: unknown): boolean => resolveBoolean(value, false);

/** Makes a valid value of whatever was stored; of nothing, the default. */
const RESOLVERS = {
  theme: resolveTheme,
  show_advanced_model_options: off,
  monitor_enabled: on,
  count_in_enabled: on,
  metronome_enabled: off,
  quantize_recording: off,
  return_playhead_on_stop: on,
  loop_record_mode: resolveLoopRecordMode,
  typing_enabled: on,
  chat_activity_compact: on,
  show_hover_tooltips: on,
  show_effect_spectrum_background: on,
  effect_color_mode: resolveEffectColorMode,
  effect_color_custom: resolveEffectColorCustom,
  show_prompt_suggestions_on_start: on,
  show_recent_projects_on_start: off,
  show_welcome_header_on_start: on,
  always_create_agent_in_active_project: off,
  suppress_force_revert_warning: off,
  midi_import_destination: resolveMidiImportDestination,
  midi_import_split: resolveMidiImportSplit,
  file_browser_auto_preview: on,
  file_browser_preview_loop: off,
  file_browser_preview_gain: resolveFileBrowserPreviewGainDb,
  default_empty_clip_bars: resolveEmptyClipBars,
  chat_font_size_px: resolveChatFontSizePx,
  font_family: resolveFontFamily,
  export_audio: normalizeExportAudioSettings,
  sidebar_collapsed_project_ids: resolveCollapsedProjectIds,
  sidebar_group_by: resolveSidebarGroupBy,
  sidebar_project_order: resolveSidebarProjectOrder,
};

type Resolvers = typeof RESOLVERS;

/** The settings that belong to this computer, whoever is signed in. */
export type MachinePreferences = { [Key in keyof Resolvers]: ReturnType<Resolvers[Key]> };

/**
 * Follows the order of the entries in RESOLVERS. The cast is needed because Object.keys returns
 * plain strings.
 */
export const MACHINE_PREFERENCE_KEYS = Object.freeze(Object.keys(RESOLVERS)) as readonly (keyof MachinePreferences)[];

/** Complete preferences from whatever was stored, or came from the page. */
export function resolveMachinePreferences(stored: unknown): MachinePreferences {
  const values = isRecord(stored) ? stored : {};
  // Going by the known keys drops unknown settings and hands undefined to the resolver of each
  // missing one.
  return Object.fromEntries(
    MACHINE_PREFERENCE_KEYS.map((key) => [key, RESOLVERS[key](values[key])]),
  ) as MachinePreferences;
}

/**
 * Computed while the module loads, so it must stay below RESOLVERS and MACHINE_PREFERENCE_KEYS.
 */
export const MACHINE_PREFERENCES_DEFAULTS: Readonly<MachinePreferences> = deepFreeze(resolveMachinePreferences({}));

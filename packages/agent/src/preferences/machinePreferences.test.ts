/*
 * Checks that resolveMachinePreferences makes complete preferences of missing, outdated and
 * malformed input. The first test pins the defaults, the table then stores one setting at a time,
 * and the last test covers the caps on the project order, which need more data than a table row
 * can hold.
 */
import { expect, it } from "vitest";
import {
  MACHINE_PREFERENCE_KEYS,
  MACHINE_PREFERENCES_DEFAULTS,
  resolveMachinePreferences,
} from "./machinePreferences.ts";

it("has a default for each of the 31 settings, whatever was stored instead of a record", () => {
  expect(MACHINE_PREFERENCE_KEYS).toHaveLength(31);
  // Compares the order of the keys too, since both sides are arrays.
  expect(Object.keys(MACHINE_PREFERENCES_DEFAULTS)).toEqual(MACHINE_PREFERENCE_KEYS);
  expect(MACHINE_PREFERENCES_DEFAULTS).toMatchObject({
    theme: "system",
    monitor_enabled: true,
    metronome_enabled: false,
    loop_record_mode: "merge",
    effect_color_mode: "inherit",
    effect_color_custom: {},
    midi_import_destination: "ask",
    midi_import_split: "ask",
    file_browser_preview_gain: -6,
    default_empty_clip_bars: 4,
    chat_font_size_px: 13,
    font_family: "helvetica",
    export_audio: { format: "wav", bitDepth: "32f", sampleRate: 48000, mp3BitrateKbps: 320 },
    sidebar_collapsed_project_ids: [],
    sidebar_group_by: "project",
    sidebar_project_order: {},
  });
  for (const stored of [null, undefined, [], 7]) {
    expect(resolveMachinePreferences(stored)).toEqual(MACHINE_PREFERENCES_DEFAULTS);
  }
});

it.each([
  ["theme", "midnight", "studio"],
  ["theme", "sepia", "paper"],
  ["theme", "mono", "high-contrast-dark"],
  ["theme", "custom", "custom"],
  ["theme", "neon", "system"],
  ["monitor_enabled", "false", true],
  ["loop_record_mode", "replace", "replace"],
  ["midi_import_split", "both", "ask"],
  ["effect_color_custom", { eq: 3, reverb: 8, delay: 2.5, flanger: 1 }, { eq: 3 }],
  ["file_browser_preview_gain", -100, -40],
  ["file_browser_preview_gain", -3.3, -3.3],
  ["default_empty_clip_bars", 0, 1],
  ["default_empty_clip_bars", 2.5, 3],
  ["default_empty_clip_bars", 40, 16],
  ["chat_font_size_px", 25, 20],
  ["chat_font_size_px", 9.4, 10],
  ["chat_font_size_px", "25", 13],
  ["font_family", "system", "system"],
  ["export_audio", { format: "mp3", sampleRate: 96000 }, { format: "mp3", sampleRate: 48000 }],
  ["sidebar_collapsed_project_ids", [" a ", "a", 7, "", "b\u0007", "c".repeat(257)], ["a"]],
  ["sidebar_group_by", "recency", "recency"],
] as const)("reads %s %j as %j", (key, stored, expected) => {
  // The extra key must not reach the result: toEqual would fail on it below.
  const read = resolveMachinePreferences({ [key]: stored, unknown_setting: true });
  // The export_audio row names just two of the fields, so it is matched in part; every other row
  // also proves that the remaining settings stay at their defaults.
  if (key === "export_audio") expect(read[key]).toMatchObject(expected);
  else expect(read).toEqual({ ...MACHINE_PREFERENCES_DEFAULTS, [key]: expected });
});

it("keeps the project order of the last 16 users, with 5000 projects each", () => {
  const projects = Array.from({ length: 6000 }, (_, index) => `project ${index}`);
  // User 19 alone gets the long list, to reach the cap on projects.
  const users = Array.from({ length: 20 }, (_, index) => [`user ${index}`, index === 19 ? projects : ["p"]]);
  // The key " user 5 " trims to "user 5", so it replaces that user's earlier entry and moves it to
  // the end. The entry of "nobody" is dropped because "p" is no array.
  const stored = Object.fromEntries([...users, [" user 5 ", ["later"]], ["nobody", "p"]]);
  const { sidebar_project_order: order } = resolveMachinePreferences({ sidebar_project_order: stored });
  expect(Object.keys(order)).toHaveLength(16);
  // Of the 20 users left, the cap of 16 cuts the first four, 0 to 3. User 4 then leads, followed
  // by user 6, as user 5 has moved last.
  expect(Object.keys(order).slice(0, 2)).toEqual(["user 4", "user 6"]);
  expect(Object.keys(order).at(-1)).toBe("user 5");
  expect(order["user 5"]).toEqual(["later"]);
  expect(order["user 19"]).toEqual(projects.slice(0, 5000));
});

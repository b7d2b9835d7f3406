import type { UserPresetChannelResult } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { USER_PRESET_DEVICE_KIND } from "@corvane/sound-catalog";

export type UserPresetResult<Value = unknown> = UserPresetChannelResult<Value>;

type UserPresetBridge = NonNullable<ReturnType<typeof desktopBridge>>["userPresets"];

/** Asks the main process, which holds the library. Elsewhere there is none. */
export async function askUserPresets<Value>(
  ask: (bridge: UserPresetBridge) => Promise<UserPresetResult<Value>>,
): Promise<UserPresetResult<Value>> {
  const bridge = desktopBridge()?.userPresets;
  if (bridge) return ask(bridge);
  return { ok: false, code: "UNSUPPORTED_DEVICE", message: "User presets require the desktop app." };
}

export const listUserPresets = () => askUserPresets(({ list }) => list(USER_PRESET_DEVICE_KIND));

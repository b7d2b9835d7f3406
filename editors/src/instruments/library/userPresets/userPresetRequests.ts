/*
 * Sends user preset requests over the desktop bridge and gives each caller a result to check. A
 * missing bridge becomes an ordinary refusal, so callers need no check of their own for the
 * platform, but what the request itself throws is passed on.
 */
import type { UserPresetChannelResult } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { SAMPLE_TOO_LARGE_MESSAGE, USER_PRESET_DEVICE_KIND } from "@corvane/sound-catalog";

export type UserPresetResult<Value = unknown> = UserPresetChannelResult<Value>;

type UserPresetBridge = NonNullable<ReturnType<typeof desktopBridge>>["userPresets"];

/** For people, who don't count in bytes. */
const LARGE_SAMPLE =
  "This sound's sample is too large for a preset, which can hold 2 MB. Use a shorter one, or the same as a FLAC or MP3 file.";

/** Asks the main process, which holds the library. Elsewhere there is none. */
export async function askUserPresets<Value>(
  ask: (bridge: UserPresetBridge) => Promise<UserPresetResult<Value>>,
): Promise<UserPresetResult<Value>> {
  const bridge = desktopBridge()?.userPresets;
  if (!bridge) return { ok: false, code: "UNSUPPORTED_DEVICE", message: "User presets require the desktop app." };
  const result = await ask(bridge);
  // Recognised by its exact text, so the shared constant must stay equal to what the bridge
  // answers. The code is kept and only the message is replaced.
  const isTooLarge = !result.ok && result.message === SAMPLE_TOO_LARGE_MESSAGE;
  return isTooLarge ? { ...result, message: LARGE_SAMPLE } : result;
}

export const listUserPresets = () => askUserPresets(({ list }) => list(USER_PRESET_DEVICE_KIND));

/*
 * Reads and stores the audio device preferences, passing them through `resolveAudioIoPreferences`
 * in both directions. A change opens the device first, if it must, and is stored only afterwards.
 */
import { type AudioIoPreferences, resolveAudioIoPreferences } from "@corvane/agent";
import { createLazyPreferenceStore } from "../userPreferences/preferenceStore.ts";

const KEY = "preferences";

export const getAudioIoStore = createLazyPreferenceStore({ name: "audio-io", fallbackDirName: "ravo-audio-io" });

export async function getAudioIoPreferences(): Promise<AudioIoPreferences> {
  return resolveAudioIoPreferences((await getAudioIoStore()).get(KEY));
}

export async function setAudioIoPreferences(preferences: unknown): Promise<AudioIoPreferences> {
  // Takes unknown input, and returns what was really stored, which may differ from what was
  // passed.
  const resolved = resolveAudioIoPreferences(preferences);
  (await getAudioIoStore()).set(KEY, resolved);
  return resolved;
}

/** Opens the device anew where the change needs it. What can't be opened isn't stored. */
export async function changeAudioIoPreferences(
  patch: Partial<AudioIoPreferences>,
  openDevice: (
    device: Pick<AudioIoPreferences, "bufferFrames" | "sampleRate"> & { deviceId: string | null },
  ) => Promise<unknown>,
): Promise<AudioIoPreferences> {
  const stored = await getAudioIoPreferences();
  const { outputDeviceId: deviceId, bufferFrames, sampleRate } = resolveAudioIoPreferences({ ...stored, ...patch });
  // Compares resolved values, so a patch that repeats the stored buffer size, or touches none of
  // these three fields, doesn't reopen the device.
  const isSameDevice =
    deviceId === stored.outputDeviceId && bufferFrames === stored.bufferFrames && sampleRate === stored.sampleRate;
  // A rejection ends the change here, with the old preferences still stored.
  if (!isSameDevice) await openDevice({ deviceId, bufferFrames, sampleRate });
  // Something else may have been changed while the device opened.
  return setAudioIoPreferences({ ...(await getAudioIoPreferences()), ...patch });
}

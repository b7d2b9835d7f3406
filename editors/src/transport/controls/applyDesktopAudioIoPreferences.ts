/*
 * Saves changed audio settings. If the sample rate or output device differs, it stops a playing
 * song before saving and has the output configured anew afterwards.
 */
import type { AudioIoPreferences } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { saveAudioIoPreferences, transportStore } from "@corvane/playback/host";
import { refreshPlaybackOutputConfiguration } from "@corvane/playback/player";
import { stopTransportPlayback } from "../commands/sharedTransport.ts";

/** Answers what is saved then, or null when it couldn't be. The song doesn't go on through another output. */
export async function applyDesktopAudioIoPreferences(
  patch: Partial<AudioIoPreferences>,
  current: AudioIoPreferences,
): Promise<AudioIoPreferences | null> {
  // What the patch leaves out counts as unchanged.
  const { sampleRate = current.sampleRate, outputDeviceId = current.outputDeviceId } = patch;
  const isOtherOutput = sampleRate !== current.sampleRate || outputDeviceId !== current.outputDeviceId;
  if (isOtherOutput && transportStore.getState().isPlaying) await stopTransportPlayback();
  const saved = await saveAudioIoPreferences(patch);
  // A failed refresh is only logged, since the settings are saved by then and are still answered.
  if (saved && isOtherOutput && !(await refreshPlaybackOutputConfiguration())) {
    pageLogger.warn("[applyDesktopAudioIoPreferences] output configuration refresh failed");
  }
  return saved;
}

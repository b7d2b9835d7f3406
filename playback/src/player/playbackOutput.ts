import { clampNumber, isFiniteNumber } from "@corvane/sound-catalog";
import type { UtilityToneRequest } from "../bridge/index.ts";
import { audioClockNow } from "../host/index.ts";
import { session } from "./engineSession.ts";
import { serializePlaybackWork } from "./serialWork.ts";

export const DEFAULT_TONE_GROUP = "utility-tone:default";
export const COUNT_IN_TONE_GROUP = "utility-tone:transport-count-in";

/** Stops the song. What hands play goes on. */
export function stopPlaybackSession(): void {
  session.refusal = null;
  session.bridge?.onPlaybackStop((isClean) => {
    if (isClean) session.isMonitorPathCold = false;
  });
}

export const waitForPlaybackStopCleanup = async (): Promise<void> => session.bridge?.awaitStopCleanup();

/** After the user has chosen another sound card or rate. */
export async function refreshPlaybackOutputConfiguration(): Promise<boolean> {
  if (!session.bridge) return true;
  return serializePlaybackWork(async () => {
    const { bridge } = session;
    if (!bridge) return true;
    const isRefreshed = await bridge.refreshOutputConfiguration();
    session.wiredInstruments = null;
    session.hasWiredTracks = false;
    session.monitorGeneration += 1;
    // Not awaited: the plan that it asks for is built when this has ended.
    void bridge.requestPlaybackAudio({ reason: "output-device", instrumentTrackIds: [] });
    return isRefreshed;
  });
}

/** A click. Ends with false when it can't be heard. */
export async function scheduleUtilityTone({
  frequencyHz,
  gain,
  durationSeconds,
  startTimeSeconds,
  scheduleGroupId = DEFAULT_TONE_GROUP,
}: Partial<UtilityToneRequest>): Promise<boolean> {
  const loudness = clampNumber(gain, 0, 1, 0);
  if (loudness === 0 || !session.bridge) return false;
  return session.bridge.scheduleUtilitySyntheticTone({
    frequencyHz: clampNumber(frequencyHz, 20, 12_000, 440),
    gain: loudness,
    durationSeconds: clampNumber(durationSeconds, 0.005, Number.MAX_VALUE, 0.05),
    startTimeSeconds: isFiniteNumber(startTimeSeconds) ? startTimeSeconds : audioClockNow(),
    scheduleGroupId,
  });
}

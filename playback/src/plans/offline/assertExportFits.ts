/*
 * Refuses an export that would be too long for one file, with a message that a musician can act
 * on. The limits themselves are tested by the engine's own assertion; when that throws, the
 * longest possible duration is worked out from the size estimate and put into the message. One
 * entry takes just the song's seconds and assumes stereo and the default tail, the other takes the
 * complete output.
 */
import {
  assertSidecarOfflineOutputWithinLimits,
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  EXPORT_SAMPLE_RATES,
  estimateSidecarOfflineOutputBytes,
  exportSampleRateLabel,
  SIDECAR_OFFLINE_MAX_DURATION_SECONDS,
  SIDECAR_OFFLINE_MAX_OUTPUT_BYTES,
  SIDECAR_OFFLINE_MAX_TAIL_SECONDS,
  type SidecarOfflineOutputSize,
  type SidecarOfflineTailPolicy,
} from "@corvane/agent";
import { formatDurationText } from "@corvane/agent-contracts";
import { SongTooLargeError } from "../build/planLimits.ts";
import { SHORTEST_RENDER_SECONDS } from "./renderDuration.ts";

export const DEFAULT_EXPORT_TAIL: SidecarOfflineTailPolicy = Object.freeze({
  mode: "effect_tail",
  maxTailSeconds: SIDECAR_OFFLINE_MAX_TAIL_SECONDS,
});

/** For whoever knows how long the song is before it is made ready, which takes a while. */
export function assertSongFits(
  songSeconds: number,
  sampleRate: number = DEFAULT_EXPORT_AUDIO_SETTINGS.sampleRate,
): void {
  // A very short song is rendered longer than it is, so it is measured at the length that it will
  // get.
  const durationSeconds = Math.max(SHORTEST_RENDER_SECONDS, songSeconds);
  assertExportFits({ durationSeconds, sampleRate, channels: 2, tailPolicy: DEFAULT_EXPORT_TAIL });
}

/** The engine says only for developers that a song is too long for one file. */
export function assertExportFits(output: SidecarOfflineOutputSize): void {
  const { durationSeconds, sampleRate } = output;
  try {
    assertSidecarOfflineOutputWithinLimits(output);
  } catch (cause) {
    // Zero, a negative number or NaN isn't a song that is too long, so the engine's error goes on
    // unchanged.
    if (!(durationSeconds > 0)) throw cause;
    const longest = longestSeconds(output);
    // Takes the last listed rate at which the song fits. At 96 kHz, six minutes lead to 88.2 kHz
    // and ten minutes to 48 kHz.
    const fitting = EXPORT_SAMPLE_RATES.findLast(
      (rate) => durationSeconds <= longestSeconds({ ...output, sampleRate: rate }),
    );
    // The rate is named when the file's size sets the limit. At the limit of time, another rate
    // wouldn't help.
    const limit =
      longest < SIDECAR_OFFLINE_MAX_DURATION_SECONDS
        ? `at ${exportSampleRateLabel(sampleRate)} an export can last ${formatDurationText(longest)}`
        : `an export can last ${formatDurationText(longest)}`;
    const remedy = fitting
      ? `It fits at ${exportSampleRateLabel(fitting)}.`
      : "Shorten it, or duplicate the project and keep one part in each, moved to its start.";
    throw new SongTooLargeError(`This song lasts ${formatDurationText(durationSeconds)}, and ${limit}. ${remedy}`, {
      cause,
    });
  }
}

/**
 * Treats the size as a straight line: the estimate for zero seconds is what the tail takes, and
 * one second more shows the bytes per second. What remains of the limit after the tail, divided by
 * that, is the longest song, rounded down to stay within it.
 */
function longestSeconds(output: SidecarOfflineOutputSize): number {
  const [tailBytes, withSecond] = [0, 1].map((durationSeconds) =>
    estimateSidecarOfflineOutputBytes({ ...output, durationSeconds }),
  ) as [number, number];
  const seconds = (SIDECAR_OFFLINE_MAX_OUTPUT_BYTES - tailBytes) / (withSecond - tailBytes);
  return Math.min(SIDECAR_OFFLINE_MAX_DURATION_SECONDS, Math.floor(seconds));
}

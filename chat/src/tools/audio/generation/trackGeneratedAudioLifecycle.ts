/*
 * Checks a lifecycle event against its schema and hands it to telemetry. An event that does not
 * parse and a tracker that throws both end as a debug message, so callers need no catch.
 */
import { type GeneratedAudioLifecycleMetadata, generatedAudioLifecycleMetadataSchema } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { telemetryTracker } from "@corvane/page/telemetry";

/** Never fails: no sound is lost for a count. */
export function trackGeneratedAudioLifecycle(projectId: string, metadata: GeneratedAudioLifecycleMetadata): void {
  try {
    const checked = generatedAudioLifecycleMetadataSchema.parse(metadata);
    telemetryTracker.track("generated_audio_lifecycle", projectId, checked);
  } catch (error) {
    pageLogger.debug("[GeneratedAudio] A lifecycle event was not tracked", error);
  }
}

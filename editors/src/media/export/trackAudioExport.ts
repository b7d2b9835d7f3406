/*
 * Reports an export of sound to telemetry, with its kind, encoding, track count and length taken
 * from the request; other actions and repeated requests leave before anything is sent.
 */
import {
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  exportEncodingFromSettings,
  type MediaExportRequest,
  type MediaExportSummary,
} from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { telemetryTracker } from "@corvane/page/telemetry";
import { pickDefined } from "@corvane/sound-catalog";

/** Counts each export of sound once, however often it is asked for. */
export function trackAudioExport(request: MediaExportRequest, { idempotent, replayed }: MediaExportSummary): void {
  const { action, projectId, projectName, bounce, mixPlan, stemPlans = [], encoding } = request;
  const isSound = action === "export_mix" || action === "export_stems";
  if (!isSound || idempotent || replayed) return;
  const plans = [...(mixPlan ? [mixPlan] : []), ...stemPlans.map(({ plan }) => plan)];
  // The longest plan counts, since stems sound together and not in a row: 8 and 12 seconds give
  // 12. The leading 0 covers a request without plans, for which Math.max would return -Infinity; a
  // length of 0 is then left out of the event.
  const durationSeconds = Math.max(0, ...plans.map((plan) => plan.durationSeconds));
  const stemCount = action === "export_stems" ? stemPlans.length : undefined;
  const fullMix = action === "export_stems" ? "stems" : "mix";
  try {
    telemetryTracker.track("audio_export", projectId, {
      kind: bounce ? "stem" : fullMix,
      ...(encoding ?? exportEncodingFromSettings(DEFAULT_EXPORT_AUDIO_SETTINGS)),
      ...pickDefined({
        trackCount: bounce ? 1 : stemCount,
        durationSeconds: durationSeconds || undefined,
        projectName,
      }),
    });
  } catch (error) {
    pageLogger.debug("[mediaExport] The export was not counted", error);
  }
}

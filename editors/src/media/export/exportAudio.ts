/*
 * Turns the whole song, its stems or one track alone into exported audio and reports the result as
 * an outcome. The entry points differ just in the action, the tracks that count and the render
 * plans they build. `exportAudio` puts the holds and the cleanup around at most two runs of
 * `attemptExport`, which does the work. An attempt lets the project settle, holds the others'
 * changes, and only then reads the working generation that readiness, plans and the final request
 * all carry. Read before the settling, that generation could already be outdated.
 */
import {
  type ExportAudioSettings,
  exportEncodingFromSettings,
  listExportableStemTrackIds,
  type MediaExportRequest,
  type MediaExportSummary,
  validateExportReadinessBinding,
} from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";
import { holdWindow } from "@corvane/page/desktop";
import { messageOf, pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { getWorkingGeneration, listProjectClips, listTrackSources } from "@corvane/page/project/read";
import { holdOthersChanges } from "@corvane/page/project/sync";
import { assertSongFits } from "@corvane/playback/plans";
import { normalizeAudioProjectTempo } from "@corvane/project-ops";
import { waitForAskedInstruments } from "../../transport/index.ts";
import { assessAudioExportReadiness, explainUnusableSounds } from "./assessAudioExportReadiness.ts";
import {
  EXPORT_UNAVAILABLE_MESSAGE,
  exportKindForAction,
  exportRemedy,
  getMediaExportBridge,
  onExportCommitting,
  PROJECT_CHANGED_MESSAGE,
  runMediaExport,
} from "./mediaExportClient.ts";
import {
  buildMixRenderPlan,
  buildStemRenderPlans,
  buildTrackRenderPlan,
  emptyTrackMessage,
  openProjectPort,
  type RenderPlanRequest,
} from "./renderPlans.ts";
import { settleProject } from "./settleProject.ts";

export type ExportOutcome =
  | { readonly status: "success"; readonly export: MediaExportSummary; readonly exportId: string }
  | { readonly status: "cancelled" }
  | { readonly status: "failure"; readonly message: string; readonly export?: MediaExportSummary };

interface AudioExport extends Pick<MediaExportRequest, "bounce"> {
  readonly action: "export_mix" | "export_stems";
  readonly settings?: ExportAudioSettings;
  /** What the others lack doesn't matter. Without it, all tracks count. */
  readonly listTrackIds?: () => readonly string[];
  /**
   * Gives either a mix plan or stem plans. They are spread into the request for `runMediaExport`
   * as they are.
   */
  buildPlans(request: RenderPlanRequest): Promise<Pick<MediaExportRequest, "mixPlan" | "stemPlans">>;
}

/** All tracks, as they sound together. Never fails: whatever goes wrong is an outcome. */
export const runMixExport = (settings?: ExportAudioSettings): Promise<ExportOutcome> =>
  exportAudio({
    action: "export_mix",
    settings,
    buildPlans: async (request) => ({ mixPlan: await buildMixRenderPlan(openProjectPort, request) }),
  });

/** A file for each track that has something to be heard. */
export const runStemsExport = (settings?: ExportAudioSettings): Promise<ExportOutcome> =>
  exportAudio({
    action: "export_stems",
    settings,
    // Asked anew at each use, since the settling in between can change which tracks have something
    // to be heard.
    listTrackIds() {
      const view = getWorkingAppView();
      return listExportableStemTrackIds({ tracks: listTrackSources(view), clips: listProjectClips(view) });
    },
    buildPlans: async (request) => ({ stemPlans: await buildStemRenderPlans(openProjectPort, request) }),
  });

/** One track alone. */
export async function runTrackBounceExport(wantedId: string, settings?: ExportAudioSettings): Promise<ExportOutcome> {
  const trackId = wantedId.trim();
  if (!trackId) return { status: "failure", message: "Track is not in the current project" };
  // An unknown track or a blank name gives no text here, and the bounce then goes without the
  // `trackName` key.
  const trackName = getWorkingAppView().entities.tracks.get(trackId)?.name.trim();
  return exportAudio({
    action: "export_mix",
    settings,
    bounce: { trackId, ...(trackName && { trackName }) },
    listTrackIds: () => [trackId],
    buildPlans: async (request) => ({ mixPlan: await buildTrackRenderPlan(openProjectPort, { ...request, trackId }) }),
  });
}

async function exportAudio(request: AudioExport): Promise<ExportOutcome> {
  // Turns true once the export begins to commit. From then on a changed project is reported
  // instead of tried again, so nobody is asked twice for a place.
  let isPlaceChosen = false;
  const stopListening = onExportCommitting(() => {
    isPlaceChosen = true;
  });
  const releases = [holdWindow("file")];
  // Until the end, and not anew for each attempt: what others have changed in between would be in the file.
  const holdOthers = (projectId: string) => releases.push(holdOthersChanges(projectId));
  try {
    const outcome = await attemptExport(request, holdOthers);
    // Only this one failure leads to another attempt. The second outcome is final, even if the
    // project has changed once more. It is awaited inside the `try`, or the holds would be
    // released while it still runs.
    const hasChanged = outcome.status === "failure" && outcome.message === PROJECT_CHANGED_MESSAGE;
    // An edit has come between. As long as nobody has said where to, nobody has to hear of it.
    return hasChanged && !isPlaceChosen ? await attemptExport(request, holdOthers) : outcome;
  } finally {
    for (const release of releases) release();
    stopListening();
  }
}

async function attemptExport(
  { action, settings, bounce, listTrackIds, buildPlans }: AudioExport,
  holdOthers: (projectId: string) => void,
): Promise<ExportOutcome> {
  if (!getMediaExportBridge()) return exportFailure(EXPORT_UNAVAILABLE_MESSAGE);
  const { projectId } = getWorkingAppView();
  if (!projectId) return exportFailure("No project is open for export");
  const encoding = settings && exportEncodingFromSettings(settings);
  const kind = exportKindForAction(action);
  // Names the step under way. It moves along with the code below, so that the `catch` can log
  // which step broke and has a text to fall back on.
  let unexplained = "Failed to stop playback before export";
  try {
    // Done before the settling, so a song that is too long is refused without waiting for
    // instruments. Without settings the sample rate is left undefined.
    assertSongFits(playedSeconds(getWorkingAppView(), listTrackIds?.()), encoding?.sampleRate);
    await settleProject(() => waitForAskedInstruments(listTrackIds?.()));
    holdOthers(projectId);
    // Read again, because the view from before the settling may lack what was finished during it.
    const view = getWorkingAppView();
    const workingGeneration = getWorkingGeneration(view);
    const projectName = view.projectName?.trim();

    unexplained = "Export readiness check failed";
    const readiness = await assessAudioExportReadiness(kind, listTrackIds?.());
    const [blocker] = validateExportReadinessBinding({
      readiness,
      expectedProjectId: projectId,
      expectedWorkingGeneration: workingGeneration,
      expectedKind: kind,
    });
    // The readiness of a bounce knows that track alone, and would call all of the song empty.
    if (bounce && blocker?.code === "EMPTY_ARRANGEMENT") return exportFailure(emptyTrackMessage(bounce));
    if (blocker || !readiness.ready) {
      // The sounds are explained only if the blocker's text names the first missing one. Any other
      // blocker keeps its own message, and a readiness that is not ready but has no blocker gets
      // the general text.
      const [assetId] = readiness.missingAssetIds;
      const isAboutSound = assetId !== undefined && blocker?.message.includes(assetId);
      return exportFailure(
        isAboutSound
          ? await explainUnusableSounds(view, readiness.missingAssetIds)
          : (blocker?.message ?? "Export is not ready"),
      );
    }

    unexplained = "Failed to prepare export";
    const plans = await buildPlans({ projectId, workingGeneration, sampleRate: encoding?.sampleRate });

    unexplained = "Export failed";
    // Handed back as `exportId` on success, which lets the caller refer to this very export.
    const requestId = crypto.randomUUID();
    const outcome = await runMediaExport({
      action,
      projectId,
      workingGeneration,
      readiness,
      requestId,
      clientOpId: crypto.randomUUID(),
      ...(projectName && { projectName }),
      ...(bounce && { bounce }),
      ...(encoding && { encoding }),
      ...plans,
    });
    // Cancelling arrives as a failure with a code. It gets a status of its own here, ahead of the
    // other failures, so that it isn't shown as an error.
    if (outcome.status === "failure" && outcome.code === "cancelled") return { status: "cancelled" };
    if (outcome.status === "failure" && outcome.missingAssetIds?.length) {
      return exportFailure(await explainUnusableSounds(view, outcome.missingAssetIds));
    }
    return outcome.status === "success" ? { ...outcome, exportId: requestId } : outcome;
  } catch (error) {
    pageLogger.error(`[export] ${unexplained}`, error);
    return exportFailure(messageOf(error, unexplained));
  }
}

/** To the end of the last clip. */
function playedSeconds(view: AppView, trackIds?: readonly string[]): number {
  // No list lets the clips of all tracks through, while an empty list lets none through.
  const clips = listProjectClips(view).filter(({ trackId }) => trackIds?.includes(trackId) ?? true);
  // The end that lies furthest back counts, not the last clip in the list: clips at beats 0 to 16
  // and 8 to 12 give 16. Without clips it is 0. At a normalized tempo of 120, 16 beats make 8
  // seconds.
  const beats = clips.reduce((end, { startBeat, lengthBeats }) => Math.max(end, startBeat + lengthBeats), 0);
  return (beats * 60) / normalizeAudioProjectTempo(view.activeCompositionSettings.tempo);
}

const exportFailure = (message: string): ExportOutcome => ({ status: "failure", message: exportRemedy(message) });

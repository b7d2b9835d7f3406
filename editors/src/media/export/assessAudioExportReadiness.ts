import { type ExportKind, type ExportReadiness, evaluateExportReadiness } from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";
import { getLocalProjectBridge, getWorkingAppView } from "@corvane/page/project/core";
import {
  assetPlayability,
  getWorkingGeneration,
  listProjectAssetReferences,
  listProjectClips,
  listTrackSources,
} from "@corvane/page/project/read";
import { exportEngineState, transportStore } from "@corvane/playback/host";
import { discoverTrackInstrumentAssets } from "@corvane/project-ops";

/** Whether the open project can be exported as the store has it now. Without track ids, all tracks count. */
export async function assessAudioExportReadiness(
  kind: ExportKind,
  trackIds?: readonly string[],
): Promise<ExportReadiness> {
  const assets = await listProjectAssetReferences();
  const view = getWorkingAppView();
  const { playbackReadiness, audioEngineHealth } = transportStore.getState();
  const { engineReady, engineDetail } = exportEngineState(playbackReadiness, audioEngineHealth);
  const isExported = (trackId: string) => !trackIds || trackIds.includes(trackId);
  return evaluateExportReadiness({
    projectId: view.projectId,
    workingGeneration: getWorkingGeneration(view),
    query: { kind },
    engineReady,
    // Anything else that is known of the engine doesn't tell the user why it can't export.
    engineDetail: audioEngineHealth?.tone === "error" ? engineDetail : undefined,
    clips: listProjectClips(view).filter(({ trackId }) => isExported(trackId)),
    tracks: listTrackSources(view)
      .filter(({ id }) => isExported(id))
      // Who bounces a muted track asks for its sound.
      .map((track) => ({ ...track, muted: track.muted && !trackIds })),
    assets: assets.map(({ localState = "missing", ...asset }) => ({ ...asset, localState })),
  });
}

/** For the user, who knows the clip or the track that plays the sound, and not its id. */
export async function explainUnusableSound(view: AppView, assetId: string): Promise<string> {
  const clip = listProjectClips(view).find(({ asset }) => asset?.assetId === assetId);
  const track = [...view.entities.tracks.values()].find(({ id, instrumentSource }) =>
    discoverTrackInstrumentAssets(id, instrumentSource).some(({ asset }) => asset.assetId === assetId),
  );
  const sound = clip ? `The sound of “${clip.name}”` : track ? `A sample of “${track.name}”` : "One of the sounds";
  const asset = await getLocalProjectBridge()
    ?.getProjectAsset(view.projectId, assetId)
    .catch(() => null);
  if (assetPlayability(asset) === "pending") {
    return `${sound} isn't on this computer yet. It comes by itself while you are online: please export again then.`;
  }
  // All else can be saved, such as from a failing disk.
  const wayAround = "The rest can be exported: delete what plays it, export, and undo the deletion.";
  const wayBack = "Importing the file again brings the sound back.";
  return `${sound} can't be exported: its file is missing or damaged. ${wayAround} ${wayBack}`;
}

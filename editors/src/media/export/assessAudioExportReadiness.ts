import { type ExportKind, type ExportReadiness, evaluateExportReadiness } from "@corvane/agent";
import { getWorkingAppView } from "@corvane/page/project/core";
import {
  getWorkingGeneration,
  listProjectAssetReferences,
  listProjectClips,
  listTrackSources,
} from "@corvane/page/project/read";
import { exportEngineState, transportStore } from "@corvane/playback/host";

/** Whether the open project can be exported as the store has it now. Without track ids, all tracks count. */
export async function assessAudioExportReadiness(
  kind: ExportKind,
  trackIds?: readonly string[],
): Promise<ExportReadiness> {
  const assets = await listProjectAssetReferences();
  const view = getWorkingAppView();
  const { playbackReadiness, audioEngineHealth } = transportStore.getState();
  const isExported = (trackId: string) => !trackIds || trackIds.includes(trackId);
  return evaluateExportReadiness({
    projectId: view.projectId,
    workingGeneration: getWorkingGeneration(view),
    query: { kind },
    ...exportEngineState(playbackReadiness, audioEngineHealth),
    clips: listProjectClips(view).filter(({ trackId }) => isExported(trackId)),
    tracks: listTrackSources(view).filter(({ id }) => isExported(id)),
    assets: assets.map(({ localState = "missing", ...asset }) => ({ ...asset, localState })),
  });
}

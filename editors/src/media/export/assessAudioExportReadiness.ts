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

/** For the user, who knows the clips and tracks that play the sounds, and not their ids. */
export async function explainUnusableSounds(view: AppView, assetIds: readonly string[]): Promise<string> {
  const bridge = getLocalProjectBridge();
  const sounds = await Promise.all(
    assetIds.map(async (assetId) => {
      const asset = await bridge?.getProjectAsset(view.projectId, assetId).catch(() => null);
      return { name: nameSound(view, assetId), isComing: assetPlayability(asset) === "pending" };
    }),
  );
  const { lost = [], coming = [] } = Object.groupBy(sounds, ({ isComing }) => (isComing ? "coming" : "lost"));
  return [lostText(listNames(lost)), comingText(listNames(coming))].filter(Boolean).join(" ");
}

function nameSound(view: AppView, assetId: string): string {
  const clip = listProjectClips(view).find(({ asset }) => asset?.assetId === assetId);
  if (clip) return `the sound of “${clip.name}”`;
  const track = [...view.entities.tracks.values()].find(({ id, instrumentSource }) =>
    discoverTrackInstrumentAssets(id, instrumentSource).some(({ asset }) => asset.assetId === assetId),
  );
  return track ? `a sample of “${track.name}”` : "one of the sounds";
}

const naturalOrder = new Intl.Collator("en", { numeric: true });

const listNames = (sounds: readonly { readonly name: string }[]): readonly string[] =>
  [...new Set(sounds.map(({ name }) => name))].sort(naturalOrder.compare);

/** The names come last: there may be many, and the agent only reads how a long text begins. */
function explain(names: readonly string[], one: string, several: string): string {
  const [name] = names;
  if (!name) return "";
  if (names.length === 1) return `${name.charAt(0).toUpperCase()}${name.slice(1)} ${one}`;
  return `Some sounds ${several} These are ${new Intl.ListFormat("en").format(names)}.`;
}

// All else can be saved, such as from a failing disk.
const lostText = (names: readonly string[]): string =>
  explain(
    names,
    "can't be exported: its file is missing or damaged. The rest can be exported: delete what plays it, export, and undo the deletion. Or import the file again.",
    "can't be exported: their files are missing or damaged. The rest can be exported: delete what plays them, export, and undo the deletion. Or import the files again.",
  );

const comingText = (names: readonly string[]): string =>
  explain(
    names,
    "isn't on this computer yet. It comes by itself while you are online: please export again then.",
    "aren't on this computer yet. They come by themselves while you are online: please export again then.",
  );

import type { AppView } from "@corvane/page/appState";
import { listProjectClips } from "@corvane/page/project/read";
import { discoverTrackInstrumentAssets } from "@corvane/project-ops";

/** For the user, who knows the clip or the track that plays the sound, and not its id. */
export function unusableSoundMessage(view: AppView, assetId: string): string {
  const clip = listProjectClips(view).find(({ asset }) => asset?.assetId === assetId);
  const track = [...view.entities.tracks.values()].find(({ id, instrumentSource }) =>
    discoverTrackInstrumentAssets(id, instrumentSource).some(({ asset }) => asset.assetId === assetId),
  );
  const sound = clip ? `The sound of “${clip.name}”` : track ? `A sample of “${track.name}”` : "One of the sounds";
  return `${sound} can't be exported: its file is missing or damaged.`;
}

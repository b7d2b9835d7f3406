import type { CommandSurface } from "@corvane/agent";
import type { AppView, shellStore } from "@corvane/page/appState";
import { isAudioTrack } from "@corvane/project-ops";

type Selection = Pick<AppView, "activeClipId" | "trackId" | "lists" | "entities">;
type ShownPanel = Pick<ReturnType<typeof shellStore.getState>, "clipViewVisible" | "detailPanelVisible">;

/**
 * While the piano roll only asks for a clip, the keys are the arrangement's: there they choose one. So are those pressed in
 * the editor of a sound, which is its clip as a whole, and all while no notes are shown: what the user sees as chosen is in
 * the arrangement.
 */
export function editorForKeys(
  focused: CommandSurface,
  { activeClipId, trackId, lists, entities }: Selection,
  { clipViewVisible, detailPanelVisible }: ShownPanel,
): CommandSurface {
  const hasClips = (lists.clipsByTrack.get(trackId) ?? []).length > 0;
  const track = entities.tracks.get(trackId);
  const hasNotes = clipViewVisible && detailPanelVisible && !(track && isAudioTrack(track));
  return !hasNotes || (activeClipId === null && hasClips) ? "arrangement" : focused;
}

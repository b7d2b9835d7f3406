import type { CommandSurface } from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";

/** While the piano roll only asks for a clip, the keys are the arrangement's: there they choose one. */
export function editorForKeys(
  focused: CommandSurface,
  { activeClipId, trackId, lists }: Pick<AppView, "activeClipId" | "trackId" | "lists">,
): CommandSurface {
  const hasClips = (lists.clipsByTrack.get(trackId) ?? []).length > 0;
  return activeClipId === null && hasClips ? "arrangement" : focused;
}

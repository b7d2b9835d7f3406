import { shellStore } from "@corvane/page/appState";
import { editingStore } from "../pianoRoll/model/selection/editingSlice.ts";

/**
 * From now on the keys mean the arrangement: its tracks, or what lies in their lanes. Notes that went on being shown as
 * selected would seem to be what Delete takes, and not their whole clip.
 */
export function takeKeys(area: "arrangement" | "tracks"): void {
  const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
  setWorkspaceFocusTarget("arrangement");
  setSelectedContextArea(area);
  editingStore.getState().clearSelection();
}

import { shellStore } from "@corvane/page/appState";

/** From now on the keys mean the arrangement: its tracks, or what lies in their lanes. */
export function takeKeys(area: "arrangement" | "tracks"): void {
  const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
  setWorkspaceFocusTarget("arrangement");
  setSelectedContextArea(area);
}

// What the keys do with notes while the arrangement has them.

import { getAppView, shellStore } from "@corvane/page/appState";
import { listTrackClips } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import { flushSync } from "react-dom";
import { readSelectedNotes } from "../model/selection/noteSelectionState.ts";
import type { NoteCommands } from "./usePianoRollEditingBridge.ts";

interface ShownRoll extends Pick<NoteCommands, "paste" | "selectAll"> {
  /** From now on, the keys are for its notes. */
  takeKeys(): void;
}

export const shownRoll = createCurrentValue<ShownRoll>();

/** Into the chosen clip, whose notes are shown from then on. On a new track, they make its first one. */
export async function pasteNotesInto(clipId: string | null): Promise<void> {
  const clip = getAppView().entities.clips.get(clipId ?? "");
  if (!clip && !isNewTrackOpen()) {
    throw new Error("Notes were copied last. Choose the clip that they are to go into.");
  }
  if (clip?.audioState) throw new Error("Notes can't go into a recording. Choose a clip with notes for them.");
  if (!shownRoll.current()) flushSync(() => shellStore.getState().showDetailView("clip"));
  const roll = shownRoll.current();
  roll?.takeKeys();
  await roll?.paste();
}

function isNewTrackOpen(): boolean {
  const view = getAppView();
  const track = view.entities.tracks.get(view.trackId ?? "");
  return track !== undefined && track.trackKind !== "audio" && listTrackClips(view, track.id).length === 0;
}

/** There is nothing else that could be selected all together. */
export function selectShownNotes(): "pass" | undefined {
  const roll = shownRoll.current();
  if (!roll || getAppView().activeClipId === null) return "pass";
  roll.takeKeys();
  roll.selectAll();
  return undefined;
}

/** Whoever has selected notes, and then shows the devices or the mixer in their place, doesn't mean their whole clip. */
export function requireNoHiddenNotes(): void {
  const areMeant = shellStore.getState().workspaceFocusTarget === "piano-roll" && readSelectedNotes().notes.length > 0;
  if (areMeant)
    throw new Error("The selected notes aren't shown. Show the clip for them, or click it to mean all of it.");
}

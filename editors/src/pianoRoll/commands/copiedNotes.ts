import { type CopiedClip, getAppView } from "@corvane/page/appState";
import type { Notes } from "../model/gestures/rollView.ts";
import { type NoteOrigin, readSelectedNotes, shownNoteOrigin } from "../model/selection/noteSelectionState.ts";

export interface CopiedNotes {
  readonly notes: Notes;
  /** Where they come from. */
  readonly origin: NoteOrigin | null;
}

interface Copy extends CopiedNotes {
  /** The copied clip that was there before them: as long as it is the same, they were copied last. */
  readonly clipBefore: CopiedClip | null;
}

/** It outlives the piano roll, which goes with every look at the devices or the mixer. */
let copy: Copy | null = null;

/** False when none is selected: what was copied before stays. */
export function copySelectedNotes(): boolean {
  const { notes } = readSelectedNotes();
  if (notes.length === 0) return false;
  copy = { notes, origin: shownNoteOrigin(), clipBefore: getAppView().arrangementClipboard };
  return true;
}

/** Null when a clip was copied since, which is what is meant then. */
export const readCopiedNotes = (): CopiedNotes | null =>
  copy?.clipBefore === getAppView().arrangementClipboard ? copy : null;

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

const readLastCopy = () => readCopiedNotes() ?? getAppView().arrangementClipboard;

/** What had been copied when somebody tried to copy something else, and nothing was chosen. */
let passedOver: ReturnType<typeof readLastCopy> = null;

export function noteFailedCopy(): void {
  passedOver = readLastCopy();
}

export const FAILED_COPY_MESSAGE = "Nothing was copied last. Paste once more for what was copied before that.";

/** True once after a copy that failed: the paste behind it is meant for something else than what it would bring. */
export function takeFailedCopy(): boolean {
  const isFailed = passedOver !== null && passedOver === readLastCopy();
  passedOver = null;
  return isFailed;
}

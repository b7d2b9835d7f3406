import { type CopiedClip, getAppView } from "@corvane/page/appState";

interface CopiedNotes {
  readonly paste: () => Promise<void>;
  /** The copied clip that was there before them: as long as it is the same, they were copied last. */
  readonly clipBefore: CopiedClip | null;
}

let copiedNotes: CopiedNotes | null = null;

/** What pastes the notes is there as long as the piano roll that has copied them. */
export function offerCopiedNotes(paste: CopiedNotes["paste"]): void {
  copiedNotes = { paste, clipBefore: getAppView().arrangementClipboard };
}

export function withdrawCopiedNotes(paste: CopiedNotes["paste"]): void {
  if (copiedNotes?.paste === paste) copiedNotes = null;
}

/** Into the clip that is shown. Null when a clip was copied since, which is what is meant then. */
export const findNotesToPaste = (): CopiedNotes["paste"] | null =>
  copiedNotes?.clipBefore === getAppView().arrangementClipboard ? (copiedNotes?.paste ?? null) : null;

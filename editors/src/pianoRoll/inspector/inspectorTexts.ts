/*
 * Chooses the inspector's wording from the counts and the edit mode. The functions are pure and
 * test their cases in a fixed order, where the first match wins.
 */
import { CLIP_VIEW_MESSAGE } from "../interaction/strokes/useToolNotes.ts";
import { gridLabel } from "./noteFieldText.ts";

interface InspectedNotes {
  readonly selectedCount: number;
  /** All notes of the clip. */
  readonly noteCount: number;
  readonly isEditing: boolean;
}

interface InspectorHeader {
  readonly title: string;
  readonly subtitle: string;
  readonly hint: string;
}

export function describeInspectorHeader({ selectedCount, noteCount, isEditing }: InspectedNotes): InspectorHeader {
  // Comes before the counts, because a selection or an empty clip doesn't matter while nothing can
  // be edited.
  if (!isEditing) return { title: "Read only", subtitle: "Track view", hint: CLIP_VIEW_MESSAGE };
  if (selectedCount > 0) {
    const title = selectedCount === 1 ? "1 note" : `${selectedCount} notes`;
    return { title, subtitle: "Selection", hint: "Edits apply to selected notes" };
  }
  // Reached only without a selection, so a count of 0 selects the "empty" text and 5 gives "5 in
  // clip".
  if (noteCount === 0) {
    return { title: "No notes", subtitle: "Empty clip", hint: "Add or generate MIDI to begin editing" };
  }
  return {
    title: "No selection",
    subtitle: `${noteCount} in clip`,
    hint: "Select notes, or Quantize applies to all",
  };
}

/** Why an action can't be used, if so. */
export function noteActionDisabledReason(
  { selectedCount, noteCount, isEditing }: InspectedNotes,
  { needsSelection }: { readonly needsSelection: boolean },
): string | undefined {
  if (!isEditing) return CLIP_VIEW_MESSAGE;
  // With 0 of 5 notes selected, an action that needs a selection answers "Select notes first",
  // while one that doesn't answers undefined and stays usable.
  if (needsSelection) return selectedCount === 0 ? "Select notes first" : undefined;
  return noteCount === 0 ? "No notes in this clip" : undefined;
}

export function quantizeTitle(selectedCount: number, grid: number): string {
  // A grid of 0 has no size to name, so the title falls back to that of 1 beat.
  const to = gridLabel(grid > 0 ? grid : 1);
  if (selectedCount === 0) return `Quantize all notes to ${to}`;
  return `Quantize ${selectedCount} selected ${selectedCount === 1 ? "note" : "notes"} to ${to}`;
}

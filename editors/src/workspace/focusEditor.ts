import { shellStore } from "@corvane/page/appState";
import { hasFocusRing, isGoingByTab } from "@corvane/page/keyboard";

const EDITORS = {
  arrangement: ".arrangement-lanes",
  "piano-roll": '[data-detail-section="clip"] [data-editor-keys]',
} as const;

export const focusEditor = (editor: keyof typeof EDITORS, focusVisible = isGoingByTab()): void =>
  document.querySelector<HTMLElement>(EDITORS[editor])?.focus({ preventScroll: true, focusVisible });

/** Whether somebody has come to the clips or to the notes by keyboard, and sees the ring there. */
export const isRingInEditor = (): boolean =>
  document.activeElement?.matches(Object.values(EDITORS).join()) === true && hasFocusRing(document.activeElement);

/** The ring follows the keys from the notes to the clips, or back: Delete would take a whole clip from among its notes. */
export function takeRingAlong(): void {
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  if (isRingInEditor() && !areTracksMeant) focusEditor(workspaceFocusTarget, true);
}

/**
 * For who hasn't gone from the clips to the notes, but was led there. Only the ring shows that the keys mean these: their clip
 * is highlighted as before. Who has gone to a control with Tab, or types, stays there.
 */
export function showKeysOfNotes(): void {
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  const focused = document.activeElement;
  const isElsewhere = hasFocusRing(focused) && !focused!.closest(EDITORS.arrangement);
  if (!isElsewhere && !areTracksMeant && workspaceFocusTarget === "piano-roll") focusEditor("piano-roll", true);
}

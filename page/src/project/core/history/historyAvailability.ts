import { valuesEqual } from "@corvane/project-ops";
import { useSyncExternalStore } from "react";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { onProjectSessionChange } from "../projectSession.ts";
import { currentHistory, type HistoryEntry, type HistoryScope } from "./undoHistory.ts";

export interface HistoryAvailability {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** Whose notes have edits to undo or redo: editors undo what was done in them. */
  readonly undoScopes: readonly HistoryScope[];
  readonly redoScopes: readonly HistoryScope[];
}

const changed = createEventChannel("historyAvailability");
let availability = computeAvailability();

export const getHistoryAvailability = (): HistoryAvailability => availability;
export const onHistoryAvailability = changed.on;

export function useHistoryAvailability(): HistoryAvailability {
  return useSyncExternalStore(onHistoryAvailability, getHistoryAvailability);
}

export function publishHistoryAvailability(): void {
  recomputeHistoryAvailability();
  changed.emit();
}

export function recomputeHistoryAvailability(): void {
  const now = computeAvailability();
  // An undo publishes several times on its way, and each time the toolbars would render.
  if (!valuesEqual(availability, now)) availability = now;
}

onProjectSessionChange(publishHistoryAvailability);

function computeAvailability(): HistoryAvailability {
  const { undo = [], redo = [], waiting } = currentHistory() ?? {};
  // An undo that is still under way can be redone: who presses both quickly must not be left with only the first.
  const undoable = waiting?.redo ? [...undo, ...redo] : undo;
  const redoable = waiting?.undo ? [...redo, ...undo] : redo;
  return {
    canUndo: undoable.length > 0 || Boolean(waiting?.redo),
    canRedo: redoable.length > 0 || Boolean(waiting?.undo),
    undoScopes: noteScopes(undoable),
    redoScopes: noteScopes(redoable),
  };
}

function noteScopes(entries: readonly HistoryEntry[]): HistoryScope[] {
  return entries.flatMap(({ label, scope }) => (label === "note-edit" && scope ? [scope] : []));
}

/** Without a clip, only edits of the track's own notes count. */
export function historyScopeMatches(
  scopes: readonly HistoryScope[],
  { trackId, clipId }: { readonly trackId?: string | null; readonly clipId?: string | null },
): boolean {
  return scopes.some((scope) =>
    clipId ? scope.clipId === clipId : scope.clipId === null && scope.trackId === trackId,
  );
}

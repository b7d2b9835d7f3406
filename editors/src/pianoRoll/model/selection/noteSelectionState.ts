import { getAppView } from "@corvane/page/appState";
import { midiClipWindow, type ProjectedNote } from "@corvane/page/project/read";
import { useMemo, useState } from "react";
import { readProjectionSnapshot, useProjectionSnapshot } from "./currentNotes.ts";
import { editingStore } from "./editingSlice.ts";
import { noteSelectionFromIds, resolveNoteSelection } from "./noteSelection.ts";

export interface EditCursor {
  readonly pitch: number;
  readonly time: number;
}

interface SelectNotesOptions {
  /** Null chooses the first note. Left out, the anchor stays where it is. */
  readonly anchorId?: string | null;
}

type Notes = readonly ProjectedNote[];

export interface NoteSelectionState {
  readonly selectedNoteIds: readonly string[];
  readonly selectionAnchorId: string | null;
  readonly selectionLost: boolean;
  setSelectedNoteIds(ids: readonly string[], options?: SelectNotesOptions): void;
  readonly cursorPosition: EditCursor | null;
  setCursorPosition(cursor: EditCursor | null): void;
  /** These two do nothing: an edit is undoable by itself. */
  startUndoableAction(): void;
  endUndoableAction(): void;
}

/** What the piano roll has selected. The cursor goes with the view. */
export function useNoteSelectionState(): NoteSelectionState {
  const selection = editingStore.use.noteSelection();
  const projection = useProjectionSnapshot();
  const { noteIds, anchorId, lost } = resolveNoteSelection(selection, projection);
  // It belongs to its clip: in another one, its beat may lie outside what is heard.
  const [cursor, setCursor] = useState<{ position: EditCursor; entityId: string } | null>(null);
  const actions = useMemo(
    () => ({
      setSelectedNoteIds: selectNoteIds,
      setCursorPosition(position: EditCursor | null) {
        setCursor(position && { position, entityId: readProjectionSnapshot().revision.entityId });
      },
      startUndoableAction() {},
      endUndoableAction() {},
    }),
    [],
  );
  return {
    selectedNoteIds: noteIds,
    selectionAnchorId: anchorId,
    selectionLost: lost,
    cursorPosition: cursor?.entityId === projection.revision.entityId ? cursor.position : null,
    ...actions,
  };
}

/** At this moment, in the order of the notes. */
export function readSelectedNotes(): { readonly notes: Notes; readonly lost: boolean } {
  const { noteIds, lost } = resolveShownSelection();
  const selected = new Set(noteIds);
  return { notes: readProjectionSnapshot().notes.filter(({ id }) => selected.has(id)), lost };
}

/** As the text of the shown clip has them, in the order in which they sound. */
export function readSelectedNoteLines(): readonly string[] {
  const lines = readProjectionSnapshot().revision.source.split("\n");
  const { notes } = readSelectedNotes();
  return notes
    .toSorted((a, b) => a.startBeats - b.startBeats)
    .flatMap(({ occurrence }) => lines[occurrence.line] ?? []);
}

const resolveShownSelection = () =>
  resolveNoteSelection(editingStore.getState().noteSelection, readProjectionSnapshot());

export function selectNoteIds(noteIds: readonly string[], options: SelectNotesOptions = {}): void {
  const ids = [...new Set(noteIds)];
  const wanted = options.anchorId === undefined ? resolveShownSelection().anchorId : options.anchorId;
  const anchorId = wanted !== null && ids.includes(wanted) ? wanted : (ids[0] ?? null);
  editingStore.getState().setNoteSelection(noteSelectionFromIds(readProjectionSnapshot(), ids, anchorId));
}

/** A clip, and the beat of its notes with which its visible part begins. */
export interface NoteOrigin {
  readonly clipId: string;
  readonly contentStart: number;
}

/** Of the clip that the editor shows. */
export function shownNoteOrigin(): NoteOrigin | null {
  const { entityId } = readProjectionSnapshot().revision;
  const clip = getAppView().entities.clips.get(entityId);
  return clip ? { clipId: clip.id, contentStart: midiClipWindow(clip).contentOffsetBeats } : null;
}

/** How far notes move that are pasted into another clip, so that they keep their distance from its beginning. */
export const pasteOffsetBetweenClips = (
  from: Pick<NoteOrigin, "contentStart">,
  to: Pick<NoteOrigin, "contentStart">,
): number => to.contentStart - from.contentStart;

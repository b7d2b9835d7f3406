import { DEFAULT_VELOCITY } from "@corvane/midi-shared";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { type HistoryGesture, isGestureStanding } from "@corvane/page/project/core";
import type { EditorSessionTarget, NoteValues } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { defaultNoteLength } from "../../timeline/grid/gridSnapping.ts";
import { captureEditorTarget, isStillEdited } from "../model/edit/editableTarget.ts";
import { clampNotePitch, type MoveSelectedNotes, type NoteStep, useNoteMoves } from "../model/edit/noteMoves.ts";
import { type CreatedNote, PREVIEW_LOCK_ERROR, type ProjectedRavoscript } from "../model/edit/projectedRavoscript.ts";
import type { NoteEditorOptions } from "../model/edit/useNoteEditor.ts";
import { pitchAfterStep, pitchAtRowPosition, type RowLayout, rowPositionOfPitch } from "../model/geometry/rowLayout.ts";
import { readProjectionSnapshot } from "../model/selection/currentNotes.ts";
import { editingStore } from "../model/selection/editingSlice.ts";
import {
  type EditCursor,
  type NoteSelectionState,
  readSelectedNotes,
  selectNoteIds,
  shownNoteOrigin,
  useNoteSelectionState,
} from "../model/selection/noteSelectionState.ts";
import {
  copySelectedNotes,
  FAILED_COPY_MESSAGE,
  noteFailedCopy,
  readCopiedNotes,
  takeFailedCopy,
} from "./copiedNotes.ts";
import type { NoteEditUndoGroup } from "./noteEditUndoGroup.ts";
import { type LastPaste, placePastedNotes } from "./pasteNotes.ts";
import { shownRoll } from "./shownRoll.ts";
import type { NoteOperations } from "./useNoteOperations.ts";
import { usePianoRollKeyboardCommands } from "./usePianoRollKeyboardCommands.ts";

export interface EditingBridgeOptions extends NoteEditorOptions {
  readonly projected: ProjectedRavoscript;
  readonly operations: Pick<NoteOperations, "duplicate">;
  readonly undoGroup: NoteEditUndoGroup;
  readonly quantization: number;
  readonly rowLayout: RowLayout;
  /** False while a whole track is shown. */
  readonly isEditing: boolean;
  /** No clip is shown, and the view says so: notes would go to the track's only one unseen. */
  readonly isCovered: boolean;
  readonly onEditBlocked: () => void;
  /** By the keys: where the notes are now, or were until now. Whoever has scrolled away from them sees what happens. */
  readonly onNotesEdited: (notes: readonly NoteValues[]) => void;
  /** From the clips, whose keys have done something to notes. */
  readonly takeKeys: () => void;
  readonly onScrollKey: (key: string) => void;
}

/** What the keys and the menu do with notes. */
export interface NoteCommands {
  hasSelection(): boolean;
  selectAll(): void;
  deselect(): void;
  deleteSelected(): Promise<void>;
  copy(): void;
  cut(): void;
  paste(): Promise<void>;
  duplicate(): void;
  /** Makes a note where the cursor is. */
  insert(): Promise<void>;
  /** Moves the selected notes, or else the cursor. */
  move(step: NoteStep, isHeld: boolean): void;
}

interface EditingBridge extends NoteCommands {
  readonly editing: NoteSelectionState;
  /** The new note becomes the selection. */
  createNote(note: NoteValues): Promise<void>;
}

/** The next paste would be of what was copied before. */
const NOTHING_COPIED_MESSAGE = "Nothing was copied: no notes are selected.";
const CLIP_COPIED_MESSAGE = "A clip was copied last. Click in the lane of a track where it is to go.";

/** Where notes were pasted, as long as that isn't undone. */
interface Paste {
  readonly place: LastPaste;
  readonly history: HistoryGesture;
}

/** The middle C. */
const FIRST_CURSOR_PITCH = 60;

/** Holds the piano roll's selection and cursor, and lets its keys edit notes. */
export function usePianoRollEditingBridge(options: EditingBridgeOptions): EditingBridge {
  const selection = useNoteSelectionState();
  const { cursorPosition } = selection;
  const pastes = useRef<readonly Paste[]>([]);
  useEffect(() => {
    if (cursorPosition) pastes.current = [];
  }, [cursorPosition]);
  const editing = { ...selection, cursorPosition: cursorPosition && onShownRow(cursorPosition, options.rowLayout) };
  const moveSelected = useNoteMoves(options);
  const latest = useLatest({ ...options, editing });
  const [commands] = useState(() => createEditingCommands(() => latest.current, pastes, moveSelected));
  useLayoutEffect(() => shownRoll.bind({ ...commands, takeKeys: () => latest.current.takeKeys() }), [commands, latest]);
  usePianoRollKeyboardCommands(commands, options);
  return { editing, ...commands };
}

/** Enter adds a note where the cursor is, which must be a row that can be seen. */
const onShownRow = ({ pitch, time }: EditCursor, rowLayout: RowLayout): EditCursor => ({
  pitch: pitchAtRowPosition(rowLayout, rowPositionOfPitch(rowLayout, pitch)),
  time,
});

function createEditingCommands(
  read: () => EditingBridgeOptions & { readonly editing: NoteSelectionState },
  pastes: { current: readonly Paste[] },
  moveSelected: MoveSelectedNotes,
): NoteCommands & Pick<EditingBridge, "createNote"> {
  /** Tells that editing is locked, if it is. */
  function isLocked(): boolean {
    const { isEditing, isCovered, onEditBlocked } = read();
    if (!isEditing) onEditBlocked();
    return !isEditing || isCovered;
  }
  const hasSelection = () => {
    const { notes, lost } = readSelectedNotes();
    return notes.length > 0 || lost;
  };
  /** False when none of them could be written, or others are edited by now. */
  const selectCreated = (created: readonly CreatedNote[], target: EditorSessionTarget | null): boolean => {
    const ids = created.filter(({ sourceLineIndex }) => sourceLineIndex >= 0).map(({ id }) => id);
    if (ids.length === 0 || !isStillEdited(target)) return false;
    selectNoteIds(ids, { anchorId: null });
    return true;
  };
  /** One step to undo, also when they make the track's first clip. Answers whether they are there to go on from. */
  async function createTogether(notes: readonly NoteValues[], history = read().undoGroup.start()): Promise<boolean> {
    const { projected, undoGroup } = read();
    const release = history.reserve();
    const target = captureEditorTarget();
    try {
      return selectCreated(await projected.createNotes(notes, { history, target }), target);
    } finally {
      release();
      undoGroup.end(history);
    }
  }
  async function create(note: NoteValues): Promise<boolean> {
    if (isLocked()) throw new Error(PREVIEW_LOCK_ERROR);
    return createTogether([note]);
  }
  const createReporting = (note: NoteValues, failure: string) =>
    create(note).catch((error: unknown) => {
      if (!(error instanceof Error && error.message === PREVIEW_LOCK_ERROR)) pageLogger.error(failure, error);
      return false;
    });
  /** The keys go on behind the note that they have added last. */
  let added: { readonly clipId: string | undefined; readonly end: EditCursor } | null = null;
  function firstCursor(): EditCursor {
    const origin = shownNoteOrigin();
    if (added && added.clipId === origin?.clipId) return added.end;
    return { pitch: FIRST_CURSOR_PITCH, time: origin?.contentStart ?? 0 };
  }
  /** It isn't shown while notes are chosen, and then nothing goes there. */
  const shownCursor = () => (readSelectedNotes().notes.length > 0 ? null : read().editing.cursorPosition);
  function copy(): void {
    if (copySelectedNotes()) {
      // Without the notes, it would come back from where it was before them.
      read().editing.setCursorPosition(null);
      return;
    }
    noteFailedCopy();
    read().onMessage?.(NOTHING_COPIED_MESSAGE);
  }
  async function paste(): Promise<void> {
    const { quantization, undoGroup, onMessage } = read();
    if (isLocked()) return;
    if (takeFailedCopy()) {
      onMessage?.(FAILED_COPY_MESSAGE);
      return;
    }
    const copied = readCopiedNotes();
    if (!copied) {
      // It could take the place of the very clip whose notes are edited.
      if (getAppView().arrangementClipboard) onMessage?.(CLIP_COPIED_MESSAGE);
      return;
    }
    const { notes, last } = placePastedNotes(copied, {
      grid: quantization,
      cursorTime: shownCursor()?.time ?? null,
      clip: shownNoteOrigin(),
      there: readProjectionSnapshot().notes,
      last: pastes.current.findLast(({ history }) => isGestureStanding(history))?.place ?? null,
    });
    const history = undoGroup.start();
    // At once: the next one may come before this one is written.
    pastes.current = [...pastes.current, { place: last, history }];
    try {
      if (!(await createTogether(notes, history))) return;
      read().onNotesEdited(notes);
      // The first notes of a track make its clip.
      if (last.clipId === null) {
        const place = { ...last, clipId: shownNoteOrigin()?.clipId ?? null };
        pastes.current = pastes.current.map((each) => (each.history === history ? { place, history } : each));
      }
    } catch (error) {
      pageLogger.error("[PianoRollEditingBridge] Paste failed:", error);
    }
  }

  async function deleteSelected(): Promise<void> {
    if (!hasSelection() || isLocked()) return;
    const { noteSelection, clearSelection } = editingStore.getState();
    read().onNotesEdited(readSelectedNotes().notes);
    // At once: what is selected while the deletion waits must stay so.
    clearSelection();
    try {
      await read().projected.deleteNotes(noteSelection.addresses);
    } catch (error) {
      pageLogger.error("[PianoRollEditingBridge] Failed to delete selected elements:", error);
    }
  }

  return {
    hasSelection,
    async createNote(note) {
      await createReporting(note, "[PianoRollEditingBridge] Failed to create note:");
    },
    selectAll: () => selectNoteIds(readProjectionSnapshot().notes.map(({ id }) => id)),
    deselect() {
      const { cursorPosition, setCursorPosition } = read().editing;
      editingStore.getState().clearSelection();
      if (!cursorPosition) return;
      // What was pasted there is left: the next paste goes behind the copied notes.
      pastes.current = [];
      setCursorPosition(null);
    },
    deleteSelected,
    copy,
    cut() {
      if (hasSelection() && isLocked()) return;
      copy();
      void deleteSelected();
    },
    paste,
    duplicate() {
      if (hasSelection()) read().operations.duplicate();
    },
    async insert() {
      const { quantization } = read();
      const cursor = shownCursor();
      if (!cursor) return;
      const note = {
        pitch: Math.round(cursor.pitch),
        startBeats: cursor.time,
        durationBeats: defaultNoteLength(quantization),
        velocity: DEFAULT_VELOCITY,
      };
      if (!(await createReporting(note, "[PianoRollEditingBridge] Failed to add note:"))) return;
      const end = { pitch: note.pitch, time: note.startBeats + note.durationBeats };
      added = { clipId: shownNoteOrigin()?.clipId, end };
    },
    move(step, isHeld) {
      if (hasSelection()) {
        if (isLocked()) return;
        moveSelected(step, isHeld);
        read().onNotesEdited(readSelectedNotes().notes);
        return;
      }
      const { editing, isEditing, rowLayout, onNotesEdited } = read();
      const { cursorPosition: cursor, setCursorPosition } = editing;
      if (!cursor && !isEditing) return;
      // Without a click there is none yet: the first key puts it where the notes begin, so that Enter can write one.
      const next = cursor
        ? {
            pitch: clampNotePitch(pitchAfterStep(rowLayout, cursor.pitch, step.pitch)),
            time: Math.max(0, cursor.time + step.beats),
          }
        : firstCursor();
      setCursorPosition(next);
      onNotesEdited([{ pitch: next.pitch, startBeats: next.time, durationBeats: 0, velocity: 0 }]);
    },
  };
}

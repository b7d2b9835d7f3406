// A gesture shows its changes beside the notes while it runs, and writes them as one edit when it ends.

import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { trackManualMidiEdit } from "@corvane/page/project/edit";
import {
  type EditorSessionTarget,
  getActiveTimeSignature,
  type NoteAddress,
  type NoteValues,
} from "@corvane/page/project/read";
import type { ClipRecord } from "@corvane/project-ops";
import { isNoteSelectionLost, readProjectionSnapshot } from "../selection/currentNotes.ts";
import { editingStore } from "../selection/editingSlice.ts";
import { resolveNoteSelection, SELECTION_STALE_MESSAGE } from "../selection/noteSelection.ts";
import {
  beginNoteEditGesture,
  commitActiveScriptEdit,
  type ScriptEditOptions,
  type ScriptEditOutcome,
} from "./commitActiveScriptEdit.ts";
import { captureEditableClip, captureEditorTarget } from "./editableTarget.ts";
import { appendCreatedNotes, editNotesByAddress, type NoteEdit } from "./editNotesByAddress.ts";
import { noteAddressesById } from "./scriptProjection.ts";
import { type NoteEditorOptions, type TellUser, useNoteEditor } from "./useNoteEditor.ts";

/**
 * The `type` only decides how a change is shown while a gesture runs. What is written depends on
 * `changes` alone.
 */
export interface UpdateNoteOperation {
  readonly type: "moveNote" | "resizeNote" | "setVelocity";
  readonly noteId: string;
  readonly changes: Partial<NoteValues>;
}

export interface CreateNoteOperation {
  readonly type: "createNote";
  readonly note: NoteValues;
}

export type NoteOperation = UpdateNoteOperation | CreateNoteOperation;

export interface OperationPipeline {
  beginGesture(): void;
  /** Shows changes. The first of them begins a gesture by itself. */
  onElementOperations(operations: readonly UpdateNoteOperation[]): void;
  /** Ends the gesture and writes what it has changed. */
  commitEphemeral(): void;
  /** Ends the gesture and leaves the notes as they were. */
  cancelGesture(): void;
  /**
   * Writes at once and leaves a running gesture open; of that gesture it only uses the clip in
   * which it began.
   */
  commitOperationsImmediately(
    operations: readonly NoteOperation[],
    options?: Pick<ScriptEditOptions, "selectCreated">,
  ): void;
}

/** What a gesture has gathered. The notes are known by the lines that they had at its beginning. */
interface PendingGesture {
  /**
   * Null when there was nothing to edit at the beginning. The commit then takes what the editor
   * shows by that time.
   */
  readonly target: EditorSessionTarget | null;
  /** As it was at the beginning. */
  readonly clip: ClipRecord | undefined;
  readonly addresses: ReadonlyMap<string, NoteAddress>;
  /**
   * One entry for each note, with all that the gesture has changed on it so far.
   */
  readonly changes: Map<string, NoteEdit>;
  /**
   * Set as soon as one operation touches a selected note. From then on, the gesture isn't written
   * if the selection is lost.
   */
  actsOnSelection: boolean;
}

export const useOperationPipeline = (options: NoteEditorOptions = {}): OperationPipeline =>
  useNoteEditor(createOperationPipeline, options);

export function createOperationPipeline(tell: TellUser): OperationPipeline {
  let pending: PendingGesture | null = null;

  // Takes the place of a gesture that is still pending, whose gathered changes are then not
  // written.
  function openGesture(): PendingGesture {
    const target = captureEditorTarget();
    const addresses = noteAddressesById(readProjectionSnapshot(target));
    const clip = target?.kind === "clip" ? getAppView().entities.clips.get(target.clipId) : undefined;
    pending = { target, clip, addresses, changes: new Map(), actsOnSelection: false };
    return pending;
  }

  // Clears the shown changes in every case, so a commit that is refused or has nothing to write
  // leaves no preview behind either.
  function closeGesture(): PendingGesture | null {
    const closed = pending;
    pending = null;
    editingStore.getState().clearEphemeralTransforms();
    return closed;
  }

  // An edit that both changes and creates notes is recorded as a creation, with the number of
  // notes that were asked for.
  function report(outcome: ScriptEditOutcome, createdCount = 0): void {
    if (outcome.kind !== "committed") return;
    const counts = createdCount > 0 ? { addedNoteCount: createdCount, removedNoteCount: 0 } : {};
    trackManualMidiEdit(outcome.before, outcome.after, createdCount > 0 ? "create" : "update", counts);
  }

  // Changes and new notes go into one script edit under one history gesture, so that they are
  // undone together. The changes come first, and the new notes are put into the text that results.
  function commit(
    target: EditorSessionTarget,
    edits: readonly NoteEdit[],
    created: readonly NoteValues[] = [],
    options: Pick<ScriptEditOptions, "selectCreated"> = {},
  ): void {
    const timeSignature = getActiveTimeSignature(getAppView());
    const history = beginNoteEditGesture(target);
    const outcome = commitActiveScriptEdit(
      target,
      (projection) => appendCreatedNotes(editNotesByAddress(projection, edits, timeSignature), created, timeSignature),
      tell,
      { ...options, history },
    );
    // Sealed whatever the outcome was, since an undo would wait for a gesture that is still open.
    history.seal();
    report(outcome, created.length);
  }

  return {
    beginGesture: () => void openGesture(),

    onElementOperations(operations) {
      if (operations.length === 0) return;
      const gesture = pending ?? openGesture();
      const { noteSelection, setEphemeralTransforms } = editingStore.getState();
      const selected = new Set(resolveNoteSelection(noteSelection, readProjectionSnapshot(gesture.target)).noteIds);
      const notes = new Map<string, Partial<NoteValues>>();
      const velocities = new Map<string, number>();
      for (const { type, noteId, changes } of operations) {
        if (selected.has(noteId)) gesture.actsOnSelection = true;
        const held = gesture.changes.get(noteId);
        const address = held?.address ?? gesture.addresses.get(noteId);
        // Changes add up over the calls: `{ pitch: 64 }` and later `{ startBeats: 2 }` are written
        // as both, and a later pitch replaces 64. A note without an address is shown but not
        // written.
        if (address) gesture.changes.set(noteId, { address, changes: { ...held?.changes, ...changes } });
        if (type !== "setVelocity") notes.set(noteId, { ...notes.get(noteId), ...changes });
        else if (changes.velocity !== undefined) velocities.set(noteId, changes.velocity);
      }
      setEphemeralTransforms({ notes, velocities });
    },

    commitEphemeral() {
      const gesture = closeGesture();
      if (!gesture || gesture.changes.size === 0) return;
      // A gesture on notes outside the selection is written even when the selection is lost.
      if (gesture.actsOnSelection && isNoteSelectionLost()) return tell(SELECTION_STALE_MESSAGE);
      const edits = [...gesture.changes.values()];
      const target = gesture.target ?? captureEditorTarget();
      const successor = findSuccessor(gesture);
      // Asked before the target, because a successor is only found when the clip of the beginning
      // is gone.
      if (successor) commit(successor, editsIn(successor, edits));
      else if (target) commit(target, edits);
    },

    cancelGesture: () => void closeGesture(),

    commitOperationsImmediately(operations, options) {
      if (isNoteSelectionLost()) return tell(SELECTION_STALE_MESSAGE);
      // The copies that a drag makes belong to the clip in which it began, whatever has been opened since.
      const draggedIn = pending?.target?.kind === "clip" ? (findSuccessor(pending) ?? pending.target) : null;
      const target = draggedIn ?? captureEditorTarget();
      if (operations.length === 0 || !target) return;
      const updates = operations.filter((operation) => operation.type !== "createNote");
      const created = operations.flatMap((operation) => (operation.type === "createNote" ? [operation.note] : []));
      // These addresses are read from the text as it is now, not from the beginning of a running
      // gesture.
      const edits = editsOf(updates, noteAddressesById(readProjectionSnapshot(target)));
      // Changes alone, and copies from a drag, have their clip already and are written before this
      // returns. Other new notes wait for an editable clip, and nothing is written if there is
      // none.
      if (created.length === 0 || draggedIn) return commit(target, edits, created, options);
      captureEditableClip().then(
        (editable) => editable && commit(editable, edits, created, options),
        (error) =>
          pageLogger.warn("[useOperationPipeline] Unable to resolve editable clip for create operation", error),
      );
    },
  };
}

/**
 * Another device had made the same cut before: its piece has taken the place of the one in which the gesture began, and is
 * shown with the same notes.
 */
function findSuccessor({ clip }: PendingGesture): EditorSessionTarget | null {
  const { clips } = getAppView().entities;
  // As long as the clip is there, it has no successor.
  if (!clip || clips.has(clip.id)) return null;
  const shown = captureEditorTarget();
  const successor = shown?.kind === "clip" ? clips.get(shown.clipId) : undefined;
  // A copy elsewhere has the same notes, too.
  const isInPlace = successor && SAME_PIECE.every((field) => successor[field] === clip[field]);
  return isInPlace ? shown : null;
}

/**
 * The script is compared as a whole, so the lines known from the old clip also fit the new one.
 */
const SAME_PIECE = ["trackId", "startBeat", "contentOffsetBeats", "ravoscript"] as const;

/**
 * An address carries the revision of the text it was read from, and that names the clip. Since
 * both clips have the same script, swapping the revision is enough and the occurrence stays.
 */
function editsIn(target: EditorSessionTarget, edits: readonly NoteEdit[]): readonly NoteEdit[] {
  const { revision } = readProjectionSnapshot(target);
  return edits.map(({ address, changes }) => ({ address: { ...address, revision }, changes }));
}

function editsOf(
  operations: readonly UpdateNoteOperation[],
  addresses: ReadonlyMap<string, NoteAddress>,
): readonly NoteEdit[] {
  return Array.from(mergeNoteChangesById(operations)).flatMap(([noteId, changes]) => {
    const address = addresses.get(noteId);
    // An operation on a note that isn't in the text is dropped, and the others are still written.
    return address ? [{ address, changes }] : [];
  });
}

/** Of several operations on one note, the later ones win, value by value. */
export function mergeNoteChangesById(
  operations: readonly UpdateNoteOperation[],
): ReadonlyMap<string, Partial<NoteValues>> {
  const merged = new Map<string, Partial<NoteValues>>();
  // `{ pitch: 60, startBeats: 2 }` followed by `{ pitch: 62 }` becomes `{ pitch: 62, startBeats: 2
  // }`.
  for (const { noteId, changes } of operations) merged.set(noteId, { ...merged.get(noteId), ...changes });
  return merged;
}

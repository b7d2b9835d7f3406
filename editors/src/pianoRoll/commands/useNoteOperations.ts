/*
 * Turns commands on notes into operations for the pipeline. Each call reads the current options
 * and selection, has a builder make the operations, and passes them to commit, which checks the
 * edit lock before anything is written. Halving and legato first compare lengths, so that the user
 * gets a message instead of an edit without effect. Duplicating takes its own path, since it makes
 * new notes and then shows them.
 */
import type { NoteValues, ProjectedNote } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { useState } from "react";
import { clampNotePitch } from "../model/edit/noteMoves.ts";
import type { NoteOperation, OperationPipeline, UpdateNoteOperation } from "../model/edit/operationPipeline.ts";
import { clampVelocity } from "../model/gestures/hitTesting.ts";
import { MIN_NOTE_LENGTH_BEATS } from "../model/gestures/resizeNotes.ts";
import type { Notes } from "../model/gestures/rollView.ts";
import { readProjectionSnapshot } from "../model/selection/currentNotes.ts";
import { readSelectedNotes } from "../model/selection/noteSelectionState.ts";
import {
  buildDoubleLengthOperations,
  buildDuplicateOperations,
  buildHalveLengthOperations,
  buildHumanizeOperations,
  buildLegatoOperations,
  buildQuantizeOperations,
  duplicateStep,
  humanizeDefaults,
} from "./noteTransforms.ts";

/** For the inspector, the toolbar, the context menu and the keyboard. They act on what is selected when they are called. */
export interface NoteOperations {
  /** Without a selection, all notes of the clip. */
  quantize(grid: number): void;
  doubleLength(): void;
  halveLength(): void;
  legato(): void;
  duplicate(): void;
  humanize(): void;
  /** These change a note only while it is the one that is selected. */
  setPitch(noteId: string, pitch: number): void;
  setStart(noteId: string, startBeats: number): void;
  setEnd(noteId: string, endBeats: number): void;
  setVelocity(noteId: string, velocity: number): void;
}

const SHORTEST_MESSAGE = "These notes are as short as Halve makes them: one step of the grid, or 1/32 without one.";
const NO_LEGATO_MESSAGE = "These notes reach the next note of the same pitch already, or none follows.";

interface NoteOperationsOptions {
  readonly pipeline: OperationPipeline;
  /** The grid in beats; 0 is none. */
  readonly quantization: number;
  readonly isEditing: boolean;
  readonly onEditBlocked: () => void;
  /** Tells the user why nothing happens. */
  readonly onMessage: (message: string) => void;
  /** Copies go to where there is room for them, which may be out of view. */
  readonly showNotes: (notes: readonly NoteValues[]) => void;
}

/** The same object for as long as the view is there. */
export function useNoteOperations(options: NoteOperationsOptions): NoteOperations {
  const latest = useLatest(options);
  // The initializer runs once, and its functions call read() each time they are used, so callers
  // can keep them while the grid or the lock changes.
  const [operations] = useState(() => createNoteOperations(() => latest.current));
  return operations;
}

function createNoteOperations(read: () => NoteOperationsOptions): NoteOperations {
  function commit(operations: readonly NoteOperation[], options?: { readonly selectCreated: boolean }): void {
    const { pipeline, isEditing, onEditBlocked } = read();
    if (!isEditing) onEditBlocked();
    // With a lost selection there is nothing to do either, but the user is told so.
    else if (operations.length > 0 || readSelectedNotes().lost) {
      pipeline.commitOperationsImmediately(operations, options);
    }
  }
  const change = (build: (selected: Notes, grid: number) => readonly UpdateNoteOperation[]) =>
    commit(build(readSelectedNotes().notes, read().quantization));
  function changeLength(build: Parameters<typeof change>[0], unchangedMessage: string): void {
    const { isEditing, onMessage } = read();
    const { notes, lost } = readSelectedNotes();
    const lengths = new Map(notes.map(({ id, durationBeats }) => [id, durationBeats]));
    // An empty list counts as unchanged, since every is true for it: legato leaves out notes that
    // it can't lengthen. Halving answers for each note instead: at a grid of 0.25, a length of
    // 0.25 stays 0.25, while 1 becomes 0.5. One changed note is enough for the edit to go on.
    const isSame = build(notes, read().quantization).every(
      ({ noteId, changes }) => changes.durationBeats === lengths.get(noteId),
    );
    // A locked view and a lost selection must still reach commit, which deals with both.
    if (isEditing && notes.length > 0 && !lost && isSame) onMessage(unchangedMessage);
    else change(build);
  }
  // Unless noteId is the only selected note, this builds an empty list. changesOf gets the note as
  // it is now, so an end can be measured from its current start.
  const changeOne = (
    noteId: string,
    type: UpdateNoteOperation["type"],
    changesOf: (note: ProjectedNote) => Partial<NoteValues>,
  ) =>
    change(([note, ...others]) =>
      note?.id === noteId && others.length === 0 ? [{ type, noteId, changes: changesOf(note) }] : [],
    );

  return {
    quantize: (grid) =>
      change((selected) =>
        buildQuantizeOperations(selected.length > 0 ? selected : readProjectionSnapshot().notes, grid),
      ),
    doubleLength: () => change(buildDoubleLengthOperations),
    halveLength: () => changeLength(buildHalveLengthOperations, SHORTEST_MESSAGE),
    legato: () =>
      changeLength((selected) => buildLegatoOperations(selected, readProjectionSnapshot().notes), NO_LEGATO_MESSAGE),
    humanize: () => change((selected, grid) => buildHumanizeOperations(selected, humanizeDefaults(grid))),
    duplicate() {
      const { quantization, isEditing, showNotes } = read();
      const { notes } = readSelectedNotes();
      // The step is the span of the selection rounded up to the grid: notes from 0 to 1.5 at a
      // grid of 1 go 2 beats later, or further by the same step if equal notes are there already.
      // Without a selection the step is 0 and there are no copies.
      const copies = buildDuplicateOperations(
        notes,
        duplicateStep(notes, quantization),
        readProjectionSnapshot().notes,
      );
      commit(copies, { selectCreated: true });
      if (isEditing) showNotes(copies.map(({ note }) => note));
    },
    setPitch: (id, pitch) => changeOne(id, "moveNote", () => ({ pitch: clampNotePitch(Math.round(pitch)) })),
    setStart: (id, start) => changeOne(id, "moveNote", () => ({ startBeats: Math.max(0, start) })),
    // The operation takes a length, not an end: with a start of 1, an end of 3 gives 2. An end at
    // or before the start gives the minimum length.
    setEnd: (id, end) =>
      changeOne(id, "resizeNote", ({ startBeats }) => ({
        durationBeats: Math.max(MIN_NOTE_LENGTH_BEATS, end - startBeats),
      })),
    setVelocity: (id, velocity) =>
      changeOne(id, "setVelocity", () => ({ velocity: clampVelocity(Math.round(velocity)) })),
  };
}

// The arrow keys commit at every press. Were each press to start from what the one before left behind, a note that
// moves across others would swallow them: of two equal pitches on one beat, the text keeps one.

import { LOWEST_WRITTEN_NOTE } from "@corvane/midi-shared";
import { getAppView } from "@corvane/page/appState";
import type { HistoryGesture } from "@corvane/page/project/core";
import { trackManualMidiEdit } from "@corvane/page/project/edit";
import {
  type EditorSessionTarget,
  getActiveTimeSignature,
  MIDI_NOTE_MAX,
  type NoteValues,
} from "@corvane/page/project/read";
import { readProjectionSnapshot } from "../selection/currentNotes.ts";
import { editingStore } from "../selection/editingSlice.ts";
import { type NoteSelection, resolveNoteSelection, SELECTION_STALE_MESSAGE } from "../selection/noteSelection.ts";
import { beginNoteEditGesture, commitActiveScriptEdit } from "./commitActiveScriptEdit.ts";
import { captureEditorTarget } from "./editableTarget.ts";
import { editNotesByAddress } from "./editNotesByAddress.ts";
import { noteAddressesById, type ScriptProjection } from "./scriptProjection.ts";
import { type NoteEditorOptions, type TellUser, useNoteEditor } from "./useNoteEditor.ts";

export const clampNotePitch = (pitch: number): number => Math.min(MIDI_NOTE_MAX, Math.max(LOWEST_WRITTEN_NOTE, pitch));

export interface NoteStep {
  readonly pitch: number;
  readonly beats: number;
}

const LOWEST_MESSAGE = "These notes can't go that far down: C0 is the lowest there is.";
const HIGHEST_MESSAGE = "These notes can't go that far up: G9 is the highest there is.";

/**
 * How far the notes have come after another step. An octave that one of them can't take is none: by a few semitones, the
 * phrase would be in another key. At the beginning it stops as a whole, and isn't pushed together.
 */
function addNoteStep(
  notes: readonly Pick<NoteValues, "pitch" | "startBeats">[],
  moved: NoteStep,
  step: NoteStep,
): NoteStep {
  const pitch = moved.pitch + step.pitch;
  const isInRange = notes.every((note) => clampNotePitch(note.pitch + pitch) === note.pitch + pitch);
  const earliest = notes.reduce((first, { startBeats }) => Math.min(first, startBeats), Number.POSITIVE_INFINITY);
  return { pitch: isInRange ? pitch : moved.pitch, beats: Math.max(moved.beats + step.beats, Math.min(0, -earliest)) };
}

/** Moves of one selection, one after the other. */
interface MoveSeries {
  readonly start: ScriptProjection;
  readonly selection: NoteSelection;
  /** Each press is undone by itself: an octave too many takes no semitone along that was meant. A held key is one press. */
  press: HistoryGesture;
  /** How far the notes have come since the start. */
  moved: NoteStep;
  /** What the last move left. Anything else means that somebody has done something in between. */
  written: string;
  writtenSelection: NoteSelection;
}

/** Moves the selected notes. "isHeld": by a key that has moved them before and wasn't let go since. */
export type MoveSelectedNotes = (step: NoteStep, isHeld?: boolean) => void;

export const useNoteMoves = (options: NoteEditorOptions = {}): MoveSelectedNotes =>
  useNoteEditor(createNoteMoves, options);

export function createNoteMoves(tell: TellUser): MoveSelectedNotes {
  let latest: MoveSeries | null = null;
  return (step, isHeld = false) => {
    const target = captureEditorTarget();
    if (!target) return;
    const shown = readProjectionSnapshot(target);
    const { noteSelection } = editingStore.getState();
    const { noteIds, lost } = resolveNoteSelection(noteSelection, shown);
    if (lost) return tell(SELECTION_STALE_MESSAGE);
    if (noteIds.length === 0) return;

    const isContinued =
      latest?.start.revision.entityId === shown.revision.entityId &&
      latest.written === shown.activeScript &&
      latest.writtenSelection === noteSelection;
    const series = isContinued ? latest! : beginSeries(target, shown, noteSelection);
    if (isContinued && !isHeld) series.press = beginNoteEditGesture(target);
    latest = series;
    moveSeries(series, target, step, tell);
  };
}

function beginSeries(target: EditorSessionTarget, start: ScriptProjection, selection: NoteSelection): MoveSeries {
  return {
    start,
    selection,
    press: beginNoteEditGesture(target),
    moved: { pitch: 0, beats: 0 },
    written: start.revision.source,
    writtenSelection: selection,
  };
}

function moveSeries(series: MoveSeries, target: EditorSessionTarget, step: NoteStep, tell: TellUser): void {
  const { start, selection, press, moved } = series;
  const ids = new Set(resolveNoteSelection(selection, start).noteIds);
  const notes = start.notes.filter(({ id }) => ids.has(id));
  const next = addNoteStep(notes, moved, step);
  if (next.pitch !== moved.pitch + step.pitch) tell(step.pitch < 0 ? LOWEST_MESSAGE : HIGHEST_MESSAGE);
  const addresses = noteAddressesById(start);
  const edits = notes.map(({ id, pitch, startBeats }) => ({
    address: addresses.get(id)!,
    changes: { pitch: pitch + next.pitch, startBeats: startBeats + next.beats },
  }));
  const timeSignature = getActiveTimeSignature(getAppView());
  const edit = (projection: ScriptProjection) => editNotesByAddress(projection, edits, timeSignature);
  const from = { projection: start, selection };
  const outcome = commitActiveScriptEdit(target, edit, tell, { history: press, from });
  // What the held key still does joins it all the same; and while it is open, an undo would wait for it.
  press.seal();
  if (outcome.kind === "stale") return;
  series.moved = next;
  series.writtenSelection = editingStore.getState().noteSelection;
  if (outcome.kind !== "committed") return;
  series.written = outcome.after;
  trackManualMidiEdit(outcome.before, outcome.after, "update");
}

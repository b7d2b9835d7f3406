// Notes are made and deleted as lines of the clip that the editor shows.

import { DEFAULT_VELOCITY } from "@corvane/midi-shared";
import { getAppView, selectionStore } from "@corvane/page/appState";
import { messageOf, pageLogger } from "@corvane/page/log";
import type { HistoryGesture } from "@corvane/page/project/core";
import { trackManualMidiEdit } from "@corvane/page/project/edit";
import {
  type EditorSessionTarget,
  getActiveTimeSignature,
  listTrackClips,
  type NoteAddress,
  type NoteValues,
  type ProjectedNote,
} from "@corvane/page/project/read";
import { readProjectionSnapshot } from "../selection/currentNotes.ts";
import { commitActiveScriptEdit, type ScriptEditOutcome } from "./commitActiveScriptEdit.ts";
import { captureEditableClip, captureEditorTarget } from "./editableTarget.ts";
import { appendCreatedNotes, deleteNotesByAddress, emptyScriptEdit } from "./editNotesByAddress.ts";
import { noteByLine, type ScriptProjection } from "./scriptProjection.ts";
import { type NoteEditorOptions, type TellUser, useNoteEditor } from "./useNoteEditor.ts";

/** With this text the creation of a note is refused while editing is locked. Who asked has been told already. */
export const PREVIEW_LOCK_ERROR = "Preview active - edits disabled";

export type CreatedNote = Pick<
  ProjectedNote,
  keyof NoteValues | "id" | "sourceLineIndex" | "isPreview" | "previewType"
>;

interface CreateNotesOptions {
  readonly history?: HistoryGesture;
  /** What they were begun on. Left out, it is what the editor shows. */
  readonly target?: EditorSessionTarget | null;
}

export interface ProjectedRavoscript {
  /** Answers one note for each that was asked for. One that couldn't be written has a line of -1. */
  createNotes(notes: readonly Partial<NoteValues>[], options?: CreateNotesOptions): Promise<readonly CreatedNote[]>;
  createNote(note: Partial<NoteValues>, options?: CreateNotesOptions): Promise<CreatedNote>;
  /** True when notes were deleted. */
  deleteNotes(addresses: readonly NoteAddress[], history?: HistoryGesture): Promise<boolean>;
}

interface ProjectedRavoscriptOptions extends NoteEditorOptions {
  /** Notes are about to make the first clip of their track. What it answers is called when there will be none. */
  readonly onFirstClip?: () => () => void;
}

export const useProjectedRavoscript = ({ onFirstClip, ...options }: ProjectedRavoscriptOptions): ProjectedRavoscript =>
  useNoteEditor((tell) => createProjectedRavoscript(tell, onFirstClip), options);

export function createProjectedRavoscript(tell: TellUser, onFirstClip?: () => () => void): ProjectedRavoscript {
  /** Ends when the notes that make their track's clip are in it. */
  let firstNotes: Promise<unknown> | null = null;
  const createNotes: ProjectedRavoscript["createNotes"] = async (wanted, options = {}) => {
    if (wanted.length === 0) return [];
    // Another track may be chosen meanwhile.
    const { history, target = captureEditorTarget() } = options;
    // The next stroke's would be in the new clip before them, and that couldn't be undone together with them any more.
    while (firstNotes) await firstNotes;
    const isFirst = target !== null && listTrackClips(getAppView(), target.trackId).length === 0;
    const giveUpClip = isFirst ? onFirstClip?.() : undefined;
    const creating = writeNotes(wanted.map(withDefaults), target, giveUpClip, history);
    const end = () => {
      firstNotes = null;
    };
    if (isFirst) firstNotes = creating.then(end, end);
    return creating;
  };
  async function writeNotes(
    notes: readonly NoteValues[],
    edited: EditorSessionTarget | null,
    giveUpClip: (() => void) | undefined,
    history?: HistoryGesture,
  ): Promise<readonly CreatedNote[]> {
    const target = await editableClipOrNull(edited, tell, history);
    if (!target) {
      giveUpClip?.();
      return notes.map(provisionalNote);
    }
    const timeSignature = getActiveTimeSignature(getAppView());
    const outcome = commitActiveScriptEdit(
      target,
      (projection) => appendCreatedNotes(emptyScriptEdit(projection), notes, timeSignature),
      tell,
      { history },
    );
    if (outcome.kind !== "committed") return notes.map(provisionalNote);
    trackManualMidiEdit(outcome.before, outcome.after, "create", {
      addedNoteCount: notes.length,
      removedNoteCount: 0,
    });
    return findCreatedNotes(target, notes, outcome);
  }

  return {
    createNotes,
    createNote: async (note, options) => (await createNotes([note], options))[0]!,
    async deleteNotes(addresses, history) {
      if (addresses.length === 0) return false;
      const target = selectionStore.getState().trackId ? await captureEditableClip() : captureEditorTarget();
      if (!target) return false;
      const edit = (projection: ScriptProjection) => deleteNotesByAddress(projection, addresses);
      const outcome = commitActiveScriptEdit(target, edit, tell, { history });
      if (outcome.kind !== "committed") return false;
      trackManualMidiEdit(outcome.before, outcome.after, "delete", {
        addedNoteCount: 0,
        removedNoteCount: outcome.notesTouched,
      });
      return true;
    },
  };
}

async function editableClipOrNull(
  edited: EditorSessionTarget | null,
  tell: TellUser,
  history?: HistoryGesture,
): Promise<EditorSessionTarget | null> {
  try {
    return await captureEditableClip(history, edited);
  } catch (error) {
    pageLogger.warn("[useProjectedRavoscript] Unable to resolve editable clip for note creation", error);
    tell(messageOf(error, "The notes couldn't be added, since their clip couldn't be saved."));
    return null;
  }
}

/** As they stand in the text by now. */
function findCreatedNotes(
  target: EditorSessionTarget,
  notes: readonly NoteValues[],
  { created }: Extract<ScriptEditOutcome, { kind: "committed" }>,
): readonly CreatedNote[] {
  const byLine = noteByLine(readProjectionSnapshot(target));
  return notes.map((note, index) => byLine.get(created[index]?.line ?? -1) ?? provisionalNote(note));
}

const withDefaults = ({ pitch, startBeats, durationBeats, velocity }: Partial<NoteValues>): NoteValues => ({
  pitch: pitch ?? 60,
  startBeats: startBeats ?? 0,
  durationBeats: durationBeats ?? 1,
  velocity: velocity ?? DEFAULT_VELOCITY,
});

/** Stands for a note that isn't in the text. */
export const provisionalNote = (note: Partial<NoteValues>): CreatedNote => ({
  ...withDefaults(note),
  id: crypto.randomUUID(),
  sourceLineIndex: -1,
  isPreview: false,
  previewType: null,
});

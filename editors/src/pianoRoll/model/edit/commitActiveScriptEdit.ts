import {
  normalizeRavoScriptLines,
  parseRavoScriptLine,
  RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS,
  resolveMeter,
  SHORTEST_EDITED_PIECE_BEATS,
} from "@corvane/midi-shared";
import { type EditorTarget, getAppView } from "@corvane/page/appState";
import { beginHistoryGesture, type HistoryGesture } from "@corvane/page/project/core";
import { commitActiveScript } from "@corvane/page/project/edit";
import {
  type EditorSessionTarget,
  getActiveTimeSignature,
  type NoteAddress,
  type NoteOccurrence,
} from "@corvane/page/project/read";
import { readProjectionSnapshot } from "../selection/currentNotes.ts";
import { editingStore } from "../selection/editingSlice.ts";
import {
  EMPTY_NOTE_SELECTION,
  type LineMoves,
  type NoteSelection,
  remapSelectionAddresses,
  resolveNoteSelection,
  SELECTION_STALE_MESSAGE,
} from "../selection/noteSelection.ts";
import type { ScriptEditResult } from "./editNotesByAddress.ts";
import { projectScriptRevision, type ScriptProjection } from "./scriptProjection.ts";
import { describeSilencedNotes } from "./silencedNotes.ts";
import type { TellUser } from "./useNoteEditor.ts";

export type ScriptEditOutcome =
  | { readonly kind: "unchanged" }
  /** The notes aren't as they were when the edit began. Nothing is written. */
  | { readonly kind: "stale" }
  | {
      readonly kind: "committed";
      readonly before: string;
      readonly after: string;
      readonly notesTouched: number;
      /** One for each created note, in their order; null for one that is a repetition of another. */
      readonly created: readonly (NoteOccurrence | null)[];
    };

export interface ScriptEditOptions {
  readonly history?: HistoryGesture;
  /** The new notes become the selection. Otherwise it stays on the notes that it is on. */
  readonly selectCreated?: boolean;
  /** Edits the notes as they were here in place of those that the clip has, with the selection as it was then. */
  readonly from?: { readonly projection: ScriptProjection; readonly selection: NoteSelection };
}

/** A longer note is cut by the next one of its pitch, and a copy is lost in an equal note. */
const NO_ROOM_MESSAGE = "Nothing changes: notes of one pitch can't lie on each other.";

/**
 * Every change of notes ends here, as one change of the clip's text, and whoever made it is told what became of it. The edit
 * is built from the text of this moment.
 */
export function commitActiveScriptEdit(
  target: EditorSessionTarget,
  buildEdit: (projection: ScriptProjection) => ScriptEditResult,
  tell: TellUser,
  { history, selectCreated = false, from }: ScriptEditOptions = {},
): ScriptEditOutcome {
  const timeSignature = getActiveTimeSignature(getAppView());
  const entityId = editTargetEntityId(target);
  const selectionBefore = editingStore.getState().noteSelection;
  const result = {
    outcome: { kind: "unchanged" } as ScriptEditOutcome,
    followed: null as NoteSelection | null,
    message: null as string | null,
  };

  const update = (current: string, resolved: EditorTarget): string => {
    const before = from?.projection ?? projectCurrent(target, current, timeSignature);
    const built = isSameTarget(target, resolved) ? buildEdit(before) : null;
    if (!built?.ok) {
      result.outcome = { kind: "stale" };
      result.message = SELECTION_STALE_MESSAGE;
      return current;
    }
    const { edited, keptLines, createdLines, notesTouched, noteCount } = built.edit;
    // Notes that the text has left out until now mustn't come back.
    const shortestPiece = before.notes.some(({ collapsed }) => collapsed) ? undefined : SHORTEST_EDITED_PIECE_BEATS;
    const normalized = normalizeRavoScriptLines(edited.source, timeSignature, shortestPiece);
    // An imported text has no line end behind its last note, and gets one with the first edit.
    const isSame = normalized.source.trimEnd() === current.trimEnd();
    if (isSame && !from) {
      if (notesTouched + createdLines.length > 0) result.message = NO_ROOM_MESSAGE;
      return current;
    }

    const after = projectScriptRevision(entityId, isSame ? current : normalized.source, timeSignature);
    const created = addressesAtLines(
      after,
      createdLines.map((line) => normalized.lineMap.get(line)),
    );
    const editedLines = edited.source.split("\n");
    const lineAfter = (line: number) => {
      const own = edited.lineMap.get(line) ?? -1;
      return normalized.lineMap.get(own) ?? lineInPlaceOf(editedLines[own] ?? "", after, timeSignature);
    };
    result.followed = selectCreated
      ? selectionOf(created.filter((address) => address !== null))
      : followSelection(from?.selection ?? selectionBefore, before, { keptLines, lineAfter }, after);
    // From one of several equal notes to the next, only the selection moves on.
    if (isSame) return current;
    result.outcome = {
      kind: "committed",
      before: current,
      after: normalized.source,
      notesTouched,
      created: created.map((address) => address?.occurrence ?? null),
    };
    result.message = describeSilencedNotes(target, before.notes, after.notes, noteCount);
    return normalized.source;
  };
  commitActiveScript(update, target, undefined, history);

  const { noteSelection, setNoteSelection } = editingStore.getState();
  // What the user has selected since counts more.
  if (result.followed && noteSelection === selectionBefore) setNoteSelection(result.followed);
  if (result.message) tell(result.message);
  return result.outcome;
}

/** The text leaves out a note that lies on another one of its pitch: the one that is left stands for both. */
function lineInPlaceOf(text: string, { notes }: ScriptProjection, timeSignature: string): number | undefined {
  const dropped = parseRavoScriptLine(text, resolveMeter(timeSignature));
  if (dropped.type !== "note") return undefined;
  const { pitch, startBeats } = dropped.data;
  const isHere = (start: number) => start >= startBeats && start < startBeats + RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS;
  return notes.find((note) => note.pitch === pitch && isHere(note.startBeats))?.occurrence.line;
}

/** For edits that are undone as one, also when another clip has been opened since they began. */
export const beginNoteEditGesture = ({ trackId, ...target }: EditorSessionTarget): HistoryGesture =>
  beginHistoryGesture("note-edit", { trackId, clipId: "clipId" in target ? target.clipId : null });

export const editTargetEntityId = (target: EditorSessionTarget): string =>
  target.kind === "clip" ? target.clipId : target.trackId;

/** A long text takes a while to read, and the editor that shows it has read it already. */
function projectCurrent(target: EditorSessionTarget, current: string, timeSignature: string): ScriptProjection {
  const entityId = editTargetEntityId(target);
  const shown = readProjectionSnapshot(target);
  return shown.activeScript === current && shown.revision.entityId === entityId
    ? shown
    : projectScriptRevision(entityId, current, timeSignature);
}

const isSameTarget = (target: EditorSessionTarget, resolved: EditorTarget): boolean =>
  target.kind === "clip"
    ? resolved.kind === "clip" && resolved.clipId === target.clipId
    : resolved.trackId === target.trackId;

function addressesAtLines(
  { revision }: ScriptProjection,
  lines: readonly (number | undefined)[],
): readonly (NoteAddress | null)[] {
  if (lines.length === 0) return [];
  const byLine = new Map(revision.occurrences.map((occurrence) => [occurrence.line as number | undefined, occurrence]));
  return lines.map((line) => {
    const occurrence = byLine.get(line);
    return occurrence ? { revision, occurrence } : null;
  });
}

const selectionOf = (addresses: readonly NoteAddress[], anchor = addresses[0] ?? null): NoteSelection =>
  addresses.length > 0 ? { addresses, anchor } : EMPTY_NOTE_SELECTION;

/** Null when there is nothing to follow here, or not all of it could be found. */
function followSelection(
  selection: NoteSelection,
  before: ScriptProjection,
  edit: LineMoves,
  after: ScriptProjection,
): NoteSelection | null {
  const isHere = selection.addresses[0]?.revision.entityId === before.revision.entityId;
  if (!isHere || resolveNoteSelection(selection, before).lost) return null;
  const follow = (addresses: readonly NoteAddress[]) => remapSelectionAddresses(addresses, before, edit, after);
  const [anchor] = selection.anchor ? follow([selection.anchor]) : [];
  return selectionOf(follow(selection.addresses), anchor);
}

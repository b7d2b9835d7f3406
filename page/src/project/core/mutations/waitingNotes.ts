import type { ProjectOperation } from "@corvane/project-ops";
import type { IntentPatch } from "../changeIntent.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import { historyForSession } from "../history/undoHistory.ts";
import { type ProjectSession, removeSessionIntent } from "../projectSession.ts";
import type { ProjectMutationOutcome } from "./mutationOutcome.ts";
import { showIntent } from "./shownIntent.ts";

interface NotesEdit {
  readonly ops: readonly ProjectOperation[];
  readonly intent?: IntentPatch;
  readonly history?: HistoryOptions;
  /** The clip that is written, for an edit that writes nothing else. */
  readonly coalesceKey?: string;
  /** In which notes are written. */
  readonly meter?: string;
}

/** An edit of notes that nothing was asked for after, and that hasn't had its turn yet. */
export interface WaitingNotes {
  readonly requestKey: string;
  edit: NotesEdit;
  readonly outcome: Promise<ProjectMutationOutcome>;
}

const newest = new Map<string, WaitingNotes>();

export const keepWaitingNotes = ({ sessionId }: ProjectSession, waiting: WaitingNotes): void =>
  void newest.set(sessionId, waiting);

/** For when something else is to follow them. */
export const closeWaitingNotes = ({ sessionId }: ProjectSession): void => void newest.delete(sessionId);

/** Their turn has come. */
export function takeWaitingNotes(session: ProjectSession, waiting: WaitingNotes): NotesEdit {
  if (newest.get(session.sessionId) === waiting) closeWaitingNotes(session);
  return waiting.edit;
}

/**
 * A stroke of the pencil writes note by note, faster than a slow disk takes them. Each of its edits has the clip's whole
 * text, so what waits is written as one: else the last notes would come seconds later, and be lost with the window.
 */
export function joinWaitingNotes(session: ProjectSession, edit: NotesEdit): Promise<ProjectMutationOutcome> | null {
  const waiting = newest.get(session.sessionId);
  const before = waiting?.edit;
  const isSameStroke =
    before?.history?.gesture !== undefined &&
    before.history.gesture === edit.history?.gesture &&
    before.coalesceKey !== undefined &&
    before.coalesceKey === edit.coalesceKey &&
    before.meter === edit.meter;
  const [[earlier], [later]] = [before?.ops ?? [], edit.ops];
  if (!waiting || !isSameStroke || earlier?.type !== "clip.update" || later?.type !== "clip.update") return null;

  const { clipId } = later;
  const shown = { ...before.intent?.clips?.[clipId], ...edit.intent?.clips?.[clipId] };
  const intent = { clips: { [clipId]: shown } };
  waiting.edit = { ...edit, ops: [{ ...later, patch: { ...earlier.patch, ...later.patch } }], intent };
  const history = historyForSession(session);
  if (history) history.recordedSteps += 1;
  removeSessionIntent(session, waiting.requestKey);
  showIntent(session, waiting.requestKey, intent);
  return waiting.outcome;
}

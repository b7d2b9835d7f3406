import type { AppView } from "../../appState/appView.ts";
import type { EditorTarget } from "../../appState/selectionSlice.ts";
import { defineStorePort } from "../../store/storePort.ts";
import type { HistoryGesture } from "../core/history/historyGesture.ts";
import type { ProjectedNote, ScriptRevision } from "./projectedNote.ts";

/** From a project's scripts to notes, and from an edited script back to the project. */
export interface NoteProjectionPort {
  /** What an editor shows: what is preferred if it exists, else what the selection says. */
  resolveEditorTarget(view: AppView, preferred?: EditorTarget): EditorTarget | null;
  readTargetScript(view: AppView, target: EditorTarget | null): string;
  projectRavoScriptToNotesWithId(script: string, entityId: string, timeSignature: string): readonly ProjectedNote[];
  buildScriptRevision(entityId: string, script: string, notes: readonly ProjectedNote[]): ScriptRevision;
  /** All notes of a track on the timeline; the same list for as long as they are the same. */
  trackProjectedNotes(view: AppView, trackId: string): readonly ProjectedNote[];
  commitActiveScript(...edit: ScriptCommit): void;
}

export type ScriptCommit = [
  script: string | ((current: string, target: EditorTarget) => string),
  preferred?: EditorTarget,
  /** The clip becomes at least this long. */
  lengthBeats?: number,
  gesture?: HistoryGesture,
];

export const noteProjectionPort = defineStorePort<NoteProjectionPort>("noteProjection", "page/agentStore");

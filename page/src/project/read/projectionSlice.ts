import { type AppView, getAppView } from "../../appState/appView.ts";
import type { EditorTarget } from "../../appState/selectionSlice.ts";
import { defineStoreSlice } from "../../store/storeSlice.ts";
import { getClipProjectedNotes, trackProjectedNotes } from "./notes/clipNotes.ts";
import { buildScriptRevision } from "./notes/scriptRevision.ts";
import { getActiveTimeSignature } from "./notes/viewMeter.ts";
import type { ProjectedNote, ScriptRevision } from "./projectedNote.ts";
import { type ScriptCommit, scriptCommitPort } from "./scriptCommitPort.ts";
import { readTargetScript, resolveEditorTarget } from "./selectors/editorTarget.ts";

/** A target as it was taken at one moment; what is taken later is another session, even of the same clip. */
export type EditorSessionTarget = EditorTarget & { readonly sessionId: string };

export interface ProjectionSnapshot {
  readonly notes: readonly ProjectedNote[];
  /** The text that the notes come from. */
  readonly activeScript: string;
  readonly revision: ScriptRevision;
}

/** The notes of what is being edited. There is no list of notes anywhere else: each is a line of a script. */
export interface ProjectionState {
  /** Rises when notes have to be read again. */
  projectionVersion: number;
  captureEditorSessionTarget(preferred?: EditorTarget): EditorSessionTarget | null;
  getActiveScript(preferred?: EditorTarget): string;
  /** The same object for as long as target, text and meter are the same. */
  getProjectionSnapshot(preferred?: EditorTarget): ProjectionSnapshot;
  getProjectedNotesForTrack(trackId: string | null | undefined): readonly ProjectedNote[];
  refreshProjection(): void;
  /** Without a track, for all of them. */
  invalidateTrackProjection(trackId?: string): void;
  commitActiveScript(...edit: ScriptCommit): void;
}

interface CachedSnapshot {
  readonly timeSignature: string;
  readonly snapshot: ProjectionSnapshot;
}

const NO_NOTES: readonly ProjectedNote[] = Object.freeze([]);

export const { slice: projectionSlice, store: projectionStore } = defineStoreSlice<ProjectionState>(
  "projection",
  (set) => {
    let latest: CachedSnapshot | null = null;
    return {
      projectionVersion: 0,

      captureEditorSessionTarget(preferred) {
        const target = resolveEditorTarget(getAppView(), preferred);
        return target && { ...target, sessionId: crypto.randomUUID() };
      },

      getActiveScript(preferred) {
        const view = getAppView();
        return readTargetScript(view, resolveEditorTarget(view, preferred));
      },

      getProjectionSnapshot(preferred) {
        const view = getAppView();
        const { entityId, script } = scriptToShow(view, preferred);
        const timeSignature = getActiveTimeSignature(view);
        if (
          latest?.snapshot.revision.entityId !== entityId ||
          latest.snapshot.activeScript !== script ||
          latest.timeSignature !== timeSignature
        ) {
          latest = { timeSignature, snapshot: projectSnapshot(entityId, script, timeSignature) };
        }
        return latest.snapshot;
      },

      getProjectedNotesForTrack: (trackId) => (trackId ? trackProjectedNotes(getAppView(), trackId) : NO_NOTES),

      refreshProjection() {
        latest = null;
        set(({ projectionVersion }) => ({ projectionVersion: projectionVersion + 1 }));
      },

      // The notes of whole tracks are kept with the records that they come from, and go with them.
      invalidateTrackProjection() {
        latest = null;
      },

      commitActiveScript: (...edit) => scriptCommitPort.read().commitActiveScript(...edit),
    };
  },
);

function scriptToShow(view: AppView, preferred: EditorTarget | undefined): { entityId: string; script: string } {
  const target = resolveEditorTarget(view, preferred);
  const { clips, tracks } = view.entities;
  const isClip = target?.kind === "clip";
  const entityId = isClip ? target.clipId : (target?.trackId ?? view.trackId);
  const entity = isClip ? clips.get(entityId) : tracks.get(entityId);
  return { entityId, script: entity?.ravoscript ?? readTargetScript(view, null) };
}

function projectSnapshot(entityId: string, script: string, timeSignature: string): ProjectionSnapshot {
  const notes = getClipProjectedNotes(entityId, script, timeSignature);
  return { notes, activeScript: script, revision: buildScriptRevision(entityId, script, notes) };
}

/*
 * Gives callers the project as the store has it, while the page may show it with pending intents
 * on top. getWorkingAppView checks whether the two can differ at all; if so, buildAcceptedAppView
 * puts the accepted state into the page's view and adds readers of notes bound to the result. The
 * last such view is kept in a module variable and shared between calls.
 */
import { type AppView, getAppView } from "../../../appState/appView.ts";
import { trackProjectedNotes } from "../../read/notes/clipNotes.ts";
import { projectRavoScriptToNotesWithId } from "../../read/notes/projectScript.ts";
import { buildScriptRevision } from "../../read/notes/scriptRevision.ts";
import type { ProjectedNote } from "../../read/projectedNote.ts";
import type { ProjectionState } from "../../read/projectionSlice.ts";
import { acceptedSessionState, currentProjectSession, pendingSessionIntents } from "../projectSession.ts";
import type { AcceptedWorkingState } from "./acceptedWorkingState.ts";
import { installWorkingProjection } from "./installWorkingProjection.ts";

type NoteAccessors = Pick<ProjectionState, "getProjectedNotesForTrack" | "getActiveScript" | "getProjectionSnapshot">;

/** An app view with the readers of notes that the page's store has too. */
type WorkingAppView = AppView & NoteAccessors;

/** For whoever must act on what the store has, and not on what is still on its way there: playing, exporting, agents. */
export function getWorkingAppView(): WorkingAppView {
  const view = getAppView() as WorkingAppView;
  const session = currentProjectSession();
  // With nothing pending there is nothing to leave out, and a session of another project says
  // nothing about this view.
  if (!session || session.projectId !== view.projectId || pendingSessionIntents(session).length === 0) return view;
  const accepted = acceptedSessionState(session);
  return accepted ? buildAcceptedAppView(view, session.projectId, accepted) : view;
}

/**
 * Holds one result, keyed by the very objects it was made from. As long as both stay the same,
 * callers get the same view back; a change of either replaces it.
 */
let latest: { view: AppView; accepted: AcceptedWorkingState; result: WorkingAppView } | null = null;

/** The view with the accepted state in place of what is shown of the project. */
export function buildAcceptedAppView(view: AppView, projectId: string, accepted: AcceptedWorkingState): WorkingAppView {
  if (latest?.view !== view || latest.accepted !== accepted) {
    // The accepted state is given twice, as what the store has and as what is to be shown, so no
    // pending change comes in.
    const project: AppView = { ...view, ...installWorkingProjection(view, projectId, accepted, accepted) };
    latest = { view, accepted, result: { ...project, ...noteAccessorsOf(project) } };
  }
  return latest.result;
}

function noteAccessorsOf(view: AppView): NoteAccessors {
  const { activeClipId, trackId, entities } = view;
  const clip = activeClipId ? entities.clips.get(activeClipId) : undefined;
  // An empty script of the clip counts and stays empty; only a missing one falls back to the
  // track's.
  const activeScript = clip?.ravoscript ?? entities.tracks.get(trackId)?.ravoscript ?? "";
  const timeSignature = view.activeCompositionSettings.timeSignature || "4/4";
  const notesOf = (id: string | null | undefined): readonly ProjectedNote[] =>
    id ? trackProjectedNotes(view, id) : [];
  return {
    getProjectedNotesForTrack: notesOf,
    getActiveScript: () => activeScript,
    getProjectionSnapshot() {
      const clipNotes = clip && projectRavoScriptToNotesWithId(activeScript, clip.id, timeSignature);
      return {
        notes: clipNotes ?? notesOf(trackId),
        activeScript,
        revision: buildScriptRevision(clip?.id ?? trackId, activeScript, clipNotes ?? []),
      };
    },
  };
}

// What a person has done to notes, told in counts and never in notes.

import { parseRavoScript } from "@corvane/midi-shared";
import { type AppView, getAppView } from "../../../appState/appView.ts";
import type { EditorTarget } from "../../../appState/selectionSlice.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";
import { knownScript } from "../../read/notes/projectScript.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import { resolveEditorTarget } from "../../read/selectors/editorTarget.ts";
import { hasAgentProjectChangeSeen, trackChangeDisposition } from "./changeDisposition.ts";

/** What isn't given is taken from what the editor shows. */
interface MidiEdit {
  readonly beforeScript: string;
  readonly afterScript: string;
  readonly operation?: string;
  readonly projectId?: string;
  /**
   * Blank counts as not given.
   */
  readonly trackId?: string | null;
  /**
   * An empty string says that there is no clip, while null, like undefined, falls back to the one
   * shown.
   */
  readonly clipId?: string | null;
  readonly beforeVersion?: number;
  /**
   * Without it, the version before is sent for both.
   */
  readonly afterVersion?: number;
  /**
   * This and the removed count, when given, go before what the difference of the totals would
   * tell.
   */
  readonly addedNoteCount?: number;
  readonly removedNoteCount?: number;
  readonly extraMetadata?: Readonly<Record<string, unknown>>;
}

const EVENTS = {
  manual: "manual_midi_edit_committed",
  live_recording: "live_recording_committed",
} as const;

/**
 * The positional arguments are spread last, so they win over fields of the same name in the edit.
 */
export const trackManualMidiEdit = (
  beforeScript: string,
  afterScript: string,
  operation: string,
  edit: Partial<MidiEdit> = {},
): void => trackMidiEdit("manual", { ...edit, beforeScript, afterScript, operation });

export const trackLiveRecordingCommit = (edit: MidiEdit): void =>
  trackMidiEdit("live_recording", { ...edit, operation: edit.operation ?? "insert" });

/**
 * Everything that reads state, parses or sends is inside the try, so a failure ends as a warning
 * and doesn't reach the edit that is being reported. The event is looked up before it, as the
 * warning names it too.
 */
function trackMidiEdit(source: keyof typeof EVENTS, edit: MidiEdit): void {
  const event = EVENTS[source];
  try {
    const view = getAppView();
    const target = resolveEditorTarget(view);
    // A given track goes first, then that of the editor's target, then the chosen one. If all are
    // blank, nothing is sent.
    const trackId = edit.trackId?.trim() || target?.trackId || view.trackId.trim();
    if (!trackId || edit.beforeScript === edit.afterScript) return;
    const projectId = edit.projectId ?? view.projectId;
    const { operation } = edit;
    telemetryTracker.track(event, projectId, {
      source,
      ...(operation !== undefined && { operation }),
      trackId,
      ...editedClip(view, target, trackId, edit),
      ...countNotes(view, edit),
      ...edit.extraMetadata,
    });
    // Recordings don't count as working on. No run is passed, so the one seen last in the project
    // is reported.
    if (source === "manual" && hasAgentProjectChangeSeen(projectId)) {
      trackChangeDisposition({ action: "edit_after", projectId });
    }
  } catch (error) {
    const reason = errorMessageOf(error, "Unknown error");
    pageLogger.warn("[MidiSourceAnalytics] Failed to queue MIDI source analytics", { event, error: reason });
  }
}

function editedClip(view: AppView, target: EditorTarget | null, trackId: string, edit: MidiEdit) {
  const shownClipId = target?.kind === "clip" ? target.clipId : view.activeClipId;
  const clipId = typeof edit.clipId === "string" ? edit.clipId.trim() || null : shownClipId;
  const { clips, tracks } = view.entities;
  // The clip's version stands in for a missing one, and the track's where no such clip is found.
  // If there is none either, both versions are left out.
  const beforeVersion = edit.beforeVersion ?? clips.get(clipId ?? "")?.version ?? tracks.get(trackId)?.version;
  const afterVersion = edit.afterVersion ?? beforeVersion;
  return {
    clipId,
    ...(beforeVersion !== undefined && { beforeVersion }),
    ...(afterVersion !== undefined && { afterVersion }),
  };
}

function countNotes(view: AppView, { beforeScript, afterScript, addedNoteCount, removedNoteCount }: MidiEdit) {
  const timeSignature = getActiveTimeSignature(view);
  // Uses the count of an already known script if there is one, and parses otherwise. With any
  // error in the script, what was parsed isn't used, and note lines are counted by their prefix.
  const noteCount = (script: string): number => {
    if (!script.trim()) return 0;
    const known = knownScript(script, timeSignature);
    if (known) return known.noteCount;
    const { notes, errors } = parseRavoScript(script, timeSignature);
    if (errors.length === 0) return notes.filter(({ type }) => type === "note").length;
    return script.split("\n").filter((line) => /^\s*N:/.test(line)).length;
  };
  // Only totals are compared, so changed pitches don't show: from one note to two others is 1
  // added and 0 removed, and swapping one for another is 0 and 0.
  const [beforeNoteCount, afterNoteCount] = [noteCount(beforeScript), noteCount(afterScript)];
  const netNoteDelta = afterNoteCount - beforeNoteCount;
  return {
    beforeNoteCount,
    afterNoteCount,
    addedNoteCount: addedNoteCount ?? Math.max(0, netNoteDelta),
    removedNoteCount: removedNoteCount ?? Math.max(0, -netNoteDelta),
    netNoteDelta,
  };
}

import { getAppView } from "../../../appState/appView.ts";
import { reportRuntimeException } from "../../../diagnostics/emitDiagnostic.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { submitClipScriptUpdate } from "../../core/commands/clipCommands.ts";
import { tellUnsavedChange } from "../../core/commands/tellUnsavedSetting.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import type { ProjectMutationOutcome } from "../../core/mutations/mutationOutcome.ts";
import { projectionStore } from "../../read/projectionSlice.ts";
import type { ScriptCommit } from "../../read/scriptCommitPort.ts";
import { readTargetScript, resolveClipEditorTarget } from "../../read/selectors/editorTarget.ts";
import { inActiveMeter } from "./clipEditContext.ts";
import { isActiveClip } from "./openClip.ts";

interface NoteEditOptions {
  /** The clip becomes at least this long. */
  readonly minimumLengthBeats?: number;
  readonly gesture?: HistoryGesture;
  /** Whoever may have to ask again after a restart asks with the same key. */
  readonly requestKey?: string;
}

/**
 * Writes a clip's notes. Edits of a clip that isn't open can be undone only with a gesture: otherwise nobody would see
 * what an undo takes back. Null when there is no such clip, or nothing to write.
 */
export async function writeClipScript(
  clipId: string,
  script: string,
  { minimumLengthBeats, gesture, requestKey }: NoteEditOptions = {},
): Promise<ProjectMutationOutcome | null> {
  const { projectId, entities } = getAppView();
  const clip = entities.clips.get(clipId);
  if (!clip) return null;
  const { trackId, version: expectedVersion } = clip;
  const ravoscript = inActiveMeter(script);
  const lengthBeats = Math.max(clip.lengthBeats, minimumLengthBeats ?? 0);
  const isLonger = lengthBeats !== clip.lengthBeats;
  if (ravoscript === clip.ravoscript && !isLonger) return null;
  const isUndoable = gesture !== undefined || isActiveClip(clipId);
  return submitClipScriptUpdate(
    projectId,
    clipId,
    { ravoscript, expectedVersion, ...(isLonger && { lengthBeats }) },
    { requestKey, history: isUndoable ? { label: "note-edit", scope: { clipId, trackId }, gesture } : undefined },
  );
}

/** The same for an editor, which goes on at once: what the store refuses disappears from the view again. */
export async function commitClipScript(
  clipId: string,
  script: string,
  minimumLengthBeats?: number,
  gesture?: HistoryGesture,
): Promise<void> {
  try {
    const outcome = await writeClipScript(clipId, script, { minimumLengthBeats, gesture });
    if (outcome && outcome.status !== "accepted") tellUnsavedChange(outcome.status, outcome.error);
  } catch (error) {
    pageLogger.error("[clips] Note edit commit failed:", error);
    reportRuntimeException("NOTE_EDIT_COMMIT_FAILED", error);
  }
}

/** Writes the notes of the clip that the editor shows. */
export function commitActiveScript(...[script, preferred, minimumLengthBeats, gesture]: ScriptCommit): void {
  const view = getAppView();
  const target = resolveClipEditorTarget(view, preferred);
  if (!target) {
    const { editorTarget, trackId, activeClipId } = view;
    const context = { preferredTarget: preferred ?? null, editorTarget, trackId, activeClipId };
    pageLogger.warn("[projectionSlice] commitActiveScript requires a clip target", context);
    return;
  }
  const current = readTargetScript(view, target);
  const next = typeof script === "function" ? script(current, target) : script;
  if (next === current && minimumLengthBeats === undefined) return;
  void commitClipScript(target.clipId, next, minimumLengthBeats, gesture);
  projectionStore.getState().refreshProjection();
}

/*
 * Lets the user pick a sound file and turns it into a clip, as steps of a workflow that can be
 * canceled between any two of them. The import and the commit are separate, so a file can already
 * be in the project without a clip. The variables imported and committed record how far it got,
 * and release uses them to decide whether the file has to be given back.
 */
import type { AudioImportResult } from "@corvane/agent";
import type { RequestMediaActionInput } from "@corvane/agent-contracts";
import { countPickedImport, pickAndImportAudio, requestUnreferencedAssetGc } from "@corvane/editors/media";
import { createImportAudioWorkflow, mediaWorkflowError } from "@corvane/editors/recording";
import { pageLogger } from "@corvane/page/log";
import { toToolError } from "../../results/toolError.ts";
import { toolCanceledError } from "../../toolCancellation.ts";
import type { MediaActionContext, MediaActionHandler } from "../requests/mediaAction.ts";
import { findMediaTarget } from "../requests/mediaTracks.ts";
import type { CommittedMediaClip } from "../results/mediaOutcome.ts";
import { commitAgentAudioClip } from "./commitAgentAudioClip.ts";
import { createWorkflowAction } from "./workflowAction.ts";

type ImportAudioInput = Extract<RequestMediaActionInput, { action: "import_audio" }>;

/** The user picks a file, and it becomes a clip. */
export function createImportAudioAction(context: MediaActionContext, input: ImportAudioInput): MediaActionHandler {
  const { port, projectId, clientOpId } = context;
  const { action, trackName, startBeat, clipName } = input;
  // Resolved now to fail early, and again when the picker opens, because the project can change in
  // between.
  let target = findMediaTarget(port, { trackName });
  let imported: AudioImportResult | undefined;
  let committed: CommittedMediaClip | undefined;
  let tellPicked = () => {};

  // Names the workflow and isOpen, which are defined below, so it may be called only once both
  // exist, as the callbacks do.
  const isWanted = () => !workflow.getSnapshot().cancelRequested && context.isCurrent() && isOpen();
  const isOpen = () => {
    try {
      return port.getSnapshot().projectId === projectId;
    } catch {
      // A port that can't give a snapshot counts as a closed project, so the import ends as
      // canceled and not with this error.
      return false;
    }
  };

  const workflow = createImportAudioWorkflow(
    { projectId, trackId: target.trackId, ...(startBeat !== undefined && { startBeat }) },
    {
      onPhaseChange: context.notify,
      async pickAndImport() {
        // Asked before the picker opens, so that a canceled request doesn't show one.
        if (!isWanted()) return { ok: true, cancelled: true };
        const picked = await pickAndImportAudio({ projectId, onPicked: tellPicked });
        if (!picked.ok || picked.cancelled) return picked;
        // Set before the next check, because release finds the file to discard through it.
        imported = picked.importResult;
        if (isWanted()) return picked;
        // The user had already given up when the file was there.
        release();
        return { ok: true, cancelled: true };
      },
      async commitImport({ importResult }) {
        const clipId = crypto.randomUUID();
        committed = await context
          .commit(() => {
            // The commit may have waited for its turn, so the wish is checked again right before
            // the clip is made.
            if (!isWanted()) throw toolCanceledError();
            return commitAgentAudioClip({
              port,
              action,
              target,
              importResult,
              clipId,
              clientOpId,
              ...(startBeat !== undefined && { startBeat }),
              ...(clipName && { clipName }),
            });
          })
          .catch((error) => {
            // Such as the clip that is in the way: without it, neither the user nor the agent could do better.
            throw isWanted() ? mediaWorkflowError("COMMIT_ERROR", toToolError(error).message) : error;
          });
        // The first file of a call that came twice has its clip. This one has none.
        if (committed.asset?.assetId !== importResult.assetId) discardAsset(projectId, importResult.assetId);
        return { trackId: target.trackId, clipId };
      },
    },
  );

  // Discards the file only while no clip was committed from it. Clearing the variable makes a
  // second call do nothing.
  function release(): void {
    if (imported && !committed) discardAsset(projectId, imported.assetId);
    imported = undefined;
  }

  return createWorkflowAction({
    input,
    session: workflow,
    release,
    canceledText: "Import canceled",
    // A function, since the clip doesn't exist yet when the action is built.
    committedClip: () => committed,
    steps: {
      open_picker() {
        target = findMediaTarget(port, target);
        // The callback has to be stored before the workflow starts, because pickAndImport hands it
        // to the picker during that very call.
        return countPickedImport((onPicked) => {
          tellPicked = onPicked;
          return workflow.userOpenPicker();
        });
      },
    },
  });
}

/** Nobody waits for it: what can't be released now is found by the next clean-up. */
function discardAsset(projectId: string, assetId: string): void {
  void requestUnreferencedAssetGc({ projectId, assetId }).then((reply) => {
    if (!reply.ok) pageLogger.debug("[request_media_action] An unused file couldn't be released:", reply.error);
  });
}

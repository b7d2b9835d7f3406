/*
 * Runs one audio import as a media workflow: the user picks a file, the file is imported, and a
 * clip is placed on the track. The whole run goes through runActiveWorkflow, and only a picked
 * file reaches the commit, which places the clip and freezes the public result. A cancel works
 * until that commit begins; from then on the commit decides the outcome.
 */
import type { AudioImportResult } from "@corvane/agent";
import { freezeImportedAudioAsset, type ImportedAudioAsset } from "./mediaResults.ts";
import {
  invalidInput,
  type MediaDestination,
  type MediaSession,
  mediaSession,
  type SessionResult,
} from "./mediaSession.ts";
import { createMediaWorkflow, type MediaWorkflowHooks } from "./mediaWorkflow.ts";
import { mediaWorkflowError } from "./mediaWorkflowError.ts";

interface ImportAudioInput extends MediaDestination {
  readonly projectId: string;
  readonly assetId?: string;
}

export type PickedAudio =
  | { readonly ok: false; readonly error: string }
  | { readonly ok: true; readonly cancelled: true }
  | { readonly ok: true; readonly cancelled?: false; readonly importResult: AudioImportResult };

interface ImportAudioHooks extends MediaWorkflowHooks {
  readonly pickAndImport: (
    request: { readonly projectId: string; readonly assetId?: string },
    signal: AbortSignal,
  ) => Promise<PickedAudio>;
  readonly commitImport: (clip: {
    readonly trackId: string;
    readonly importResult: AudioImportResult;
    readonly startBeat: number;
  }) => Promise<{ readonly trackId: string; readonly clipId: string }>;
}

interface ImportedAudioClip {
  readonly kind: "import_audio";
  readonly trackId: string;
  readonly clipId: string;
  readonly asset: ImportedAudioAsset;
  readonly startBeat: number;
}

export interface ImportAudioWorkflow extends MediaSession<ImportedAudioClip> {
  userOpenPicker(): SessionResult<ImportedAudioClip>;
}

export function createImportAudioWorkflow(input: ImportAudioInput, hooks: ImportAudioHooks): ImportAudioWorkflow {
  const { projectId, trackId, startBeat = 0, assetId } = input;
  const workflow = createMediaWorkflow<ImportedAudioClip>({ ...hooks, kind: "import_audio" });

  const commitPicked = (importResult: AudioImportResult) =>
    workflow.commit(async () => {
      const placed = await hooks.commitImport({ trackId, importResult, startBeat });
      // The result names the track that commitImport answers with, not the one that was asked for.
      const { trackId: ownTrackId, clipId } = placed;
      const asset = freezeImportedAudioAsset(importResult);
      return Object.freeze({ kind: "import_audio", trackId: ownTrackId, clipId, asset, startBeat });
    });

  return {
    ...mediaSession(workflow),
    async userOpenPicker() {
      // An empty id ends the workflow as a failure before the picker opens. The promise resolves
      // with that failure and doesn't reject.
      if (!projectId || !trackId) return workflow.fail(invalidInput("projectId and trackId are required"));
      return workflow.runActiveWorkflow(async ({ signal, wait }) => {
        const picked = await wait(hooks.pickAndImport({ projectId, ...(assetId && { assetId }) }, signal));
        // Made by mediaWorkflowError, the hook's own text survives to the result. A plain error
        // would get the fixed PICKER_ERROR message instead.
        if (!picked.ok) throw mediaWorkflowError("PICKER_ERROR", picked.error, true);
        // The commit can start inside the running interaction because runActiveWorkflow has
        // already released isInTransition.
        return picked.cancelled ? workflow.cancel() : commitPicked(picked.importResult);
      }, "PICKER_ERROR");
    },
  };
}

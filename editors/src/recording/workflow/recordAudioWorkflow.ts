/*
 * Records audio from an input and places it as a clip. userStartCapture asks for permission and
 * starts the capture; userStopAndAccept then saves the take through commit, and userDiscard
 * cancels. The hooks do the real work, while the media workflow decides which step may run and
 * stops a capture whose result isn't wanted.
 */
import type { AudioImportResult } from "@corvane/agent";
import {
  type CaptureTiming,
  freezeImportedAudioAsset,
  type ImportedAudioAsset,
  summarizeCaptureTiming,
} from "./mediaResults.ts";
import {
  type CaptureHooks,
  type CaptureStart,
  invalidInput,
  type MediaDestination,
  type MediaSession,
  mediaSession,
  requirePermission,
  type SessionResult,
} from "./mediaSession.ts";
import { createMediaWorkflow } from "./mediaWorkflow.ts";
import { mediaWorkflowError } from "./mediaWorkflowError.ts";

interface RecordAudioInput extends MediaDestination {
  readonly projectId: string;
  readonly clipName?: string;
}

export interface RecordAudioHooks extends CaptureHooks {
  readonly startCapture: (
    start: CaptureStart,
  ) => Promise<{ readonly ok: true } | { readonly ok: false; readonly error: string }>;
  /** Called again when a capture began only after it had been stopped. */
  readonly abortCapture: () => unknown;
  readonly commitCapture: (take: {
    readonly projectId: string;
    readonly trackId: string;
    readonly startBeat: number;
    readonly clipName?: string;
  }) => Promise<{
    readonly importResult: AudioImportResult;
    readonly capture?: CaptureTiming | null;
    readonly clipId?: string | null;
  }>;
  /** For a capture that doesn't make its clip itself. */
  readonly commitClip?: (clip: {
    readonly trackId: string;
    readonly importResult: AudioImportResult;
    readonly startBeat: number;
  }) => Promise<{ readonly clipId: string }>;
}

interface RecordedAudio {
  readonly kind: "record_audio";
  readonly trackId: string;
  readonly clipId: string;
  readonly asset: ImportedAudioAsset;
  readonly startBeat: number;
  readonly capture?: CaptureTiming;
}

export interface RecordAudioWorkflow extends MediaSession<RecordedAudio> {
  userStartCapture(): Promise<void>;
  userStopAndAccept(): SessionResult<RecordedAudio>;
  userDiscard(): SessionResult<RecordedAudio>;
}

export function createRecordAudioWorkflow(input: RecordAudioInput, hooks: RecordAudioHooks): RecordAudioWorkflow {
  const { projectId, trackId, startBeat = 0, clipName } = input;
  const workflow = createMediaWorkflow<RecordedAudio>({ ...hooks, kind: "record_audio" });
  return {
    ...mediaSession(workflow),

    async userStartCapture() {
      if (!projectId || !trackId) {
        // Settles the workflow without throwing, so the caller learns of it through done or by
        // accepting.
        workflow.fail(invalidInput("projectId and trackId are required"));
        return;
      }
      await workflow.startCapture(async (context) => {
        await requirePermission(context, hooks);
        // An answer with ok false means that no capture began, so the workflow marks none as
        // running and has none to stop.
        const capture = await context.acquireCapture(
          (signal) => hooks.startCapture({ trackId, startBeat, signal }),
          ({ ok }) => ok,
        );
        // Retryable, and with the hook's own text, which a plain error would lose.
        if (!capture.ok) throw mediaWorkflowError("CAPTURE_ERROR", capture.error, true);
      });
    },

    userStopAndAccept: () =>
      workflow.commit(async () => {
        const take = { projectId, trackId, startBeat, ...(clipName && { clipName }) };
        // Once commitCapture has answered, the capture counts as ended. If commitClip fails
        // afterwards, the teardown only cleans up and doesn't call abortCapture.
        const { importResult, capture, clipId } = await workflow.completeCapture(hooks.commitCapture(take));
        const placed = await hooks.commitClip?.({ trackId, importResult, startBeat });
        // The clip id is the first one known: from commitClip, then from commitCapture, then the
        // asset id. With neither hook giving one, the asset "asset" gets the clip id "asset". A
        // capture that is null or missing leaves no capture field.
        return Object.freeze({
          kind: "record_audio",
          trackId,
          clipId: placed?.clipId ?? clipId ?? importResult.assetId,
          asset: freezeImportedAudioAsset(importResult),
          startBeat,
          ...(capture && { capture: summarizeCaptureTiming(capture) }),
        });
      }),

    userDiscard: workflow.cancel,
  };
}

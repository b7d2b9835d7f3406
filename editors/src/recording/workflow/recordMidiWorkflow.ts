/*
 * Drives one MIDI take from the request to record until its notes are committed or dropped. The
 * shared media workflow holds the state, while the hooks do the capturing and the saving. Starting
 * asks for permission and then acquires the capture; accepting stops the capture, freezes its
 * notes and commits them; discarding is the workflow's own cancel.
 */
import type { NoteValues } from "@corvane/page/project/read";
import { freezeRecordedNotes } from "./mediaResults.ts";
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
import { toMediaWorkflowError } from "./mediaWorkflowError.ts";

interface RecordMidiInput extends MediaDestination {
  readonly clipId?: string;
}

interface RecordMidiHooks extends CaptureHooks {
  readonly startCapture: (start: CaptureStart) => unknown;
  readonly stopCapture: () => readonly NoteValues[] | Promise<readonly NoteValues[]>;
  /** Called again when a capture began only after it had been discarded. */
  readonly discardCapture: () => unknown;
  readonly commitNotes: (take: {
    readonly trackId: string;
    readonly clipId?: string;
    readonly notes: readonly NoteValues[];
    readonly startBeat: number;
  }) => Promise<{ readonly trackId: string; readonly clipId?: string | null; readonly noteCount: number }>;
}

interface RecordedMidi {
  readonly kind: "record_midi";
  readonly trackId: string;
  readonly clipId: string | null;
  readonly noteCount: number;
  readonly notes: readonly NoteValues[];
  readonly startBeat: number;
}

export interface RecordMidiWorkflow extends MediaSession<RecordedMidi> {
  userStartRecording(): Promise<void>;
  userStopAndAccept(): SessionResult<RecordedMidi>;
  userDiscard(): SessionResult<RecordedMidi>;
}

export function createRecordMidiWorkflow(input: RecordMidiInput, hooks: RecordMidiHooks): RecordMidiWorkflow {
  // The same start beat goes to the capture, the commit and the result, so the default is set once
  // here.
  const { trackId, clipId, startBeat = 0 } = input;
  const workflow = createMediaWorkflow<RecordedMidi>({
    ...hooks,
    kind: "record_midi",
    abortCapture: hooks.discardCapture,
  });

  // The hook is called and awaited inside the `try`, so a direct throw and a rejected promise both
  // go through `toMediaWorkflowError`. Errors from `commitNotes` don't pass through here.
  async function stopCapture() {
    try {
      return freezeRecordedNotes(await workflow.completeCapture(hooks.stopCapture()));
    } catch (error) {
      throw toMediaWorkflowError(error, "CAPTURE_ERROR");
    }
  }

  return {
    ...mediaSession(workflow),

    async userStartRecording() {
      // An empty id is refused before permission is asked. The failure goes to the workflow; it
      // isn't thrown from here.
      if (!trackId) {
        workflow.fail(invalidInput("trackId is required"));
        return;
      }
      await workflow.startCapture(async (context) => {
        await requirePermission(context, hooks);
        await context.acquireCapture((signal) => hooks.startCapture({ trackId, startBeat, signal }));
      });
    },

    userStopAndAccept: () =>
      workflow.commit(async () => {
        const notes = await stopCapture();
        // A missing or empty `clipId` is left out of the take altogether, not passed as undefined.
        const saved = await hooks.commitNotes({ trackId, ...(clipId && { clipId }), notes, startBeat });
        // The clip id that the save reports wins over the one asked for.
        return Object.freeze({
          kind: "record_midi",
          trackId: saved.trackId,
          clipId: saved.clipId ?? clipId ?? null,
          noteCount: saved.noteCount,
          notes,
          startBeat,
        });
      }),

    userDiscard: workflow.cancel,
  };
}

/*
 * Records the audio input and turns the take into a clip, in two saves: first the sound, through
 * commitCapture, then the clip, through commitClip. The destination chosen at the start and the
 * take from the first save are kept in variables that the later callbacks rely on, so the order of
 * the phases matters. The take is given up for clearing only after its clip is in the project. A
 * watch on the input runs while recording and ends the take by itself if the input goes away.
 */
import type { CommittedTake, TakeDestination } from "@corvane/agent";
import type { RequestMediaActionInput } from "@corvane/agent-contracts";
import {
  abortAudioCapture,
  checkAudioRecordingAvailable,
  commitAudioCaptureClip,
  startAudioCapture,
} from "@corvane/editors/media";
import {
  createInputWatch,
  createRecordAudioWorkflow,
  mediaWorkflowError,
  missingSound,
  readSilentTake,
  UNSAVED_TAKE,
  whenInputIsGone,
} from "@corvane/editors/recording";
import { desktopBridge } from "@corvane/page/desktop";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { postHistoryNotice } from "@corvane/page/project/core";
import type { MediaActionContext, MediaActionHandler } from "../requests/mediaAction.ts";
import { findMediaTarget, findOpenPlace } from "../requests/mediaTracks.ts";
import type { CommittedMediaClip } from "../results/mediaOutcome.ts";
import { commitAgentAudioClip } from "./commitAgentAudioClip.ts";
import { commitTake } from "./commitTake.ts";
import { createWorkflowAction } from "./workflowAction.ts";

type RecordAudioInput = Extract<RequestMediaActionInput, { action: "record_audio" }>;

const UNNAMED_TAKE = "Recording";

/** The user sings or plays into the audio input, and it becomes a clip. */
export function createRecordAudioAction(context: MediaActionContext, input: RecordAudioInput): MediaActionHandler {
  const { port, projectId, clientOpId } = context;
  const { action, trackName, startBeat, clipName = UNNAMED_TAKE } = input;
  let target = findMediaTarget(port, { trackName });
  let destination: TakeDestination | undefined;
  let capture: ReturnType<typeof startAudioCapture> | undefined;
  let take: CommittedTake | undefined;
  let committed: CommittedMediaClip | undefined;
  let endWatch = () => {};

  /** Where the take goes if this page doesn't live to place it. */
  function chooseDestination(): TakeDestination {
    // Read when the capture starts, after the start step has resolved the target anew.
    const { trackId } = target;
    return { projectId, trackId, startBeat: findOpenPlace(port, trackId, startBeat), clipName };
  }

  const workflow = createRecordAudioWorkflow(
    {
      projectId,
      trackId: target.trackId,
      ...(startBeat !== undefined && { startBeat }),
      clipName,
    },
    {
      onPhaseChange: context.notify,
      // Wrapped in a function because endWatch is replaced once the recording runs; passing it
      // directly would keep the empty one.
      cleanup: () => endWatch(),
      requestPermission: checkAudioRecordingAvailable,
      startCapture({ signal }) {
        destination = chooseDestination();
        // Holds the promise and not its result, so an abort that comes while the capture is still
        // starting can wait for the outcome.
        capture = startAudioCapture({ destination, signal });
        return capture;
      },
      async abortCapture() {
        const started = capture;
        // Cleared before the wait, so a second abort finds nothing to stop.
        capture = undefined;
        // One that was refused has left the recording of somebody else running.
        if ((await started)?.ok) await abortAudioCapture();
      },
      async commitCapture() {
        // The user wants this take. When it can't be saved now, the main process keeps it, unless it is told to stop it.
        capture = undefined;
        // From here on the take is being saved, and a lost input must no longer press stop.
        endWatch();
        try {
          // The destination is there because startCapture sets it before it begins to capture.
          take = await commitAudioCaptureClip(destination!);
          return take;
        } catch (error) {
          throw mediaWorkflowError("COMMIT_ERROR", errorMessageOf(error, UNSAVED_TAKE));
        }
      },
      async commitClip({ importResult }) {
        // With the take's own id, a recovery of the same take can't make a second clip.
        const { requestKey: clipId } = take!;
        // Goes through commitTake, so the take is saved even if the agent was stopped during the
        // recording.
        committed = await commitTake(context, () =>
          commitAgentAudioClip({
            port,
            action,
            target,
            importResult,
            clipId,
            clientOpId,
            clipName,
            ...(startBeat !== undefined && { startBeat }),
          }),
        ).catch((error) => {
          // The cause goes to the log, while the user is told in fixed words that the take wasn't
          // saved.
          pageLogger.error("[request_media_action] The clip of a recording couldn't be made", error);
          throw mediaWorkflowError("COMMIT_ERROR", UNSAVED_TAKE);
        });
        const remarks = [
          ["SOUND_MISSING", missingSound(take!.capture)],
          ["SOUND_SILENT", await readSilentTake(importResult.contentHash)],
        ] as const;
        // Runs after the clip is made, so a take with missing or silent sound is still kept. Each
        // remark reaches the agent as a warning and the user as a notice.
        for (const [code, message] of remarks) {
          if (!message) continue;
          committed = { ...committed, warnings: [...(committed.warnings ?? []), { code, message }] };
          postHistoryNotice({ type: "warn", message });
        }
        // Comes after the commit on purpose: if that throws, this line isn't reached and the main
        // process still has the sound.
        await forgetTake(clipId);
        return { clipId };
      },
    },
  );

  return createWorkflowAction({
    input,
    session: workflow,
    canceledText: "Recording discarded",
    committedClip: () => committed,
    steps: {
      async start() {
        target = findMediaTarget(port, target);
        // Created before the capture starts and used after it, so the watch can compare with how
        // things were beforehand.
        const findTrouble = createInputWatch();
        await workflow.userStartCapture();
        // The start can end without a recording, for example when it is refused; then there is no
        // input to watch.
        if (workflow.getSnapshot().phase !== "active") return;
        endWatch = whenInputIsGone(findTrouble, (message) => {
          postHistoryNotice({ type: "error", message });
          // Accepts and doesn't discard, so what was played before the input went away becomes a
          // clip.
          context.press("stop_accept");
        });
      },
      stop_accept: workflow.userStopAndAccept,
    },
  });
}

/** Until then, the main process keeps the take's sound, and brings it back when the project opens the next time. */
async function forgetTake(requestKey: string): Promise<void> {
  // The clip is already saved at this point, so a failure here is logged and not thrown.
  try {
    // Without the desktop bridge the answer is undefined, and nothing is cleared or reported.
    const answer = await desktopBridge()?.audioRecording?.forgetTake({ requestKey });
    // Turns a refusal into an error, so it ends in the same log line as a failed call.
    if (answer && !answer.ok) throw new Error(answer.error);
  } catch (error) {
    pageLogger.warn("[request_media_action] The file of a saved take couldn't be cleared away", error);
  }
}

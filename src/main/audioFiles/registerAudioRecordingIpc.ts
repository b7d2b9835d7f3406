/*
 * Connects the pages to the recording of takes. A take begins with startCapture and ends either
 * with commitClip, which stops it and imports its sound, or with stopCapture, which aborts it. The
 * requestKey that a commit returns is the take's id, and forgetTake expects it back once the take
 * is no longer needed. Takes that got no clip come back through recoverTakes.
 */
import { audioRecordingEdge, registerPlainEdge, type TakeDestination } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { isFiniteNumber, isNonEmptyText, isRecord } from "@corvane/sound-catalog";
import { beforeAudioHostEnds } from "../audioSidecar/index.ts";
import { getLocalProjectRepository, getUserDataDirectory, holdAssets } from "../localProject/index.ts";
import { answerMediaFailure } from "./mediaErrors.ts";
import { cleanupIncompleteAudioRecordingCaptures } from "./recording/capturePaths.ts";
import { abortAudioInputCapture, keepRunningTake, startAudioInputCapture } from "./recording/inputCapture.ts";
import {
  commitRecordedAudioClip,
  forgetTake,
  listAssetIdsHeldByTakes,
  recoverTakes,
  TakeError,
} from "./recording/recordedTakes.ts";

interface AudioRecordingChannelsOptions {
  desktop: Pick<Desktop, "requests">;
  assertTrustedSender: (request: PageRequest) => void;
}

const DESTINATION_REQUIRED = { ok: false, error: "projectId, trackId, and startBeat are required" } as const;

export function registerAudioRecordingIpc({ desktop, assertTrustedSender }: AudioRecordingChannelsOptions): void {
  // Not awaited, so registering stays synchronous and requests may arrive while the cleanup still
  // runs.
  void cleanupIncompleteAudioRecordingCaptures(getUserDataDirectory());
  beforeAudioHostEnds(keepRunningTake);
  // The store gets the function and not a list, since the takes on the disk change while the
  // program runs.
  holdAssets(listAssetIdsHeldByTakes);

  registerPlainEdge(
    desktop.requests,
    audioRecordingEdge,
    {
      async startCapture({ sender }, input) {
        const destination = destinationOf(input);
        if (!destination) return DESTINATION_REQUIRED;
        // The cast holds, as destinationOf has already returned null for input that isn't a
        // record.
        const { transportStartSeconds } = input as Record<string, unknown>;
        const wantedStart = isFiniteNumber(transportStartSeconds) ? { transportStartSeconds } : {};
        return { ok: true, ...(await startAudioInputCapture({ ...destination, ...wantedStart }, sender!)) };
      },
      async stopCapture() {
        await abortAudioInputCapture();
        return { ok: true };
      },
      async commitClip(_, input) {
        const destination = destinationOf(input);
        if (!destination) return DESTINATION_REQUIRED;
        // A take with a frameCount of 0 throws a TakeError here, which answerFailure below turns
        // into the answer.
        return { ok: true, ...(await commitRecordedAudioClip({ repo: getLocalProjectRepository(), ...destination })) };
      },
      async recoverTakes(_, input) {
        const projectId = isRecord(input) ? input.projectId : undefined;
        if (!isNonEmptyText(projectId)) return { ok: false, error: "projectId is required" };
        return { ok: true, takes: await recoverTakes(getLocalProjectRepository(), projectId) };
      },
      async forgetTake(_, input) {
        const requestKey = isRecord(input) ? input.requestKey : undefined;
        if (!isNonEmptyText(requestKey)) return { ok: false, error: "requestKey is required" };
        // A key without a readable record changes nothing, and a take whose imported sound can't
        // be found in the project stays. So ok: true doesn't prove that something was removed.
        await forgetTake(getLocalProjectRepository(), requestKey);
        return { ok: true };
      },
    },
    {
      assertTrustedSender,
      answerFailure(error, channel) {
        const failure = answerMediaFailure(error, channel);
        // The message of a TakeError tells the user whether the take is kept, so it replaces the
        // general text. It has to come after the spread, which would overwrite it otherwise.
        return error instanceof TakeError ? { ...failure, error: error.message } : failure;
      },
    },
  );
}

function destinationOf(input: unknown): TakeDestination | null {
  const { projectId, trackId, startBeat, clipName } = isRecord(input) ? input : {};
  // Only finiteness is asked of startBeat, so 0 is a valid place for a take.
  if (!isNonEmptyText(projectId) || !isNonEmptyText(trackId) || !isFiniteNumber(startBeat)) return null;
  return { projectId, trackId, startBeat, ...(isNonEmptyText(clipName) && { clipName }) };
}

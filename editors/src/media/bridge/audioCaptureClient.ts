/*
 * Starts, aborts and commits an audio recording over the desktop bridge, which each function looks
 * up anew. Starting returns its failures as values, while aborting and committing throw them as
 * errors by way of `succeed`. What the bridge reports as a failure goes through
 * `publicMediaErrorMessage` first, with a fallback text for the step that failed.
 */
import type { CommittedTake, TakeDestination } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import type { MediaRequestFailure } from "./audioImportClient.ts";
import { MEDIA_ERROR_MESSAGES, type MediaErrorCode, publicMediaErrorMessage } from "./mediaErrorMessages.ts";

/**
 * Looks only for the bridge and asks no device, so starting can still fail after an `ok` here.
 */
export const checkAudioRecordingAvailable = () =>
  desktopBridge()?.audioRecording
    ? ({ ok: true } as const)
    : ({ ok: false, code: "DEVICE_UNAVAILABLE", message: MEDIA_ERROR_MESSAGES.recording_unavailable } as const);

interface AudioCaptureStart {
  /** The main process keeps it, so that the take finds its place also when this page is gone. */
  readonly destination: TakeDestination;
  readonly signal: AbortSignal;
  readonly transportStartSeconds?: number;
}

export async function startAudioCapture({
  destination,
  signal,
  transportStartSeconds,
}: AudioCaptureStart): Promise<{ readonly ok: true; readonly transportStartSeconds?: number } | MediaRequestFailure> {
  const recording = desktopBridge()?.audioRecording;
  if (!recording) return { ok: false, error: MEDIA_ERROR_MESSAGES.recording_unavailable };
  // The signal is read once, before the request goes out: an abort after that doesn't change the
  // reply.
  if (signal.aborted) return { ok: false, error: MEDIA_ERROR_MESSAGES.capture_cancelled };
  // Compared with undefined, so that a start at 0 seconds is sent along; without a time the key is
  // left out altogether.
  const start = transportStartSeconds === undefined ? {} : { transportStartSeconds };
  try {
    const reply = await recording.startCapture({ ...destination, ...start });
    return reply.ok ? reply : { ok: false, error: publicMediaErrorMessage(reply.error, "capture_start_failed") };
  } catch (error) {
    return { ok: false, error: publicMediaErrorMessage(error, "capture_start_failed") };
  }
}

/** Throws the take away. Fails with a text for the user. */
export async function abortAudioCapture(): Promise<void> {
  const recording = desktopBridge()?.audioRecording;
  // Without a bridge there is no capture to stop, so this resolves quietly, whereas a commit
  // throws.
  if (recording) await succeed(recording.stopCapture(), "capture_abort_failed");
}

/** Ends the take and keeps its sound. Fails with a text for the user. */
export async function commitAudioCaptureClip(destination: TakeDestination): Promise<CommittedTake> {
  const recording = desktopBridge()?.audioRecording;
  if (!recording) throw new Error(MEDIA_ERROR_MESSAGES.recording_unavailable);
  const { requestKey, importResult, capture } = await succeed(
    recording.commitClip(destination),
    "capture_commit_failed",
  );
  // A reply can be `ok` and still bring no import result. That counts as a failure, so a returned
  // take has one.
  if (!importResult) throw new Error(MEDIA_ERROR_MESSAGES.capture_commit_failed);
  return { requestKey, importResult, capture };
}

async function succeed<Reply extends { readonly ok: boolean }>(
  asked: Promise<Reply>,
  fallback: MediaErrorCode,
): Promise<Extract<Reply, { readonly ok: true }>> {
  // A rejected call gets the shape of a refused one, so both end in the throw below. A refusal
  // without an `error` passes null on, which gives the fallback text.
  const reply = await asked.catch((error: unknown) => ({ ok: false, error }) as const);
  if (reply.ok) return reply as Extract<Reply, { readonly ok: true }>;
  throw new Error(publicMediaErrorMessage("error" in reply ? reply.error : null, fallback));
}

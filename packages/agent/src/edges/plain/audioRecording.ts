import type { InputCaptureStopPayload } from "../../audioEngine/index.ts";
import type { AudioImportResult, MediaFailure } from "./audioImport.ts";
import { plainChannel } from "./plainEdge.ts";

/** Where a take belongs. The main process keeps it, so that the take finds its place also when nobody stops it. */
export interface TakeDestination {
  projectId: string;
  trackId: string;
  startBeat: number;
  clipName?: string;
}

export interface CommittedTake {
  /**
   * To create the clip with. Nothing of the take is thrown away until `forgetTake` is called with it, and the same key never
   * makes two clips.
   */
  requestKey: string;
  importResult: AudioImportResult;
  capture: InputCaptureStopPayload;
}

/** A take that the page, the window or the audio host left behind. */
export type RecoveredTake =
  | (TakeDestination & CommittedTake & { ok: true })
  /** The text is meant for the user. The take's file is still there. */
  | (TakeDestination & { ok: false; error: string });

export const audioRecordingEdge = {
  /** Refused while another take runs. */
  startCapture: plainChannel<
    (
      input: TakeDestination & { transportStartSeconds?: number },
    ) => { ok: true; transportStartSeconds: number } | MediaFailure
  >("audio-recording/start-capture", 1),
  /** Throws the take away. */
  stopCapture: plainChannel<() => { ok: true } | MediaFailure>("audio-recording/stop-capture"),
  commitClip: plainChannel<(input: TakeDestination) => ({ ok: true } & CommittedTake) | MediaFailure>(
    "audio-recording/commit-clip",
    1,
  ),
  /** To be asked when a project opens: each of its kept takes still needs a clip. */
  recoverTakes: plainChannel<(input: { projectId: string }) => { ok: true; takes: RecoveredTake[] } | MediaFailure>(
    "audio-recording/recover-takes",
    1,
  ),
  /** To be called once the take's clip has been accepted. */
  forgetTake: plainChannel<(input: { requestKey: string }) => { ok: true } | MediaFailure>(
    "audio-recording/forget-take",
    1,
  ),
};

/*
 * Holds what workflows built on the media workflow share: the session that is handed to the user
 * interface, the destination of the result, and the permission step before a capture. The
 * permission step runs inside an operation of the workflow and reports a refusal by throwing.
 */
import type { MediaWorkflow, MediaWorkflowContext, MediaWorkflowHooks, MediaWorkflowResult } from "./mediaWorkflow.ts";
import { type MediaWorkflowErrorCode, mediaWorkflowError, mediaWorkflowErrorFromCode } from "./mediaWorkflowError.ts";

/** A workflow as whoever shows it to the user holds it. Each kind adds what the user can do. */
export interface MediaSession<Data> extends Pick<MediaWorkflow<Data>, "done" | "getSnapshot" | "cancel" | "cleanup"> {
  readonly session: MediaWorkflow<Data>;
}

export const mediaSession = <Data>(session: MediaWorkflow<Data>): MediaSession<Data> => {
  // The methods can be taken off the workflow because they are closures and don't use "this".
  const { done, getSnapshot, cancel, cleanup } = session;
  return { session, done, getSnapshot, cancel, cleanup };
};

/** Where the result goes. */
export interface MediaDestination {
  readonly trackId: string;
  readonly startBeat?: number;
}

export interface CaptureStart {
  readonly trackId: string;
  readonly startBeat: number;
  readonly signal: AbortSignal;
}

type DevicePermission = { readonly ok: true } | { readonly ok: false; readonly code: MediaWorkflowErrorCode };

export interface CaptureHooks extends MediaWorkflowHooks {
  readonly requestPermission: (signal: AbortSignal) => DevicePermission | Promise<DevicePermission>;
}

export async function requirePermission(context: MediaWorkflowContext, hooks: CaptureHooks): Promise<void> {
  // A cancel while the user is being asked makes wait throw, so a late permission doesn't lead on
  // to the capture.
  const permission = await context.wait(hooks.requestPermission(context.signal));
  if (!permission.ok) throw mediaWorkflowErrorFromCode(permission.code);
}

export const invalidInput = (message: string) => mediaWorkflowError("INVALID_INPUT", message);

export type SessionResult<Data> = Promise<MediaWorkflowResult<Data>>;

/*
 * Holds one question to the user until a single outcome settles it. Gestures enter through
 * handleGesture, which lets the action's handler do the work, while expire is the way in for
 * endings from outside. Both lead to settle, which turns the first outcome into the tool result,
 * resolves done and tells the listeners. The state they share is result, ending and running: the
 * first two shut out further gestures, and the third keeps a second gesture from starting work
 * beside the first.
 */
import type { RequestMediaActionInput, RequestMediaActionPublicAction } from "@corvane/agent-contracts";
import { errorMessageOf } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import { isRecord } from "@corvane/sound-catalog";
import type { ToolResultEnvelope } from "../../results/toolResultEnvelope.ts";
import { isToolCanceledError, toolCanceledError } from "../../toolCancellation.ts";
import { type MediaActionOutcome, mediaActionFailure } from "../results/mediaOutcome.ts";
import { mediaOutcomeToToolResult } from "../results/mediaResult.ts";
import {
  type CreateMediaAction,
  type MediaActionContext,
  type MediaActionFields,
  type MediaRequestGesture,
  type MediaRequestPhase,
  mediaRequestUserActions,
} from "./mediaAction.ts";
import { findMediaTarget, mediaTrackKindProblem } from "./mediaTracks.ts";

export interface MediaRequestSnapshot extends MediaActionFields {
  readonly requestId: string;
  readonly toolCallId: string;
  readonly projectId: string;
  readonly chatId: string | null;
  readonly action: RequestMediaActionPublicAction;
  readonly phase: MediaRequestPhase;
  readonly input: RequestMediaActionInput;
  /** It is being ended, and not by the user. */
  readonly expired: boolean;
  /**
   * False as soon as an ending has begun, even while the phase still reads "active".
   */
  readonly interactive: boolean;
  readonly availableGestures: readonly MediaRequestGesture[];
}

/** What the agent has asked of the user, for as long as they haven't answered. */
export interface MediaRequest
  extends Pick<MediaRequestSnapshot, "requestId" | "toolCallId" | "projectId" | "chatId" | "action"> {
  /** Never fails. */
  readonly done: Promise<ToolResultEnvelope>;
  readonly isCurrent: () => boolean;
  subscribe(listener: () => void): () => void;
  getSnapshot(): MediaRequestSnapshot;
  handleGesture(gesture: MediaRequestGesture): Promise<void>;
  /** For every ending that isn't the user's wish. A take that is being recorded is kept then. */
  expire(reason?: string): Promise<ToolResultEnvelope>;
  cleanup(): unknown;
}

interface MediaRequestOptions extends Omit<MediaActionContext, "notify" | "press"> {
  readonly input: RequestMediaActionInput;
}

export function createMediaRequest(options: MediaRequestOptions, createAction: CreateMediaAction): MediaRequest {
  const { input, port, isCurrent, requestId, toolCallId, projectId, chatId, runId } = options;
  const { action } = input;
  const call = { requestId, stepId: toolCallId, ...(runId && { runId }) };
  const { promise: done, resolve } = Promise.withResolvers<ToolResultEnvelope>();
  const changes = createEventChannel("mediaRequest");
  let result: ToolResultEnvelope | null = null;
  let ending: Promise<ToolResultEnvelope> | null = null;
  let running: Promise<void> | null = null;

  // Looked up once at the start, so that later checks find the track by its id after a rename. An
  // input without a trackName has no target.
  const target = "trackName" in input ? findMediaTarget(port, input) : undefined;
  // An action may press only after createAction has returned, since handleGesture reads the
  // handler through getSnapshot.
  const press = (gesture: MediaRequestGesture) => void handleGesture(gesture);
  const handler = createAction({ ...options, notify: changes.emit, press }, input);
  const isOver = () => result !== null || ending !== null;

  /** The first ending holds. */
  function settle(outcome: MediaActionOutcome): ToolResultEnvelope {
    if (result) return result;
    // The result is set before the listeners hear of it, so the snapshot they then take already
    // shows the final phase.
    result = mediaOutcomeToToolResult(call, action, outcome);
    resolve(result);
    changes.emit();
    return result;
  }

  function getSnapshot(): MediaRequestSnapshot {
    const data = isRecord(result?.data) ? result.data : undefined;
    // Once there is a result, its phase goes before the handler's.
    const phase = (data?.phase as MediaRequestPhase | undefined) ?? handler.getPhase();
    const fields = handler.getFields();
    return Object.freeze({
      requestId,
      toolCallId,
      projectId,
      chatId,
      action,
      input,
      phase,
      ...fields,
      committed: fields.committed || data?.mutation !== undefined,
      expired: ending !== null,
      interactive: !isOver(),
      availableGestures: Object.freeze(mediaRequestUserActions(action, phase)),
    });
  }

  function expire(reason = "Media request expired"): Promise<ToolResultEnvelope> {
    if (result) return done;
    // Later callers get the ending that is already under way, so the first reason holds.
    ending ??= end(reason);
    return ending;
  }

  async function end(reason: string): Promise<ToolResultEnvelope> {
    try {
      // Cancel is reached only when there was no take to keep or keeping it gave no outcome. A
      // record_audio request in phase "active" is thus accepted, while one still in
      // "awaiting_user" is canceled.
      return settle((await keepTake()) ?? (await handler.cancel(reason)));
    } catch (error) {
      return settle(mediaActionFailure("UNKNOWN", errorMessageOf(error, reason), false));
    }
  }

  /** Only the user throws away what they have played. One that hadn't begun yet has nothing to keep. */
  async function keepTake(): Promise<MediaActionOutcome | undefined> {
    if (!mediaRequestUserActions(action, handler.getPhase()).includes("stop_accept")) return undefined;
    // A take that can't be kept counts as none, and the ending goes on to cancel.
    return handler.handleGesture("stop_accept").catch(() => undefined);
  }

  // Doesn't wait for a gesture that is still running: the user can cancel in the middle of it. If
  // the cancel settles first, perform finds the request over and drops its own outcome.
  async function giveUp(reason: string): Promise<void> {
    try {
      settle(await handler.cancel(reason));
    } catch (error) {
      settle(mediaActionFailure("UNKNOWN", errorMessageOf(error, "Media request canceled"), false));
    }
  }

  async function perform(gesture: MediaRequestGesture): Promise<void> {
    try {
      if (!isCurrent()) throw toolCanceledError();
      // The track may have been changed or removed while the user was away, so it is checked again
      // before work begins. Not for "stop_accept": by then the take has been played, and a refusal
      // would end the request without it.
      const problem = gesture === "stop_accept" ? undefined : mediaTrackKindProblem(port, input, target);
      const outcome = problem
        ? mediaActionFailure("INVALID_INPUT", problem, false)
        : await handler.handleGesture(gesture);
      // An ending may have begun during the await, and the result is then left to it.
      if (isOver()) return;
      if (outcome) settle(outcome);
      else changes.emit();
    } catch (error) {
      if (isOver()) return;
      const message = errorMessageOf(error, "Media request failed");
      // A canceled call or a switched project goes through expire, which still tries to keep a
      // take. The switch is known only by the words of the message.
      if (isToolCanceledError(error) || /project switched/i.test(message)) await expire(message);
      else settle(mediaActionFailure("UNKNOWN", message));
    }
  }

  async function handleGesture(gesture: MediaRequestGesture): Promise<void> {
    // A press from a card that is out of date is ignored without an error.
    if (isOver() || !getSnapshot().availableGestures.includes(gesture)) return;
    if (gesture === "discard") return giveUp("Media request discarded");
    if (gesture === "cancel") return giveUp("Media request canceled");
    // A second press of the same button means the first.
    running ??= perform(gesture).finally(() => {
      // Cleared when the work is over, so that "stop_accept" can be performed after "start".
      running = null;
    });
    // A gesture that arrives while another runs waits for that one and isn't performed afterwards,
    // even if it is a different one.
    await running;
  }

  // A wrong track settles the request before it is handed out: the caller gets it with done
  // already resolved, and it takes no gestures.
  const problem = mediaTrackKindProblem(port, input);
  if (problem) settle(mediaActionFailure("INVALID_INPUT", problem, false));

  return {
    requestId,
    toolCallId,
    projectId,
    chatId,
    action,
    done,
    isCurrent,
    getSnapshot,
    expire,
    subscribe: changes.on,
    handleGesture,
    cleanup: () => handler.cleanup(),
  };
}

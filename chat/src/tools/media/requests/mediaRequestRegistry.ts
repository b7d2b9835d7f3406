/*
 * Keeps the open media requests under their request ids and sees to it that each one ends. The
 * register method is the only way in, and an entry leaves when its request's done resolves. The
 * timer, the poll and the cancel methods therefore never delete an entry: they call expire, and
 * the removal follows from that. Changes of a request are passed on to the registry's own
 * listeners. Code that calls getMediaRequestRegistry shares one instance, made at the first call.
 */
import { createEventChannel } from "@corvane/page/store";
import type { MediaRequest, MediaRequestSnapshot } from "./mediaRequest.ts";

/** So long, the user may leave a request unanswered. */
export const MEDIA_REQUEST_TTL_MS = 30 * 60_000;
export const MEDIA_REQUEST_MAX_GLOBAL = 32;
export const MEDIA_REQUEST_MAX_PER_PROJECT = 8;
export const MEDIA_REQUEST_CANCEL_POLL_MS = 250;

interface Entry {
  readonly owner: MediaRequest;
  readonly timeToLive: ReturnType<typeof setTimeout>;
  readonly unsubscribe: () => void;
}

/** What the agent waits for the user to do, in all chats. */
export class MediaRequestRegistry {
  readonly #entries = new Map<string, Entry>();
  readonly #changes = createEventChannel("mediaRequests");
  #poll: ReturnType<typeof setInterval> | undefined;

  subscribe = this.#changes.on;

  get size(): number {
    return this.#entries.size;
  }

  getByRequestId = (requestId: string): MediaRequest | null => this.#entries.get(requestId)?.owner ?? null;
  getByToolCallId = (toolCallId: string): MediaRequest | null =>
    this.#requests().find((request) => request.toolCallId === toolCallId) ?? null;
  getPublicSnapshot = (toolCallId: string): MediaRequestSnapshot | null =>
    this.getByToolCallId(toolCallId)?.getSnapshot() ?? null;
  listForProject = (projectId: string): readonly MediaRequest[] =>
    this.#requests().filter((request) => request.projectId === projectId);

  /** Fails when there are too many. */
  register(request: MediaRequest): void {
    const { requestId, toolCallId, projectId } = request;
    const known = this.getByToolCallId(toolCallId);
    // The same request registered twice passes here, but fails at the next check by its requestId.
    if (known && known.requestId !== requestId) {
      throw new Error(`Media request already registered for toolCallId ${toolCallId}`);
    }
    if (this.#entries.has(requestId)) throw new Error(`Media request already registered for requestId ${requestId}`);
    // runRequestMediaAction looks for the word "overflow" to tell a full registry from other
    // failures.
    const overflow = "Media request registry overflow:";
    if (this.size >= MEDIA_REQUEST_MAX_GLOBAL) {
      throw new Error(`${overflow} global cap ${MEDIA_REQUEST_MAX_GLOBAL} reached`);
    }
    // Counted before adding: with 8 requests open in a project the ninth throws, even if the
    // global cap of 32 leaves room.
    if (this.listForProject(projectId).length >= MEDIA_REQUEST_MAX_PER_PROJECT) {
      throw new Error(`${overflow} per-project cap ${MEDIA_REQUEST_MAX_PER_PROJECT} reached for ${projectId}`);
    }

    // What the user has begun by then ends by itself.
    const endIfUnanswered = () => {
      if (request.getSnapshot().phase === "awaiting_user") void request.expire("Media request expired");
    };
    this.#entries.set(requestId, {
      owner: request,
      timeToLive: setTimeout(endIfUnanswered, MEDIA_REQUEST_TTL_MS),
      unsubscribe: request.subscribe(this.#changes.emit),
    });
    // One interval serves all entries. Nothing announces that isCurrent has turned false, so it
    // has to be asked again and again.
    this.#poll ??= setInterval(this.#endStaleRequests, MEDIA_REQUEST_CANCEL_POLL_MS);
    // A request that was settled before it came here is also registered, and removed as soon as
    // this callback runs. No catch is needed, as done never fails.
    void request.done.then(() => this.#remove(requestId));
    this.#changes.emit();
  }

  /**
   * The promise waits until all these requests have ended, which may include keeping a take.
   */
  cancelForProject = (projectId: string, reason = "Project switched"): Promise<unknown> =>
    endAll(this.listForProject(projectId), reason);
  cancelForChat = (chatId: string, reason = "Chat disposed"): Promise<unknown> =>
    endAll(
      this.#requests().filter((request) => request.chatId === chatId),
      reason,
    );
  shutdown = (reason = "Session shutdown"): Promise<unknown> => endAll(this.#requests(), reason);

  #requests = (): MediaRequest[] => Array.from(this.#entries.values(), ({ owner }) => owner);

  #endStaleRequests = (): void => {
    for (const request of this.#requests()) {
      // The same request may be met at several ticks before it is gone; expire then answers with
      // the ending already under way.
      if (!request.isCurrent()) void request.expire("Tool invocation cancelled");
    }
  };

  #remove(requestId: string): void {
    const entry = this.#entries.get(requestId);
    if (!entry) return;
    clearTimeout(entry.timeToLive);
    entry.unsubscribe();
    this.#entries.delete(requestId);
    if (this.size === 0) {
      clearInterval(this.#poll);
      // Must be emptied as well as stopped, or the ??= in register would never start a new poll.
      this.#poll = undefined;
    }
    this.#changes.emit();
  }
}

const endAll = (requests: readonly MediaRequest[], reason: string): Promise<unknown> =>
  Promise.all(requests.map((request) => request.expire(reason)));

let shared: MediaRequestRegistry | undefined;

export function getMediaRequestRegistry(): MediaRequestRegistry {
  shared ??= new MediaRequestRegistry();
  return shared;
}

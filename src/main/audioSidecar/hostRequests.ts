/*
 * Writes requests to the host as lines and pairs the answers with them by id. send enters a
 * request in the pending map, and whichever comes first of answer, timeout, abort, failed write or
 * loss of the host takes it out through #settle, so it is ended once. A request given up with a
 * cancel type leaves its id behind for a while, so that a late answer is dropped without a
 * warning. The silence watch learns from here when words are expected, heard or no longer due.
 */
import { randomUUID } from "node:crypto";
import type { Writable } from "node:stream";
import {
  AudioSidecarError,
  buildSidecarRequestLine,
  type SidecarEventLine,
  type SidecarReply,
  type SidecarRequestType,
} from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { startAwakeTimeout } from "./awakeTimeout.ts";
import { LOG_TAG } from "./logTag.ts";
import { SilenceWatch } from "./silenceWatch.ts";

export const SIDECAR_REQUEST_TIMEOUT_MS = 30_000;
/**
 * Short, since nobody waits for this answer and its failure is swallowed.
 */
const CANCEL_TIMEOUT_MS = 2000;
const IGNORED_RESPONSE_ID_TTL_MS = 60_000;
/**
 * When 256 ids are held, the oldest makes room before its minute is over.
 */
const IGNORED_RESPONSE_ID_MAX = 256;

type CancelType = Extract<SidecarRequestType, `cancel_${string}`>;

export interface SidecarRequestOptions {
  id?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
  /** What tells the host that nobody waits any more. */
  cancelType?: CancelType;
  /** Members of the line that are JSON text already. */
  serialized?: ReadonlyMap<string, string>;
}

/**
 * Both functions also stop the timeout and remove the abort listener, so an entry taken from the
 * map has to be ended through one of them.
 */
interface PendingRequest {
  commandType: string;
  resolve(payload: unknown): void;
  reject(error: Error): void;
}

interface HostRequestsOptions {
  writer: Writable;
  onEvent: (event: SidecarEventLine) => void;
  /** The host hasn't said a word for so long that it can't be alive. */
  onHung: () => void;
}

/** What one launch of the host has been asked, and its answers. They may come in any order. */
export class HostRequests {
  readonly #writer: Writable;
  readonly #onEvent: (event: SidecarEventLine) => void;
  readonly #pending = new Map<string, PendingRequest>();
  /** Of cancelled requests, whose answers may still come. The oldest is first. */
  readonly #ignoredResponseIds = new Map<string, NodeJS.Timeout>();
  readonly #silence: SilenceWatch;
  #isEnding = false;

  constructor({ writer, onEvent, onHung }: HostRequestsOptions) {
    this.#writer = writer;
    this.#onEvent = onEvent;
    this.#silence = new SilenceWatch({
      // The answer is of no interest, only that something comes.
      probe: () => void this.send("version").catch(() => {}),
      onHung,
    });
  }

  /** Whether an answer with this id may still come. */
  isAwaited(id: string): boolean {
    return this.#pending.has(id) || this.#ignoredResponseIds.has(id);
  }

  /** From now on only the end is asked for. */
  end(): void {
    this.#isEnding = true;
  }

  send<Type extends SidecarRequestType>(
    type: Type,
    payload: object = {},
    options: SidecarRequestOptions = {},
  ): Promise<SidecarReply<Type>> {
    // A caller's own id has to be free, as a second entry would replace the first in the map;
    // isAwaited tells whether it is.
    const { id = `req-${randomUUID()}`, timeoutMs = SIDECAR_REQUEST_TIMEOUT_MS, signal } = options;
    const canceled = () => new AudioSidecarError("canceled", `Sidecar request "${type}" canceled`);
    return new Promise((resolve, reject) => {
      // What is thrown inside this executor becomes a rejection. Up to the built line nothing is
      // registered, so there is nothing to undo.
      if (this.#isEnding && type !== "shutdown") throw shutdownError();
      if (signal?.aborted) throw canceled();
      const line = buildSidecarRequestLine(id, type, payload, options.serialized);

      // The cancel goes first, which notes the id as ignored before it leaves the pending map, so
      // isAwaited has no gap. Without a cancel type nothing is noted, and a late answer is logged
      // as unmatched.
      const giveUp = (error: Error) => {
        if (options.cancelType) this.#cancel(id, options.cancelType);
        this.#settle(id)?.reject(error);
      };
      const abort = () => giveUp(canceled());
      const stopTimeout = startAwakeTimeout(() => {
        const message = `Sidecar request "${type}" timed out after ${timeoutMs}ms`;
        giveUp(new AudioSidecarError("timeout", message, { recoverable: true }));
      }, timeoutMs);
      const forget = () => {
        stopTimeout();
        signal?.removeEventListener("abort", abort);
      };
      signal?.addEventListener("abort", abort);
      this.#pending.set(id, {
        commandType: type,
        resolve(payload) {
          forget();
          resolve(payload as SidecarReply<Type>);
        },
        reject(error) {
          forget();
          reject(error);
        },
      });
      this.#silence.expectWords();

      // May report after the request has ended in another way; #settle then finds nothing and the
      // error is dropped.
      this.#writer.write(line, (cause) => {
        if (!cause) return;
        const message = `Failed to write sidecar request "${type}": ${cause.message}`;
        this.#settle(id)?.reject(new AudioSidecarError("runtime_error", message, { cause }));
      });
    });
  }

  receive(line: string): void {
    // Stands before the parsing, because even a malformed line shows that the host is alive.
    this.#silence.hearWords();
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch (error) {
      console.error(LOG_TAG, "malformed JSON line:", line, error);
      return;
    }
    if (!isRecord(message)) console.error(LOG_TAG, "ignored non-object NDJSON line:", line);
    else if (message.type === "event") this.#onEvent(message as unknown as SidecarEventLine);
    else if (typeof message.id !== "string") console.error(LOG_TAG, "ignored response without id:", line);
    else this.#answer(message.id, message);
  }

  /** The host has gone, and with it every answer. */
  failAll(error: Error): void {
    for (const id of [...this.#pending.keys()]) this.#settle(id)?.reject(error);
    for (const timer of this.#ignoredResponseIds.values()) clearTimeout(timer);
    this.#ignoredResponseIds.clear();
  }

  #answer(id: string, response: Readonly<Record<string, unknown>>) {
    const request = this.#settle(id);
    if (request) {
      // Only an ok of exactly false rejects. An answer without ok counts as a success, and a
      // missing payload becomes null.
      if (response.ok === false) request.reject(hostError(request.commandType, response.error));
      else request.resolve(response.payload ?? null);
    } else if (!this.#forgetIgnored(id)) {
      console.warn(LOG_TAG, `unmatched response id=${id}`);
    }
  }

  /** Whoever comes first ends a request; for the others there is nothing left to end. */
  #settle(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id);
    this.#pending.delete(id);
    // With nothing left to answer, the host may be quiet without being taken for hung.
    if (this.#pending.size === 0) this.#silence.expectNothing();
    return request;
  }

  #cancel(requestId: string, type: CancelType) {
    this.#rememberIgnored(requestId);
    // A request of its own with a new id. It has no cancel type, so its timeout doesn't set off
    // another cancel.
    this.send(type, { requestId }, { timeoutMs: CANCEL_TIMEOUT_MS }).catch(() => {});
  }

  #rememberIgnored(id: string) {
    // Clears the old timer and lets the id go in again at the end, since a Map keeps the order of
    // insertion and the loop below drops from the front.
    this.#forgetIgnored(id);
    while (this.#ignoredResponseIds.size >= IGNORED_RESPONSE_ID_MAX) {
      this.#forgetIgnored(this.#ignoredResponseIds.keys().next().value!);
    }
    const timer = setTimeout(() => this.#ignoredResponseIds.delete(id), IGNORED_RESPONSE_ID_TTL_MS);
    // Without its reference, the timer doesn't keep the process from ending.
    this.#ignoredResponseIds.set(id, timer.unref());
  }

  #forgetIgnored(id: string): boolean {
    clearTimeout(this.#ignoredResponseIds.get(id));
    return this.#ignoredResponseIds.delete(id);
  }
}

export const shutdownError = (): AudioSidecarError =>
  new AudioSidecarError("shutdown_in_progress", "Audio sidecar is shutting down");

/**
 * Takes over only members of the right kind: an error that is plain text becomes a runtime_error
 * with a general message, and recoverable has to be exactly true.
 */
function hostError(type: string, error: unknown): AudioSidecarError {
  const { code, message, recoverable } = isRecord(error) ? error : {};
  return new AudioSidecarError(
    typeof code === "string" ? code : "runtime_error",
    typeof message === "string" ? message : `Sidecar request "${type}" failed`,
    { recoverable: recoverable === true },
  );
}

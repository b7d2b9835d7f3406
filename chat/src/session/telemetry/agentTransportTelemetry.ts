/*
 * Follows each chat request as an attempt and emits diagnostics for its stages and its end.
 * `prepareAttempt` has to come before `executeFetch`, which works on the current attempt, while
 * `handleFinish` and `handleError` find theirs by token. Headers, body counts and message changes
 * are all noted on one mutable `TransportAttempt`. Whichever ending comes first closes it through
 * `#close`, and `terminalEmitted` then keeps later news of it from being reported.
 */
import { type DiagnosticContext, type DiagnosticEventInput, safeParseDiagnosticIdentifier } from "@corvane/diagnostics";
import { emitDiagnostic, PAGE_SERVICE } from "@corvane/page/diagnostics";
import { pageLogger } from "@corvane/page/log";
import { pickDefined } from "@corvane/sound-catalog";
import { type ChatMessage, continuationMessages } from "../chatMessage.ts";
import { isAbortError, isAbortLikeError, isNetworkError } from "../errorKinds.ts";
import { toErrorDescription } from "../errorTexts.ts";
import { countServerEvents } from "./countServerEvents.ts";
import { isPendingToolInputPart, messagePartKind } from "./messageParts.ts";
import {
  newTransportAttempt,
  type TransportAttempt,
  type TransportCancellationReason,
  type TransportEventName,
  transportAttemptPhase,
} from "./transportAttempt.ts";

/** For how many messages it is remembered how often they were sent. */
export const TRANSPORT_ATTEMPT_MAP_LIMIT = 256;

interface TransportTelemetryConfig {
  readonly projectId: string;
  readonly chatId: string;
  getRunId(): string | null;
  getTraceId(): string | null;
  subscribeMessages(listener: () => void): () => void;
  getMessages(): readonly ChatMessage[];
}

/**
 * What an ending knows beyond the attempt itself. Without a phase, `#close` derives it from how
 * far the attempt got.
 */
interface TerminalDetails {
  readonly phase?: "apply";
  readonly cancellationReason?: TransportCancellationReason;
  readonly errorCode?: string;
}

/** Reports how a chat's requests fare: connected, answered, applied, and how they ended. Whatever goes wrong in here stays in here. */
export class AgentTransportTelemetry {
  readonly #config: TransportTelemetryConfig;
  readonly #attempts = new Map<number, TransportAttempt>();
  /**
   * How often each invocation was sent, with the one sent last at the end.
   */
  readonly #attemptNumbers = new Map<string, number>();
  #lastToken = 0;
  #currentToken: number | null = null;

  constructor(config: TransportTelemetryConfig) {
    this.#config = config;
  }

  /**
   * Gives the token that `handleFinish` and `handleError` want back. It is null when the
   * preparation failed, and with null those two do nothing.
   */
  prepareAttempt(messages: readonly ChatMessage[]): number | null {
    return quietly(() => {
      const invocationId = safeParseDiagnosticIdentifier(messages.at(-1)?.id);
      // Closing comes before the sweep below, so the superseded attempt is removed as well and its
      // token finds nothing from then on.
      this.#abort(this.#currentAttempt(), "superseded");
      for (const [token, { terminalEmitted }] of this.#attempts) if (terminalEmitted) this.#attempts.delete(token);

      this.#lastToken += 1;
      // The last message's id names the invocation, so sending the same question again gives
      // attempt 2, then 3. Without a usable id the number is 1.
      const attempt = newTransportAttempt({
        token: this.#lastToken,
        attempt: invocationId ? this.#countAttempt(invocationId) : 1,
        invocationId,
        requestKind: continuationMessages(messages) ? "continuation" : "user_turn",
      });
      this.#attempts.set(attempt.token, attempt);
      this.#currentToken = attempt.token;
      return attempt.token;
    });
  }

  /** Fails only as the request itself does. */
  async executeFetch(
    fetch: typeof globalThis.fetch,
    url: RequestInfo | URL,
    init: RequestInit | undefined,
  ): Promise<Response> {
    const attempt = this.#currentAttempt();
    // With no open attempt the request goes out unfollowed. That is also so for a resend after
    // `notifyAuthRecoveryResend`, unless `prepareAttempt` was called in between.
    if (!attempt || attempt.terminalEmitted) return fetch(url, init);
    quietly(() => {
      this.#emit("agent.transport.started", attempt, { phase: "connect" });
      this.#followMessages(attempt);
    });

    let reply: Response;
    try {
      reply = await fetch(url, init);
    } catch (error) {
      quietly(() => this.#closeFailedFetch(attempt, error));
      throw error;
    }
    // The attempt may have been stopped or superseded while the fetch was waiting; its headers are
    // then no longer news.
    if (attempt.terminalEmitted) return reply;
    quietly(() => this.#noteHeaders(attempt, reply));
    // When the counting can't be set up, `quietly` gives null and the caller gets the reply as it
    // came.
    return quietly(() => this.#countBody(attempt, reply)) ?? reply;
  }

  handleFinish(token: number | null): void {
    quietly(() => {
      const attempt = this.#attemptOf(token);
      // A 401 is left open here and in `handleError`, so that the resend can close it with the
      // reason "auth_recovery".
      if (attempt && attempt.statusCode !== 401) this.#close("agent.transport.completed", attempt, { phase: "apply" });
    });
  }

  handleError(error: unknown, token: number | null): void {
    quietly(() => {
      const attempt = this.#attemptOf(token);
      // Only the name AbortError counts as an abort; its attempt stays open for `abortAttempt` or
      // the next `prepareAttempt` to close. "Your plan was canceled" is a failure.
      if (!attempt || attempt.statusCode === 401 || isAbortError(error)) return;
      this.#close("agent.transport.failed", attempt, { errorCode: chatTransportErrorCode(error) });
    });
  }

  abortAttempt(reason: TransportCancellationReason): void {
    quietly(() => {
      const attempt = this.#currentAttempt();
      if (!attempt) return;
      attempt.abortReason = reason;
      this.#abort(attempt, reason);
    });
  }

  /** To be called before a request is sent once more, with a new sign-in or over a new connection. */
  notifyAuthRecoveryResend(): void {
    quietly(() => this.#abort(this.#currentAttempt(), "auth_recovery"));
  }

  dispose(): void {
    quietly(() => {
      // Open attempts are dropped without a terminal event; only their subscriptions are ended.
      for (const { unsubscribeMessages } of this.#attempts.values()) unsubscribeMessages?.();
      this.#attempts.clear();
      this.#currentToken = null;
    });
  }

  #currentAttempt = () => this.#attemptOf(this.#currentToken);
  #attemptOf = (token: number | null) => (token === null ? undefined : this.#attempts.get(token));

  #countAttempt(invocationId: string): number {
    const attempt = (this.#attemptNumbers.get(invocationId) ?? 0) + 1;
    // A Map keeps the order of insertion, and setting a known key doesn't move it. Deleting it
    // first puts it at the end, so the loop below drops whichever id has gone unsent the longest:
    // with a limit of 256, the 257th id pushes out one.
    this.#attemptNumbers.delete(invocationId);
    this.#attemptNumbers.set(invocationId, attempt);
    for (const oldest of this.#attemptNumbers.keys()) {
      if (this.#attemptNumbers.size <= TRANSPORT_ATTEMPT_MAP_LIMIT) break;
      this.#attemptNumbers.delete(oldest);
    }
    return attempt;
  }

  #noteHeaders(attempt: TransportAttempt, { status, headers }: Response): void {
    // Noted before the event is emitted, so that it already carries the reply's trace and request
    // ids.
    attempt.headersReceived = true;
    attempt.statusCode = status;
    attempt.traceId = safeParseDiagnosticIdentifier(headers.get("X-Ravo-Trace-Id"));
    attempt.requestId = safeParseDiagnosticIdentifier(headers.get("X-Request-Id"));
    this.#emit("agent.transport.headers", attempt, {
      phase: "headers",
      statusCode: status,
      durationMs: Date.now() - attempt.startedAt,
    });
  }

  #countBody(attempt: TransportAttempt, reply: Response): Response {
    // Other replies go back untouched. Their `firstByteReceived` stays false, and so
    // `#noteMessages` ignores message changes for them.
    if (reply.status !== 200 || !reply.body) return reply;
    // Stops the counting once the attempt has ended, while the bytes still flow on to the reader.
    const whileLive = (count: (amount: number) => void) => (amount: number) => {
      if (!attempt.terminalEmitted) count(amount);
    };
    const counter = countServerEvents({
      onBytes: whileLive((count) => {
        if (!attempt.firstByteReceived) {
          attempt.firstByteReceived = true;
          // Emitted before the piece is added, so this event's `bytes` leave it out.
          this.#emit("agent.transport.first_byte", attempt, { phase: "body" });
        }
        attempt.bytes += count;
      }),
      onChunks: whileLive((count) => {
        attempt.receivedChunks += count;
      }),
    });
    const { status, statusText, headers } = reply;
    // `pipeThrough` locks the original body, so from here on only the new reply can be read. It
    // carries status, status text and headers, but not the original's `url`.
    return new Response(reply.body.pipeThrough(counter), { status, statusText, headers });
  }

  #followMessages(attempt: TransportAttempt): void {
    // Has its own catch so that the line after it still runs: without a subscription the attempt
    // is followed all the same, with its application state marked "unknown".
    try {
      attempt.unsubscribeMessages = this.#config.subscribeMessages(() => quietly(() => this.#noteMessages(attempt)));
    } catch {}
    if (typeof attempt.unsubscribeMessages !== "function") attempt.applicationState = "unknown";
  }

  #noteMessages(attempt: TransportAttempt): void {
    // Before the first byte a change can't stem from this reply's body.
    if (attempt.terminalEmitted || !attempt.firstByteReceived) return;
    // Counts changes of the message list, not distinct parts: a reply whose one text part is
    // replaced ten times adds ten.
    attempt.appliedParts += 1;
    const part = this.#config.getMessages().at(-1)?.parts.at(-1);
    if (!part) return;
    if (!attempt.firstPartEmitted) {
      attempt.firstPartEmitted = true;
      this.#emit("agent.transport.first_part", attempt, { phase: "apply", partKind: messagePartKind(part) });
    }
    // A reply may open with a tool call; the same change then emits both events.
    if (!attempt.firstToolInputEmitted && isPendingToolInputPart(part)) {
      attempt.firstToolInputEmitted = true;
      this.#emit("agent.transport.first_tool_input", attempt, { phase: "apply" });
    }
  }

  #closeFailedFetch(attempt: TransportAttempt, error: unknown): void {
    // Wording counts here, unlike in `handleError`: a fetch that rejects with "canceled" ends as
    // aborted. Without a noted reason it passes for the user's stop.
    if (isAbortError(error) || isAbortLikeError(error)) this.#abort(attempt, attempt.abortReason ?? "user_stop");
    else this.#close("agent.transport.failed", attempt, { errorCode: classifyTransportFailure(error) });
  }

  #abort(attempt: TransportAttempt | undefined, cancellationReason: TransportCancellationReason): void {
    if (attempt) this.#close("agent.transport.aborted", attempt, { cancellationReason });
  }

  #close(event: TransportEventName, attempt: TransportAttempt, details: TerminalDetails): void {
    if (attempt.terminalEmitted) return;
    // Set before unsubscribing and emitting, so that whatever these set off finds the attempt
    // closed and can't end it twice.
    attempt.terminalEmitted = true;
    attempt.unsubscribeMessages?.();
    const { phase = transportAttemptPhase(attempt), cancellationReason, errorCode } = details;
    const { statusCode, startedAt } = attempt;
    this.#emit(
      event,
      attempt,
      { phase, statusCode, cancellationReason, durationMs: Date.now() - startedAt },
      event === "agent.transport.failed" ? { code: errorCode ?? "CHAT_STREAM_ERROR" } : undefined,
    );
  }

  #emit(event: TransportEventName, attempt: TransportAttempt, attributes: object, error?: { code: string }): void {
    const { attempt: number, requestKind, appliedParts, receivedChunks, bytes, applicationState } = attempt;
    // The caller's attributes are spread last and win over the attempt's own of the same name.
    emitDiagnostic({
      event,
      service: PAGE_SERVICE,
      context: this.#contextOf(attempt),
      attributes: pickDefined({
        attempt: number,
        requestKind,
        appliedParts,
        receivedChunks,
        bytes,
        applicationState,
        ...attributes,
      }),
      ...(error && { error }),
    } as DiagnosticEventInput);
  }

  #contextOf({ traceId, requestId, invocationId }: TransportAttempt): DiagnosticContext {
    const { projectId, chatId } = this.#config;
    // Asked anew for each event, so a run id that turns up midway is in the later ones. The trace
    // id from the reply's header goes before the session's.
    const [sessionTraceId, runId] = [this.#config.getTraceId(), this.#config.getRunId()];
    const ids = { traceId: traceId ?? sessionTraceId, requestId, runId, projectId, chatId, invocationId };
    return pickDefined(
      Object.fromEntries(Object.entries(ids).map(([name, id]) => [name, safeParseDiagnosticIdentifier(id)])),
    );
  }
}

export function classifyTransportFailure(error: unknown): "NETWORK_ERROR" | "FETCH_ERROR" {
  // `Object` turns null and undefined into an empty object, so any thrown value can be taken
  // apart. `fetch` rejects with a TypeError when the network fails, hence the check by name.
  const { name, message = "" } = Object(error) as Partial<Error>;
  return name === "TypeError" || /failed to fetch|networkerror/i.test(message) ? "NETWORK_ERROR" : "FETCH_ERROR";
}

export function chatTransportErrorCode(error: unknown): string {
  const description = toErrorDescription(error);
  if (isNetworkError(description)) return "NETWORK_ERROR";
  // Status 503 gives "HTTP_503". The network check above can't hide it, because that one holds
  // only without a status.
  return typeof description.status === "number" ? `HTTP_${description.status}` : "CHAT_STREAM_ERROR";
}

/**
 * For synchronous work only: a promise that rejects later would get past this catch.
 */
function quietly<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch (error) {
    pageLogger.debug("[AgentTransportTelemetry] A request was not followed:", error);
    return null;
  }
}

/*
 * Sends the chat's conversation to the agent endpoint and keeps what a recovery needs to send it
 * again. A send builds the body, remembers it and hands it to the chat, whose transport calls back
 * for the final body, the headers and the fetch itself. Those callbacks add the turn's identifiers
 * and prepared audio, then note on the turn and the compaction what the reply's headers say. A
 * resend reuses the remembered body without replacing it, so a mark that the sign-in was already
 * retried outlasts the second attempt.
 */
import {
  CONTEXT_COMPACTED_HEADER,
  firstUserMessageText,
  modelAcceptsAudioInput,
  normalizeChatTitle,
} from "@corvane/agent-contracts";
import { fetchFromService, getAgentApiService, handleStudioUpdateRequiredResponse } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { pickDefined } from "@corvane/sound-catalog";
import { DefaultChatTransport, type PrepareSendMessagesRequest } from "ai";
import { type ChatMessage, continuationMessages, latestUserMessageId } from "../chatMessage.ts";
import { type ModelRequest, toModelRequestFields } from "../modelRequest.ts";
import type { AgentTransportTelemetry } from "../telemetry/agentTransportTelemetry.ts";
import type { ChatPersistenceMode } from "./agentChatSessionConfig.ts";
import type { SessionCore } from "./sessionCore.ts";
import type { TurnListener } from "./turnListener.ts";

const SESSION_EXPIRY_MARGIN_MS = 60_000;

interface RequestDetails {
  readonly chatId?: string;
  readonly modelRequest?: ModelRequest;
  readonly clientContext?: unknown;
  readonly persistenceMode?: ChatPersistenceMode | undefined;
}

/** What the recoveries send again. */
export interface LastChatRequest {
  readonly body: object;
  /** A new sign-in helps once. */
  isAuthRetried: boolean;
}

interface RequestParts {
  readonly telemetry: AgentTransportTelemetry;
  readonly listener: TurnListener;
  /** The sign-in was renewed, and is refused all the same. */
  onAuthRefused(): void;
}

/** Every request of a chat: the user's turns, their continuations, and what is sent once more. */
export class TurnRequests {
  last: LastChatRequest | null = null;
  /** Whether a reply to the last request has begun. */
  isAnswered = false;
  /** Of the telemetry. */
  attempt: number | null = null;
  /** The reply that a request goes on with: it may hold results that are stored nowhere else. */
  continuation: { readonly chatId: string; readonly messages: readonly ChatMessage[] } | null = null;
  readonly #core: SessionCore;
  readonly #parts: () => RequestParts;

  constructor(core: SessionCore, parts: () => RequestParts) {
    this.#core = core;
    this.#parts = parts;
  }

  /** Sends the conversation as it stands. Ends when the reply has come in. */
  async send(details: RequestDetails = {}): Promise<void> {
    const { modelRequest = this.#core.config.getModelRequest() } = details;
    const body = this.#bodyOf({ ...details, modelRequest });
    // Set before the request goes out, because the reply's status is judged against it while the
    // submit is still awaited. A fresh send may have its sign-in renewed once more.
    this.last = { body, isAuthRetried: false };
    await this.#submit(body, modelRequest);
  }

  /** The last request once more, for the model that is chosen by now. */
  async resend({ body }: LastChatRequest): Promise<void> {
    this.#parts().telemetry.notifyAuthRecoveryResend();
    // The old model fields are taken out first: one that the new choice leaves out would otherwise
    // survive from the old body.
    const { model, reasoningEffort, effortPreset, ...rest } = body as Record<string, unknown>;
    const modelRequest = this.#core.config.getModelRequest();
    await this.#submit({ ...rest, ...toModelRequestFields(modelRequest) }, modelRequest);
  }

  /** Should that fail, the request itself will show whether the sign-in still counts. */
  async refreshSessionIfExpiring(): Promise<void> {
    const { getSessionExpiresAt, refreshSession } = this.#core.config;
    const expiresAt = getSessionExpiresAt();
    // The expiry is in seconds, the clock in milliseconds. With an expiry of 1000 and a clock at
    // 930000, 70000 ms remain and nothing happens; at 950000 only 50000 remain and the session is
    // refreshed. An expiry already past gives a negative rest and refreshes too.
    if (typeof expiresAt !== "number" || expiresAt * 1000 - Date.now() > SESSION_EXPIRY_MARGIN_MS) return;
    pageLogger.info("[AgentChatSession] Session expiring soon, refreshing before send", { expiresAt });
    try {
      await refreshSession();
    } catch (error) {
      pageLogger.warn("[AgentChatSession] Preflight refresh failed:", error);
    }
  }

  #bodyOf({
    chatId = this.#core.turn.chatId ?? this.#core.chatId,
    clientContext = this.#core.turn.clientContext,
    modelRequest = {},
    persistenceMode = this.#core.config.persistenceMode,
  }: RequestDetails): object {
    // The defaults above also apply to a detail passed as undefined, so an undefined
    // persistenceMode means the configured one. Only the client mode is written into the body.
    const title = normalizeChatTitle(firstUserMessageText(this.#core.messages));
    return {
      ...(chatId && { chatId }),
      ...pickDefined({ clientContext }),
      ...toModelRequestFields(modelRequest),
      ...(persistenceMode === "client" && { persistenceMode }),
      ...(title && { title }),
    };
  }

  async #submit(body: object, { resolvedModel }: ModelRequest): Promise<void> {
    // Notices for the user are part of the same message list, so they must go before the chat
    // sends it. Passing undefined below sends the list as it stands, without adding a message.
    this.#core.dropEphemeralErrors();
    await this.#core.chat.sendMessage(undefined, { body, metadata: { resolvedModel } });
  }

  readonly prepare: PrepareSendMessagesRequest<ChatMessage> = (request) => {
    const { body = {}, messages, id, trigger, messageId } = request;
    // The metadata comes from the submit above. A request started on the chat without it would
    // throw here.
    const { resolvedModel } = request.requestMetadata as Pick<ModelRequest, "resolvedModel">;
    const { telemetry, listener } = this.#parts();
    this.attempt = telemetry.prepareAttempt(messages);
    const continued = continuationMessages(messages);
    const chatId = typeof body.chatId === "string" ? body.chatId : this.#core.chatId;
    this.continuation = continued && { chatId, messages: continued };
    const userMessageId = latestUserMessageId(messages);
    // The model is checked again because a resend may go to another one than the sounds were
    // prepared for.
    const turnAudio = resolvedModel && modelAcceptsAudioInput(resolvedModel) ? listener.entries : [];
    // The fixed fields follow the spread, so a key of the same name in the body can't replace
    // them.
    return {
      api: endpointOf(this.#core),
      body: {
        ...body,
        id,
        messages,
        trigger,
        messageId,
        ...(userMessageId && { userMessageId }),
        ...(turnAudio.length > 0 && { turnAudio }),
      },
    };
  };

  readonly headers = async (): Promise<Record<string, string>> => {
    const { traceId, runId } = this.#core.turn;
    const { config } = this.#core;
    // Asked for at each request, so that a resend after a renewed sign-in doesn't repeat an old
    // token.
    const token = await config.getAuthToken();
    return {
      ...(token && { Authorization: `Bearer ${token}` }),
      "Content-Type": "application/json",
      ...getAgentApiService().platformHeaders(),
      ...(traceId && { "X-Ravo-Trace-Id": traceId }),
      ...(runId && { "X-Ravo-Run-Id": runId }),
    };
  };

  readonly fetch: typeof globalThis.fetch = async (url, init) => {
    this.#core.compaction.beginRequest();
    // Reset before the wait: if the fetch throws, the request counts as unanswered.
    this.isAnswered = false;
    const reply = await this.#parts().telemetry.executeFetch(fetchFromService, url, init);
    // This stands before the check for a stop, so a stopped request that was accepted is still
    // reported.
    if (reply.ok) this.#core.config.onMessagesReceived?.(this.#core.messages);
    // The answer to a request that was stopped says nothing about the next one.
    if (init?.signal?.aborted) return reply;
    this.isAnswered = reply.ok;
    await this.#noteHeaders(reply);
    return reply;
  };

  async #noteHeaders(reply: Response): Promise<void> {
    const { status, headers } = reply;
    // The first 401 after a send finds the flag false and passes by here. Only a 401 that comes
    // once the flag is set counts as a refusal of the renewed sign-in.
    if (status === 401 && this.last?.isAuthRetried) this.#parts().onAuthRefused();
    // A body can be read only once and the caller still needs it, hence the clone. An answer that
    // isn't JSON is handed on as null.
    if (status === 426)
      handleStudioUpdateRequiredResponse(
        status,
        await reply
          .clone()
          .json()
          .catch(() => null),
      );
    // A reply without the header keeps the earlier identifier, which the turn's next request sends
    // along.
    this.#core.turn.traceId = headers.get("X-Ravo-Trace-Id") ?? this.#core.turn.traceId;
    this.#core.turn.requestId = headers.get("X-Request-Id") ?? this.#core.turn.requestId;
    if (headers.get(CONTEXT_COMPACTED_HEADER) === "true") {
      this.#core.compaction.signal();
      this.#core.notify();
    }
  }
}

const endpointOf = ({ config }: SessionCore): string => `${config.apiBaseUrl}/agent/chat`;

/** The kit asks for a transport before there is a session. */
export const createTurnTransport = (requests: () => TurnRequests): DefaultChatTransport<ChatMessage> =>
  new DefaultChatTransport({
    // The requests are looked up at each call, not when the transport is built, as they may not
    // exist by then.
    headers: () => requests().headers(),
    fetch: (url, init) => requests().fetch(url, init),
    prepareSendMessagesRequest: (request) => requests().prepare(request),
  });

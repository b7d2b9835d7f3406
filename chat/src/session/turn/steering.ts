import { pageLogger } from "@corvane/page/log";
import { errorMessage } from "@corvane/sound-catalog";
import { type ChatMessage, type ChatMessagePart, type PointedAt, textMessageParts } from "../chatMessage.ts";
import type { AuthRecovery } from "./authRecovery.ts";
import type { RunLedger } from "./runLedger.ts";
import type { SessionCore } from "./sessionCore.ts";
import type { TurnListener } from "./turnListener.ts";
import type { TurnRequests } from "./turnRequests.ts";

export interface SteerHandlers {
  /** It stands in the conversation. */
  onInjected?(): void;
  onDelivered?(): void;
  /** It has been taken out of the conversation again. */
  onFailed?(): void;
}

export interface SteerMessage {
  readonly messageId?: string;
  readonly text: string;
  readonly attachments?: readonly ChatMessagePart[];
  readonly pointedAt?: readonly PointedAt[];
}

interface PendingSteer extends Required<SteerMessage> {
  readonly messageId: string;
  readonly handlers: SteerHandlers;
}

interface SteerDelivery extends Pick<PendingSteer, "messageId" | "handlers"> {
  /** The reply had begun when the connection broke: only a failure of the run brings the message back. */
  isReceived: boolean;
}

interface SteeringParts {
  readonly core: SessionCore;
  readonly requests: TurnRequests;
  readonly runs: RunLedger;
  readonly listener: TurnListener;
  readonly auth: () => AuthRecovery;
  isAsking(): boolean;
  /** Goes on with the turn where the message didn't. */
  advance(): void;
}

/** Lets the user add a word while the agent is at work: it is sent in place of the next continuation. */
export class Steering {
  readonly #parts: SteeringParts;
  #pending: PendingSteer | null = null;
  #delivery: SteerDelivery | null = null;
  #isInjecting = false;

  constructor(parts: SteeringParts) {
    this.#parts = parts;
  }

  /** A message waits or is being sent: it goes in place of the next continuation. */
  get isActive(): boolean {
    return this.#pending !== null || this.#isInjecting;
  }

  /** False when there is no turn that the message could reach. */
  request(
    { messageId = crypto.randomUUID(), text, attachments = [], pointedAt = [] }: SteerMessage,
    handlers: SteerHandlers = {},
  ): boolean {
    const { core, isAsking } = this.#parts;
    const said = text.trim();
    if (!said && attachments.length === 0) return false;
    if (core.turn.isStopped || core.turn.run?.terminalRequested) return false;
    if (!core.turn.runId && !isAsking()) return false;
    this.#pending = { text: said, attachments, pointedAt, messageId, handlers };
    core.notify();
    this.inject();
    return true;
  }

  clearPending(): void {
    const wasPending = this.#pending !== null;
    this.#pending = null;
    this.#parts.core.notify();
    if (wasPending && !this.#isInjecting) this.#parts.advance();
  }

  /** The turn is over. The views keep their own copy of what was not sent. */
  drop(): void {
    this.#pending = null;
    this.#isInjecting = false;
  }

  inject(): void {
    const steer = this.#pending;
    if (!steer || this.#isInjecting || !this.#parts.core.isAutoContinueDue()) return;
    this.#pending = null;
    this.#isInjecting = true;
    void this.#deliver(steer);
  }

  /** Gives the message back to the user, once. */
  failDelivery(): void {
    const delivery = this.#delivery;
    if (!delivery) return;
    this.#delivery = null;
    const { core } = this.#parts;
    core.messages = core.messages.filter(({ id }) => id !== delivery.messageId);
    delivery.handlers.onFailed?.();
  }

  /** For the user's stop. */
  abandonDelivery(): void {
    if (this.#delivery?.isReceived) this.#delivery = null;
    else this.failDelivery();
  }

  /** A reply has come in whole: what it answers has arrived for good. */
  confirmDelivery(): void {
    if (this.#delivery?.isReceived) this.#delivery = null;
  }

  async #deliver({ text, attachments, pointedAt, messageId, handlers }: PendingSteer): Promise<void> {
    const { core, requests, runs, listener, auth, advance } = this.#parts;
    const { token } = core.turn;
    const delivery: SteerDelivery = { messageId, handlers, isReceived: false };
    this.#delivery = delivery;
    let isDelivered = false;
    try {
      runs.addUserMessage(messageId);
      const parts = textMessageParts(text, attachments);
      const metadata = { isSteerGuidance: true, ...(pointedAt.length > 0 && { pointedAt }) };
      const message: ChatMessage = { id: messageId, role: "user", parts, metadata };
      core.messages = [...core.messages, message];
      handlers.onInjected?.();
      const modelRequest = core.config.getModelRequest();
      await Promise.all([
        listener.prepare(token, core.chatId, attachments, modelRequest.resolvedModel),
        core.persistMessages(),
      ]);
      if (core.turn.isCurrent(token)) {
        await requests.send({ modelRequest });
        if (core.chat.error || core.work.isRenewingSignIn) await auth().run();
        const hasArrived = core.work.isAwaitingNetwork || !core.chat.error;
        isDelivered = core.turn.isCurrent(token) && !core.turn.isRefused && hasArrived;
        if (isDelivered) handlers.onDelivered?.();
      }
    } catch (error) {
      pageLogger.error("[AgentChatSession] steer injection failed", { message: errorMessage(error) });
    }
    if (this.#delivery === delivery) {
      if (!isDelivered) this.failDelivery();
      else if (core.work.isAwaitingNetwork) delivery.isReceived = true;
      else this.#delivery = null;
    }
    if (core.turn.token === token) this.#isInjecting = false;
    core.publish();
    advance();
  }
}

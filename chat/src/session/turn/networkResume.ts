import { onBackOnline } from "@corvane/page/project/sync";
import { closeInterruptedReasoning, withoutHalfSentence, withoutUnfinishedToolInputs } from "./brokenReply.ts";
import type { SessionCore } from "./sessionCore.ts";
import type { TurnRequests } from "./turnRequests.ts";

export const NETWORK_RESUME_BASE_DELAY_MS = 500;
export const NETWORK_RESUME_MAX_DELAY_MS = 8000;

/** Goes on with a reply that a broken connection has cut: again and again, until it gets through or the turn ends. */
export class NetworkResume {
  readonly #core: SessionCore;
  readonly #requests: TurnRequests;
  #isWaiting = false;
  #sending: symbol | null = null;
  #attempts = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #stopListening: (() => void) | undefined;

  constructor(core: SessionCore, requests: TurnRequests) {
    this.#core = core;
    this.#requests = requests;
  }

  /** For the network, or for the next attempt. */
  get isWaiting(): boolean {
    return this.#isWaiting;
  }
  /** Also while the conversation is being sent again. */
  get isActive(): boolean {
    return this.#isWaiting || this.#sending !== null;
  }

  enter(): void {
    const core = this.#core;
    if (!core.turn.isLive) return;
    // First: a change of the messages may send what the user has added.
    this.#isWaiting = true;
    core.messages = closeInterruptedReasoning(core.messages);
    this.#stopListening ??= onBackOnline(() => {
      this.#attempts = 0;
      this.schedule(0);
    });
    core.publish();
    this.schedule();
  }

  schedule(delay = Math.min(NETWORK_RESUME_MAX_DELAY_MS, NETWORK_RESUME_BASE_DELAY_MS * 2 ** this.#attempts)): void {
    if (!this.#canSend()) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#send(), delay);
  }

  stop(): void {
    this.#isWaiting = false;
    this.#sending = null;
    this.#attempts = 0;
    clearTimeout(this.#timer);
    this.#stopListening?.();
    this.#stopListening = undefined;
  }

  #canSend(): boolean {
    const { turn, work } = this.#core;
    return turn.isLive && this.#isWaiting && !work.isRenewingSignIn && this.#sending === null;
  }

  async #send(): Promise<void> {
    const core = this.#core;
    if (!this.#canSend()) return;
    // A call without its result would be refused, or made a second time.
    if (core.turn.runningToolCalls > 0 || core.work.pendingQuestion) return this.schedule();
    const sending = Symbol("resume");
    this.#sending = sending;
    this.#attempts += 1;
    await this.#requests.refreshSessionIfExpiring();
    const { last } = this.#requests;
    if (this.#sending !== sending) return;
    if (!last || !core.turn.isLive) return this.stop();
    core.messages = withoutHalfSentence(withoutUnfinishedToolInputs(core.messages));
    this.#isWaiting = false;
    // The chat kit doesn't fail here: it tells its error handler, which comes back to `enter`.
    await this.#requests.resend(last);
    if (this.#sending !== sending) return;
    this.#sending = null;
    core.publish();
    this.schedule();
  }
}

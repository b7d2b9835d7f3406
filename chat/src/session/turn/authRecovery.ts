import { pageLogger } from "@corvane/page/log";
import { isTransientAuthError, toError } from "@corvane/page/session";
import type { ChatRunHandle } from "./agentChatSessionConfig.ts";
import { describeRequestError, isSignInError } from "./requestErrors.ts";
import type { RunLedger } from "./runLedger.ts";
import { type SessionCore, STREAM_LIMIT_MESSAGE } from "./sessionCore.ts";
import type { TurnRequests } from "./turnRequests.ts";

const AUTH_EXPIRED_MESSAGE = "Authentication expired. Please sign in again to continue.";

interface RecoveryParts {
  readonly requests: TurnRequests;
  readonly runs: RunLedger;
  /** The steering message that was on its way comes back to the user. */
  failSteerDelivery(): void;
  resumeNetwork(): void;
  /** Sends the request again once the service can be reached. */
  awaitNetwork(): void;
}

/** Renews a sign-in that has run out, and sends the request once more. */
export class AuthRecovery {
  readonly #core: SessionCore;
  readonly #parts: RecoveryParts;
  #running: Promise<void> | null = null;
  #isRenewing = false;

  constructor(core: SessionCore, parts: RecoveryParts) {
    this.#core = core;
    this.#parts = parts;
  }

  /** The sign-in is being renewed, or the request sent once more with it. */
  get isRenewing(): boolean {
    return this.#isRenewing;
  }

  run(): Promise<void> {
    this.#running ??= this.#recover().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async #recover(): Promise<void> {
    const core = this.#core;
    const { requests, runs } = this.#parts;
    const { run, token } = core.turn;
    const { last } = requests;
    if (!core.turn.isLive || !this.#isRefused()) return;
    if (!last || last.isAuthRetried) return this.#giveUp(run);
    last.isAuthRetried = true;
    this.#isRenewing = true;
    try {
      const renewal = await this.#renewSignIn();
      if (!core.turn.isCurrent(token)) return;
      if (renewal === "refused") return this.#giveUp(run);
      if (renewal === "unreachable") {
        last.isAuthRetried = false;
        return this.#parts.awaitNetwork();
      }
      if (!core.reserveStream(token)) {
        last.isAuthRetried = false;
        core.addEphemeralError(STREAM_LIMIT_MESSAGE);
        await runs.finish("failed", run);
        return;
      }
      await requests.resend(last);
      if (core.turn.isCurrent(token) && this.#isRefused()) this.#giveUp(run);
    } catch (error) {
      pageLogger.error("[AgentChatSession] Auth recovery send failed:", error);
    } finally {
      this.#isRenewing = false;
      // Only now can a message begin that has waited for this reply.
      core.publish();
      if (!core.isGenerating()) core.releaseStream();
      // The connection may have broken meanwhile.
      this.#parts.resumeNetwork();
    }
  }

  async #renewSignIn(): Promise<"renewed" | "refused" | "unreachable"> {
    const { refreshSession, getAuthToken } = this.#core.config;
    try {
      await refreshSession();
      return (await getAuthToken()) ? "renewed" : "refused";
    } catch (error) {
      pageLogger.error("[AgentChatSession] Token refresh failed:", error);
      return isTransientAuthError(toError(error)) ? "unreachable" : "refused";
    }
  }

  #giveUp(run: ChatRunHandle | null): void {
    this.#parts.failSteerDelivery();
    this.#core.authError = AUTH_EXPIRED_MESSAGE;
    this.#core.addEphemeralError(AUTH_EXPIRED_MESSAGE, undefined, true);
    void this.#parts.runs.finish("failed", run);
    // The chat is read anew after the next sign-in.
    void this.#core.persistMessages();
  }

  /** Whether the chat's last request was refused for want of a sign-in. */
  #isRefused(): boolean {
    const { error } = this.#core.chat;
    return error !== undefined && isSignInError(describeRequestError(error));
  }
}

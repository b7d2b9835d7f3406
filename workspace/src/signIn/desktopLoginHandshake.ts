/*
 * Takes one browser sign-in from the first request to an installed session and publishes its
 * progress in a store. startHandshake opens the confirmation address and sets a timer; each poll
 * hands the site's answer to follow, which waits on, fails, or goes by way of verify to succeed.
 * They share current, the run in force. Code that has waited compares its own run with it, so a
 * late answer to a dropped sign-in can't change the state.
 */
import { isServiceHere } from "@corvane/page/desktop";
import { messageOf } from "@corvane/page/log";
import type { AuthClient } from "@corvane/page/session";
import { createStore, type StoreApi } from "zustand/vanilla";
import {
  createHandshake,
  type Handshake,
  type HandshakeStatus,
  listLoginSites,
  markHandshakeConsumed,
  readHandshakeStatus,
} from "./loginSite.ts";

const POLL_INTERVAL_MS = 3000;
const WAIT_LIMIT_MS = 5 * 60 * 1000;
/**
 * Steady polling reaches this first: the hundredth question goes out at 297 seconds and the next
 * attempt, at 300, gives up. The time limit takes over when ticks are skipped behind an open
 * question or come late. Questions set off by a link count too.
 */
const MAX_POLLS = 100;

export interface DesktopLoginHandshakeState {
  readonly phase: "idle" | "starting" | "waiting" | "verifying" | "success" | "error" | "cancelled";
  readonly handshakeId: string | null;
  /** Where the user confirms. */
  readonly confirmUrl: string | null;
  readonly expiresAt: string | null;
  readonly deviceLabel: string | null;
  readonly userEmail: string | null;
  readonly error: string | null;
}

/** The studio's own service needs no connection, and is started with the studio. */
const UNREACHABLE = isServiceHere()
  ? "The service on this computer doesn't answer. Close the studio, then open it again."
  : "The sign-in can't be reached. Check your connection, then start over.";

const IDLE: DesktopLoginHandshakeState = {
  phase: "idle",
  handshakeId: null,
  confirmUrl: null,
  expiresAt: null,
  deviceLabel: null,
  userEmail: null,
  error: null,
};

/** What a sign-in needs at the moment when it needs it. */
export interface LoginSurroundings {
  readonly authClient: AuthClient | null;
  /** The addresses of the login site, the preferred one first. */
  readonly sites: readonly string[];
  readonly openExternal: (address: string) => unknown;
}

interface DesktopLoginHandshake {
  readonly state: StoreApi<DesktopLoginHandshakeState>;
  startHandshake(options?: { deviceLabel?: string }): Promise<void>;
  cancelHandshake(): Promise<void>;
  /** Forgets the handshake without telling the site. */
  reset(phase?: "idle" | "error"): void;
  /** The browser can come back to the studio by a link. */
  takeDeepLink(address: string): void;
  dispose(): void;
}

/** One sign-in from its start to its end. After every wait, only the current one may go on. */
interface Run {
  /**
   * Null until the site has answered; a cancel before that has nothing to report to the site.
   */
  handshake: Handshake | null;
  claim: string | null;
  /**
   * Set by the first poll, so the time spent beginning the handshake and opening the browser
   * doesn't count against the limit.
   */
  firstPollAt: number | null;
  polls: number;
  isPolling: boolean;
  timer?: ReturnType<typeof setInterval>;
}

/** Signs the user in through the browser: begins there, waits until they have confirmed, and takes the session over. */
export function createDesktopLoginHandshake(surroundings: () => LoginSurroundings): DesktopLoginHandshake {
  const state = createStore(() => IDLE);
  let current: Run | null = null;

  // Clearing current is what makes the pending steps of the old run give up. Without a run it does
  // nothing, and the returned run lets a cancel still tell the site.
  function stop(): Run | null {
    const stopped = current;
    clearInterval(stopped?.timer);
    current = null;
    return stopped;
  }

  function fail(error: string): void {
    stop();
    // The other fields stay, so the state still names the handshake that failed.
    state.setState({ phase: "error", error });
  }

  async function startHandshake({ deviceLabel }: { deviceLabel?: string } = {}): Promise<void> {
    stop();
    const sites = listLoginSites(surroundings().sites);
    if (sites.length === 0) return fail("Desktop login is unavailable in this environment.");
    const run: Run = { handshake: null, claim: null, firstPollAt: null, polls: 0, isPolling: false };
    // Must happen before the first wait, so that a cancel or a second start in the meantime can
    // displace this run.
    current = run;
    state.setState({ ...IDLE, phase: "starting" });
    try {
      run.handshake = await createHandshake(sites, deviceLabel);
    } catch (error) {
      if (current !== run) return;
      console.error("[desktop-handshake] Failed to start handshake:", error);
      return fail(messageOf(error, UNREACHABLE));
    }
    if (current !== run) return;

    const { handshakeId, confirmUrl, expiresAt } = run.handshake;
    state.setState({ phase: "waiting", handshakeId, confirmUrl, expiresAt, deviceLabel: deviceLabel ?? null });
    // A browser that doesn't open isn't the end: the address is already in the state, so the user
    // can open it again while polling goes on.
    try {
      await surroundings().openExternal(confirmUrl);
    } catch (error) {
      console.warn("[desktop-handshake] Failed to open confirmation URL:", error);
    }
    // Without this check a run stopped during the opening would get a timer that no later stop
    // could clear.
    if (current !== run) return;
    // The timer is set before the first question, so that a failure in that question clears it as
    // well.
    run.timer = setInterval(poll, POLL_INTERVAL_MS);
    await poll();
  }

  async function poll(): Promise<void> {
    const run = current;
    if (!run?.handshake) return;
    run.firstPollAt ??= Date.now();
    // Comes before the isPolling check, so that a question that is never answered can't hold the
    // run open past the limit.
    if (Date.now() - run.firstPollAt > WAIT_LIMIT_MS) return fail("Login request timed out. Please try again.");
    if (run.isPolling) return;
    run.polls += 1;
    if (run.polls > MAX_POLLS) return fail("Maximum polling attempts reached. Please try again.");
    run.isPolling = true;
    try {
      const status = await readHandshakeStatus(run.handshake, run.claim);
      // Null means the site was too slow, and the next tick asks again. Because follow is awaited
      // here, isPolling stays true while the code is verified, and no further question goes out in
      // that time.
      if (status && current === run) await follow(run, status);
    } catch (error) {
      if (current !== run) return;
      console.error("[desktop-handshake] Polling failed:", error);
      fail(messageOf(error, UNREACHABLE));
    } finally {
      run.isPolling = false;
    }
  }

  async function follow(run: Run, answer: HandshakeStatus): Promise<void> {
    const { deviceLabel, userEmail, expiresAt } = state.getState();
    state.setState({
      deviceLabel: answer.deviceLabel ?? deviceLabel,
      userEmail: answer.userEmail ?? userEmail,
      expiresAt: answer.expiresAt ?? expiresAt,
    });
    // Pending without shouldRetry, or a status not named here, ends nothing; the next tick asks
    // again.
    const { status, shouldRetry } = answer;
    if (status === "expired" || (status === "pending" && shouldRetry)) {
      return fail("This login request expired. Please try again.");
    }
    if (status === "consumed") return succeed(run);
    if (status === "confirmed") return verify(run, answer);
  }

  async function verify(run: Run, { userEmail, otpCode }: HandshakeStatus): Promise<void> {
    const { authClient } = surroundings();
    if (!authClient) return fail("This login can't be verified without the sign-in service. Please restart the app.");
    if (!userEmail || !otpCode) return fail("Confirmation payload is missing required fields. Please try again.");
    state.setState({ phase: "verifying", error: null });
    const verified = await authClient.verifyCode({ kind: "magiclink", token: otpCode, email: userEmail });
    if (current !== run) return;
    if (verified.error) return fail(messageOf(verified.error, "Failed to verify login. Please try again."));
    if (verified.data?.access_token && verified.data.refresh_token) {
      const installed = await authClient.installSession(verified.data);
      // Installing the session can take the screen away and stop this run. So only a failure is
      // dropped here, while a success goes on and the site gets told.
      if (installed.error && current !== run) return;
      if (installed.error) return fail(messageOf(installed.error, "Failed to establish session. Please try again."));
    }
    return succeed(run);
  }

  /** With the new session the sign-in screen goes, and this with it; the site is told all the same. */
  async function succeed(run: Run): Promise<void> {
    if (current === run) {
      stop();
      state.setState({ phase: "success", error: null });
    }
    if (run.handshake) await markHandshakeConsumed(run.handshake);
  }

  return {
    state,
    startHandshake,
    async cancelHandshake() {
      const stopped = stop();
      // The screen changes before the site is told, so cancelling doesn't wait for the network.
      state.setState({ phase: "cancelled", error: null });
      if (stopped?.handshake) await markHandshakeConsumed(stopped.handshake);
    },
    reset(phase = "idle") {
      stop();
      state.setState({ ...IDLE, phase, error: phase === "error" ? "Desktop login cancelled" : null });
    },
    takeDeepLink(address) {
      const url = URL.parse(address);
      if (!url) return console.warn("[desktop-handshake] Failed to parse deep link URL:", address);
      const handshakeId = current?.handshake?.handshakeId;
      if (!current || !handshakeId || url.searchParams.get("handshake") !== handshakeId) return;
      // A link without a claim keeps the one already received. If a question is open just now, the
      // new claim goes out with the next one.
      current.claim = url.searchParams.get("claim") || current.claim;
      void poll();
    },
    dispose: () => void stop(),
  };
}

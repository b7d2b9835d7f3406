import { authSessionSchema, authUserSchema, BACKEND_KEY_HEADER, SESSION_ROUTES } from "@corvane/api-contracts";
import type { DesktopBridge } from "@corvane/bridge";
import { clampNumber } from "@corvane/sound-catalog";
import { z } from "zod";
import { AgentApiError } from "../api/agentApiError.ts";
import { parseApiErrorPayload } from "../api/errorPayload.ts";
import { fetchFromService } from "../api/serviceGate.ts";
import { createEventChannel } from "../store/eventChannel.ts";
import type { AuthClient, AuthClientSession, AuthEvent, SessionAnswer } from "./authClient.ts";
import { isInvalidRefreshTokenError, toError } from "./authErrors.ts";

const REQUEST_TIMEOUT_MS = 15_000;
/** A session is renewed so long before it ends. */
const RENEWAL_MARGIN_MS = 60_000;
const RENEWAL_RETRY_MS = 30_000;
const DAY_MS = 24 * 60 * 60 * 1000;

/** The machine's protected storage. The access token is put there by whoever follows the client's sessions. */
type SecretStore = Pick<DesktopBridge, "getAuthToken" | "getRefreshToken" | "setRefreshToken">;

export interface AuthClientOptions {
  backendUrl: string;
  backendAnonKey: string;
  secrets: SecretStore;
  /** Told once: the next start of the studio will find nobody signed in. */
  onNotKept(reason: string): void;
  /** The next start will find the user signed in who has just signed out. */
  onNotForgotten?(): void;
  /** The service has ended the session, not the user. */
  onEnded?(): void;
}

/** What is kept beside the refresh token, so that the studio also knows its user where there is no network. */
const keptSessionSchema = z.object({
  refresh_token: z.string().min(1),
  user: authUserSchema,
  expires_at: z.number().optional(),
});

/** The access token has its own place. */
const keptPartOf = ({ refresh_token, user, expires_at }: AuthClientSession) => ({ refresh_token, user, expires_at });

function readKeptSession(text: string): AuthClientSession | null {
  try {
    return keptSessionSchema.parse(JSON.parse(text));
  } catch {
    return null;
  }
}

export function createAuthClient(options: AuthClientOptions): AuthClient {
  const { backendUrl, backendAnonKey, secrets, onNotKept, onNotForgotten, onEnded } = options;
  const changes = createEventChannel<{ event: AuthEvent; session: AuthClientSession | null }>("authSession");
  let session: AuthClientSession | null = null;
  let renewing: Promise<SessionAnswer> | null = null;
  let renewal: ReturnType<typeof setTimeout> | undefined;
  let isLossTold = false;
  const restored = restore();

  async function restore(): Promise<void> {
    try {
      const [accessToken, kept] = await Promise.all([secrets.getAuthToken(), secrets.getRefreshToken()]);
      const stored = kept ? readKeptSession(kept) : null;
      if (!stored) return;
      session = accessToken ? { ...stored, access_token: accessToken } : stored;
    } catch (error) {
      tellLoss(toError(error).message);
      return;
    }
    const renewed = renew();
    // With a token the studio opens at once, and also without a network.
    if (!session.access_token) await renewed;
  }

  function tellLoss(reason: string): void {
    if (!isLossTold) onNotKept(reason);
    isLossTold = true;
  }

  /** Answers whether the next start will know. */
  async function keep(): Promise<boolean> {
    const kept = session && JSON.stringify(keptPartOf(session));
    const answer = await secrets
      .setRefreshToken(kept)
      .catch((error) => ({ success: false, error: toError(error).message }));
    if (!answer.success && kept) tellLoss(answer.error ?? "");
    return answer.success;
  }

  function take(event: AuthEvent, next: AuthClientSession | null): Promise<boolean> {
    session = next;
    const isKept = keep();
    renewLater(next ? (next.expires_at ?? Number.NaN) * 1000 - Date.now() - RENEWAL_MARGIN_MS : null);
    changes.emit({ event, session: next });
    return isKept;
  }

  function renewLater(delay: number | null): void {
    clearTimeout(renewal);
    if (delay !== null) renewal = setTimeout(renew, clampNumber(delay, RENEWAL_RETRY_MS, DAY_MS, DAY_MS));
  }

  /** One at a time: a refresh token that is used twice ends the session. */
  function renew(): Promise<SessionAnswer> {
    renewing ??= renewOnce().finally(() => {
      renewing = null;
    });
    return renewing;
  }

  async function renewOnce(): Promise<SessionAnswer> {
    const begun = session;
    if (!begun) return { data: null, error: null };
    let answer = await askToRenew(begun);
    if (isEnded(answer)) {
      // The studio's own service has another session for its user whenever the page asks for the one that is kept.
      const kept = readKeptSession((await secrets.getRefreshToken().catch(() => null)) ?? "");
      if (kept && kept.refresh_token !== begun.refresh_token) answer = await askToRenew(kept);
    }
    // The user has signed out meanwhile, or somebody else in.
    if (session !== begun) return { data: session, error: null };
    if (answer.data) take("refreshed", answer.data);
    else if (isEnded(answer)) {
      take("signed-out", null);
      onEnded?.();
    } else renewLater(RENEWAL_RETRY_MS);
    return answer;
  }

  const askToRenew = ({ refresh_token }: Pick<AuthClientSession, "refresh_token">) =>
    askForSession(SESSION_ROUTES.refresh, { refresh_token });

  async function askForSession(route: string, body: object): Promise<SessionAnswer> {
    try {
      const response = await post(route, body);
      return { data: authSessionSchema.parse(await response.json()), error: null };
    } catch (error) {
      return { data: null, error: toError(error) };
    }
  }

  async function post(route: string, body: object, accessToken?: string): Promise<Response> {
    const response = await fetchFromService(`${backendUrl.replace(/\/+$/, "")}${route}`, {
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        [BACKEND_KEY_HEADER]: backendAnonKey,
        ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    if (response.ok) return response;
    const { status } = response;
    const { payloadMessage } = parseApiErrorPayload(await response.text());
    throw new AgentApiError(payloadMessage ?? `The sign-in service refused the request (${status}).`, { status });
  }

  return {
    async currentSession() {
      await restored;
      return { data: session, error: null };
    },
    onSessionChange: (listener) => changes.on(({ event, session: next }) => listener(event, next)),
    async refreshSession() {
      await restored;
      return renew();
    },
    async signOut(options) {
      await restored;
      const accessToken = session?.access_token;
      // What could never be kept needs no forgetting.
      void take("signed-out", null).then((isForgotten) => isForgotten || isLossTold || onNotForgotten?.());
      try {
        if (accessToken) await post(SESSION_ROUTES.signOut, options, accessToken);
        return { error: null };
      } catch (error) {
        return { error: toError(error) };
      }
    },
    verifyCode: (code) => askForSession(SESSION_ROUTES.verify, code),
    async installSession(next) {
      await restored;
      take("signed-in", next);
      return { data: next, error: null };
    },
  };
}

const isEnded = ({ error }: SessionAnswer): boolean => error !== null && isInvalidRefreshTokenError(error);

import type { AuthUser } from "@corvane/api-contracts";
import { createStore, type StoreApi } from "zustand/vanilla";
import type { AuthClient, AuthClientSession } from "./authClient.ts";
import { isInvalidRefreshTokenError, isTransientAuthError, toError } from "./authErrors.ts";
import { setAuthenticatedUserId } from "./authenticatedUser.ts";
import type { PlatformAdapter } from "./platformAdapter.ts";

/** After a failure that may pass, the service is left alone for so long. */
const REFRESH_PAUSE_MS = 10_000;

export interface AuthSession {
  readonly access_token: string;
  /** Missing where there is only a stored token. */
  readonly user?: AuthUser;
  readonly expires_at?: number;
}

interface AuthState {
  /** Until the first start has found out whether somebody is signed in. */
  readonly isLoading: boolean;
  readonly session: AuthSession | null;
}

type TokenStore = Pick<PlatformAdapter, "getAuthToken" | "setAuthToken">;

/** The user's session: for the page, and by its access token for the main process. */
export interface SessionKeeper {
  readonly state: StoreApi<AuthState>;
  /** Follows the client, until the operation that it answers is called. Null is a studio without one. */
  start(adapter: TokenStore, client: AuthClient | null): () => void;
  /** Renewed when needed; null when the user has to sign in. Whoever asks meanwhile shares the answer. */
  ensureSession(options?: { forceRefresh?: boolean }): Promise<AuthSession | null>;
  logout(): Promise<void>;
}

export function createSessionKeeper(): SessionKeeper {
  const state = createStore<AuthState>(() => ({ isLoading: true, session: null }));
  let adapter: TokenStore | null = null;
  let client: AuthClient | null = null;
  let hasHandedTokenOver = false;
  /** Grows with every change, so that a late answer can't undo what happened since its question. */
  let generation = 0;
  let running: Promise<AuthSession | null> | null = null;
  let lastFailure: { at: number; error: Error } | null = null;

  function adopt(reported: AuthClientSession | null): AuthSession | null {
    const session = toSessionRecord(reported);
    generation += 1;
    state.setState({ session });
    setAuthenticatedUserId(session?.user?.id);
    if (session || hasHandedTokenOver) {
      hasHandedTokenOver = session !== null;
      adapter?.setAuthToken(session?.access_token ?? null).catch(logFailure("hand over the access token"));
    }
    return session;
  }

  async function clear(): Promise<void> {
    generation += 1;
    hasHandedTokenOver = false;
    state.setState({ session: null });
    setAuthenticatedUserId(null);
    await adapter?.setAuthToken(null);
  }

  function start(platform: TokenStore, authClient: AuthClient | null): () => void {
    adapter = platform;
    client = authClient;
    let isCurrent = true;
    let unsubscribe = () => {};

    async function readFirstSession(): Promise<void> {
      if (!authClient) {
        const token = await platform.getAuthToken().catch(logFailure("read the stored token"));
        if (isCurrent) state.setState({ session: token ? { access_token: token } : null });
        return;
      }
      const { data, error } = await authClient.currentSession();
      if (!isCurrent) return;
      if (error) throw error;
      adopt(data);
    }

    async function run(): Promise<void> {
      try {
        await readFirstSession();
      } catch (error) {
        console.error("[auth] Failed to read the session:", error);
        if (isCurrent) await clear().catch(logFailure("clear the session"));
      }
      if (!isCurrent) return;
      if (authClient) {
        unsubscribe = authClient.onSessionChange((event, session) => {
          if (event === "signed-out") lastFailure = null;
          adopt(session);
        });
      }
      state.setState({ isLoading: false });
    }

    void run();
    return () => {
      isCurrent = false;
      unsubscribe();
    };
  }

  const isPaused = () => lastFailure !== null && Date.now() - lastFailure.at < REFRESH_PAUSE_MS;

  async function readOrRenew(authClient: AuthClient, forceRefresh: boolean): Promise<AuthSession | null> {
    const begun = generation;
    const adoptUnlessLate = (session: AuthClientSession | null) =>
      generation === begun ? adopt(session) : state.getState().session;
    try {
      const current = await authClient.currentSession();
      if (current.error) throw current.error;
      const session = current.data;
      if (session?.access_token && !forceRefresh) return adoptUnlessLate(session);
      if (!session?.refresh_token) return adoptUnlessLate(null);
      if (isPaused()) {
        // One that has run out would only be refused, as if nobody were signed in.
        if (session.access_token && !hasRunOut(session)) return adoptUnlessLate(session);
        throw lastFailure?.error;
      }
      const renewed = await authClient.refreshSession();
      if (renewed.error) throw renewed.error;
      lastFailure = null;
      return adoptUnlessLate(renewed.data);
    } catch (thrown) {
      const error = toError(thrown);
      if (isInvalidRefreshTokenError(error)) {
        lastFailure = null;
        if (generation === begun) await clear().catch(logFailure("clear the session"));
      } else if (isTransientAuthError(error) && !isPaused()) lastFailure = { at: Date.now(), error };
      throw error;
    }
  }

  return {
    state,
    start,
    ensureSession({ forceRefresh = false } = {}) {
      if (!client) return Promise.resolve(state.getState().session);
      running ??= readOrRenew(client, forceRefresh).finally(() => {
        running = null;
      });
      return running;
    },
    async logout() {
      const told = client?.signOut({ scope: "local" });
      // Not after the answer: it can take long, and somebody else may have signed in by then.
      await clear().catch(logFailure("clear local session during logout"));
      const answer = await told;
      if (answer?.error) throw answer.error;
    },
  };
}

/** A session without an access token is none. */
export function toSessionRecord(session: AuthClientSession | null): AuthSession | null {
  if (!session?.access_token) return null;
  const { access_token, user, expires_at } = session;
  return { access_token, user, ...(expires_at !== undefined && { expires_at }) };
}

const hasRunOut = ({ expires_at = Number.POSITIVE_INFINITY }: AuthClientSession): boolean =>
  expires_at * 1000 <= Date.now();

const logFailure = (step: string) => (error: unknown) => console.error(`[auth] Failed to ${step}:`, error);

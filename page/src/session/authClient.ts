import type { AuthUser } from "@corvane/api-contracts";

export interface AuthClientSession {
  readonly access_token?: string;
  readonly refresh_token?: string;
  /** In seconds since 1970. */
  readonly expires_at?: number;
  readonly user: AuthUser;
}

export type AuthEvent = "signed-in" | "refreshed" | "signed-out";

export type SessionAnswer = { data: AuthClientSession | null; error: null } | { data: null; error: Error };

/** Begins, keeps and renews sessions with the hosted backend. What goes wrong is answered, not thrown. */
export interface AuthClient {
  currentSession(): Promise<SessionAnswer>;
  onSessionChange(listener: (event: AuthEvent, session: AuthClientSession | null) => void): () => void;
  refreshSession(): Promise<SessionAnswer>;
  /** "local" leaves the user's other devices signed in. */
  signOut(options: { scope: "local" }): Promise<{ error: Error | null }>;
  /** Turns a one-time code into a session, which `installSession` then takes into use. */
  verifyCode(code: { kind: "magiclink"; token: string; email: string }): Promise<SessionAnswer>;
  installSession(session: AuthClientSession): Promise<SessionAnswer>;
}

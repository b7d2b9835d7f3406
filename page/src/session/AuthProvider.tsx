/*
 * Gives the components below it the session that a keeper holds, by way of a React context. The
 * provider starts its keeper once the client is known and renders again when the keeper's state
 * changes. `useAuth` hands out the resulting value.
 */
import type { AuthUser } from "@corvane/api-contracts";
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import type { AuthClient } from "./authClient.ts";
import type { PlatformAdapter } from "./platformAdapter.ts";
import { type AuthSession, createSessionKeeper, type SessionKeeper } from "./sessionKeeper.ts";

export interface AuthContextValue {
  isAuthenticated: boolean;
  isLoading: boolean;
  /**
   * False without a session, and also when the user carries no such flag.
   */
  isAdmin: boolean;
  session: AuthSession | null;
  authUser: AuthUser | null;
  authClient: AuthClient | null;
  logout: SessionKeeper["logout"];
  /** Missing, like the next, where there is no client. */
  refreshSession?: () => Promise<void>;
  ensureSession?: SessionKeeper["ensureSession"];
  /** As it is at this moment, without waiting for the next rendering. */
  getAccessToken: () => string | undefined;
}

interface AuthProviderProps {
  adapter: PlatformAdapter;
  /** Undefined while it is being created; null when there is none. */
  client: AuthClient | null | undefined;
  children?: ReactNode;
}

const AuthContext = createContext<AuthContextValue | null>(null);

export function AuthProvider({ adapter, client, children }: AuthProviderProps) {
  // The function is passed, not called, so later renderings keep the first keeper and its state.
  const [keeper] = useState(createSessionKeeper);
  const { isLoading, session } = useStore(keeper.state);
  // An undefined client is waited for, while null does start the keeper. What `start` returns is
  // the effect's cleanup, so it runs before a start with another adapter or client, and on
  // unmount.
  useEffect(() => (client === undefined ? undefined : keeper.start(adapter, client)), [keeper, adapter, client]);

  const operations = useMemo(() => {
    const { state, logout, ensureSession } = keeper;
    const getAccessToken = () => state.getState().session?.access_token;
    if (!client) return { logout, getAccessToken };
    const refreshSession = async () => void (await ensureSession({ forceRefresh: true }));
    return { logout, getAccessToken, ensureSession, refreshSession };
  }, [keeper, client]);

  // The same object is kept until a dependency changes; a new one at each rendering would make all
  // users of the context render again.
  const value = useMemo<AuthContextValue>(
    () => ({
      isAuthenticated: session !== null,
      isLoading,
      isAdmin: session?.user?.isAdmin === true,
      session,
      authUser: session?.user ?? null,
      authClient: client ?? null,
      ...operations,
    }),
    [session, isLoading, client, operations],
  );
  return <AuthContext value={value}>{children}</AuthContext>;
}

export function useAuth(): AuthContextValue {
  const value = useContext(AuthContext);
  if (!value) throw new Error("useAuth must be used within an AuthProvider");
  return value;
}

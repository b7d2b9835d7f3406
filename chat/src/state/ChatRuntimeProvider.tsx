/*
 * Creates one chat registry per mounted provider and hands it down through a context. The registry
 * outlives renders, so its callbacks read the current settings, auth functions and sign-in from
 * refs that layout effects keep up to date. Unmounting shuts the registry down, and so does a
 * change away from a signed-in user.
 */
import { type AuthClientSession, useAuth } from "@corvane/page/session";
import { useUserSettings } from "@corvane/page/settings";
import { createContext, type ReactNode, useContext, useEffect, useLayoutEffect, useRef, useState } from "react";
import { readModelRequest } from "./chatModelRequest.ts";
import { ChatSessionRegistry, type ChatSessionRegistryDeps } from "./chatSessionRegistry.ts";

const RegistryContext = createContext<ChatSessionRegistry | null>(null);

interface ChatRuntimeProviderProps extends Pick<ChatSessionRegistryDeps, "apiBaseUrl" | "mediaRequests"> {
  readonly children?: ReactNode;
}

/** Holds the agent's chats for the signed-in user. */
export function ChatRuntimeProvider({ apiBaseUrl, mediaRequests, children }: ChatRuntimeProviderProps) {
  const { session, authClient, refreshSession } = useAuth();
  const { settings } = useUserSettings();
  const latest = useRef({ authClient, refreshSession, settings });
  // Written from two sides: by the effect below when the session changes, and by getAuthToken when
  // the client has a newer one.
  const signIn = useRef<Pick<AuthClientSession, "access_token" | "expires_at"> | null>(session);
  // Layout effects run before the passive effects of the same commit, so work begun in a useEffect
  // already meets the new values.
  useLayoutEffect(() => {
    latest.current = { authClient, refreshSession, settings };
  }, [authClient, refreshSession, settings]);
  useLayoutEffect(() => {
    signIn.current = session;
  }, [session]);

  // The initializer form keeps later renders from building another registry.
  const [registry] = useState(() => {
    return new ChatSessionRegistry({
      apiBaseUrl,
      mediaRequests,
      getModelRequest: () => readModelRequest(latest.current.settings),
      /** The client renews the session by itself, a little before the views hear of it. */
      async getAuthToken() {
        // A failed lookup counts as no answer, and the last known token is used instead.
        const answer = await latest.current.authClient?.currentSession().catch(() => null);
        if (answer?.data?.access_token) signIn.current = answer.data;
        return signIn.current?.access_token;
      },
      refreshSession: async () => latest.current.refreshSession?.(),
      getSessionExpiresAt: () => signIn.current?.expires_at,
    });
  });

  useEffect(() => registry.updateDeps({ apiBaseUrl }), [registry, apiBaseUrl]);
  useEffect(() => () => void registry.shutdown(), [registry]);
  useShutdownOnOtherUser(registry, session?.user?.id);
  return <RegistryContext value={registry}>{children}</RegistryContext>;
}

/** What one user's agent does must not go on for the next. */
function useShutdownOnOtherUser(registry: ChatSessionRegistry, userId: string | undefined): void {
  const known = useRef(userId);
  useEffect(() => {
    // Going from no user to "a" only records the id. Going from "a" to "b", or to signed out,
    // shuts down.
    if (known.current && known.current !== userId) void registry.shutdown();
    known.current = userId;
  }, [registry, userId]);
}

export function useChatSessionRegistry(): ChatSessionRegistry {
  const registry = useContext(RegistryContext);
  if (!registry) throw new Error("useChatSessionRegistry must be used within ChatRuntimeProvider");
  return registry;
}

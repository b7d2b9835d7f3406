import type { AuthUser } from "@corvane/api-contracts";
import { createAuthClient } from "../../../session/createAuthClient.ts";
import { AgentApiService } from "../../agentApiService.ts";
import type { ServiceProgram } from "./serviceProgram.ts";

/**
 * A studio's page as far as it speaks to the service: signed in by itself, as at a first start. With the id of an earlier
 * one it is that studio, started again.
 */
export async function signInStudio(service: ServiceProgram, userId?: string, studioId?: string) {
  const own = { userId, studioId };
  const first = await service.askAsOwner<{ refresh_token: string; user: AuthUser }>("/local/session", own);
  let kept: string | null = JSON.stringify(first);
  const auth = createAuthClient({
    backendUrl: service.url,
    backendAnonKey: "key",
    secrets: {
      getAuthToken: async () => null,
      getRefreshToken: async () => kept,
      setRefreshToken: async (token) => {
        kept = token;
        return { success: true };
      },
    },
    onNotKept: () => {},
  });
  const { data } = await auth.currentSession();
  if (!data?.access_token) throw new Error("The studio isn't signed in.");
  let token = data.access_token;
  auth.onSessionChange((_, session) => {
    token = session?.access_token ?? "";
  });
  const api = new AgentApiService(service.url, () => token, auth.refreshSession, "installation", "1.0.0");
  return { api, auth, user: data.user, token: () => token };
}

export type Studio = Awaited<ReturnType<typeof signInStudio>>;

import { expect, it, onTestFinished, vi } from "vitest";
import { ProjectRealtimeClient } from "../project/sync/realtime/projectRealtimeClient.ts";
import { createAuthClient } from "../session/createAuthClient.ts";
import { AgentApiService } from "./agentApiService.ts";
import { followService } from "./serviceGate.ts";

it("sends the user's tokens nowhere while the service is started again", async () => {
  const send = vi.fn(async () => Response.json({}));
  const connect = vi.fn();
  vi.stubGlobal("fetch", send);
  vi.stubGlobal("WebSocket", connect);
  onTestFinished(() => void vi.unstubAllGlobals());
  // Replaced as soon as `followService` subscribes, so `tell` does nothing before that call.
  let tell = (_: boolean): void => {};
  followService({
    onServiceStanding(handler) {
      tell = handler;
      return () => {};
    },
  });
  tell(false);

  const url = "http://127.0.0.1:1";
  const kept = { refresh_token: "secret", user: { id: "me", email: "me@example.org" } };
  const secrets = {
    getAuthToken: async () => "token",
    getRefreshToken: async () => JSON.stringify(kept),
    setRefreshToken: async () => ({ success: true }) as const,
  };
  const auth = createAuthClient({ backendUrl: url, backendAnonKey: "key", secrets, onNotKept() {} });
  const api = new AgentApiService(url, () => "token");
  // The auth client reports the failure in its result, while the other two reject.
  expect((await auth.refreshSession()).error?.message).toContain("Failed to fetch");
  await expect(api.getProject("p")).rejects.toThrow("Failed to fetch");
  await expect(new ProjectRealtimeClient(api).connect("p")).rejects.toThrow("Realtime connection failed");
  expect([send.mock.calls, connect.mock.calls]).toEqual([[], []]);

  tell(true);
  // The empty answer needn't be a usable project; only the sending counts.
  await api.getProject("p").catch(() => {});
  // Exactly one call also shows that the requests refused earlier weren't saved up and sent now.
  expect(send).toHaveBeenCalledOnce();
});

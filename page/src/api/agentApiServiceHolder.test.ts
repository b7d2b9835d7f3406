/*
 * Follows the holder from empty to filled in a single test, because the client can't be removed
 * again. A waiter registered early gets the first client, and a second creation changes only that
 * client's settings.
 */
import { expect, it, vi } from "vitest";
import {
  createAgentApiService,
  currentAgentApiService,
  getAgentApiService,
  whenAgentApiServiceReady,
} from "./agentApiServiceHolder.ts";

it("holds one client for the page's life, and tells who waits for it", async () => {
  expect(getAgentApiService).toThrow("AgentApiService not initialized. Call createAgentApiService first.");
  expect(currentAgentApiService()).toBeNull();
  const told = vi.fn();
  const waiting = whenAgentApiServiceReady().then(told);
  const service = createAgentApiService("one", () => null);
  expect(createAgentApiService("two", () => null)).toBe(service);
  await waiting;
  expect(told).toHaveBeenCalledExactlyOnceWith(service);
  expect(await whenAgentApiServiceReady()).toBe(getAgentApiService());
  expect(service.getBaseUrl()).toBe("two");
});

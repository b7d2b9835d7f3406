/*
 * Calls resumeSyncAfterIdle with explicit times, so no clock is needed, and holds the boot open to
 * see what happens meanwhile.
 */
import { expect, it, vi } from "vitest";
import { type IdleState, resumeSyncAfterIdle } from "./resumeSyncAfterIdle.ts";

it("catches up once after a minute away", async () => {
  const idle: IdleState = { since: 0, resuming: null };
  const boot = Promise.withResolvers<void>();
  const resume = vi.fn(() => boot.promise);
  const onFailure = vi.fn();
  resumeSyncAfterIdle(idle, resume, onFailure, 59_999);
  expect(resume).not.toHaveBeenCalled();
  resumeSyncAfterIdle(idle, resume, onFailure, 60_000);
  // The call before has cleared the start of the absence, so this one returns early.
  resumeSyncAfterIdle(idle, resume, onFailure, 70_000);
  // A second absence of 70 seconds is long enough, but the first boot is still pending: the
  // absence is cleared and no boot added.
  idle.since = 80_000;
  resumeSyncAfterIdle(idle, resume, onFailure, 150_000);
  expect(resume).toHaveBeenCalledOnce();
  boot.reject(new Error("no network"));
  await vi.waitFor(() => expect(idle).toEqual({ since: null, resuming: null }));
  expect(onFailure).toHaveBeenCalledOnce();
});

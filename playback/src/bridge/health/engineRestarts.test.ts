/*
 * Plays the desktop's part by catching the listener that the subscription hands over, then feeds
 * it exits and restarts. After each event it checks the pending flag, and at the end the notices
 * in their order.
 */
import type { SidecarExitedPayload } from "@corvane/agent";
import { expect, it, vi } from "vitest";
import { engineRestartNotice, isEngineRestartPending, subscribeEngineRestartEvents } from "./engineRestarts.ts";

it("says that the engine is on its way back, until it is there", () => {
  let tell: (event: unknown) => void = () => {};
  const onEvent = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent } });
  const notices: string[] = [];
  const unsubscribe = subscribeEngineRestartEvents({
    onExited: (exit) => notices.push(engineRestartNotice(exit).detail),
    onRestarted: () => notices.push("restarted"),
  });
  const exit = (payload: Partial<SidecarExitedPayload>) =>
    tell({
      type: "event",
      event: "sidecar_exited",
      payload: { generation: 1, attempt: 2, maxAttempts: 5, ...payload },
    });
  exit({});
  // An exit that doesn't say whether it is recoverable is ignored: the flag stays false, and no
  // notice is added to the list.
  expect(isEngineRestartPending()).toBe(false);
  exit({ recoverable: true });
  expect(isEngineRestartPending()).toBe(true);
  tell({ type: "event", event: "sidecar_restarted", payload: { generation: 2, replayed: {} } });
  expect(isEngineRestartPending()).toBe(false);
  exit({ recoverable: false });
  expect(isEngineRestartPending()).toBe(false);
  exit({ recoverable: true });
  unsubscribe();
  // The stub's own unsubscribe function does nothing, so it is the subscription's cleanup that
  // resets the flag.
  expect(isEngineRestartPending()).toBe(false);
  expect(notices.slice(0, 3)).toEqual([
    "The audio engine stopped unexpectedly. Restarting it now (attempt 2 of 5).",
    "restarted",
    "The audio engine stopped and could not restart after 2 attempts. Reload the audio engine to try again.",
  ]);
  vi.unstubAllGlobals();
});

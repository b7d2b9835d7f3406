/*
 * Turns the desktop's host events into one flag and two callbacks, and words the notice for an
 * exit. The flag belongs to the module, so all subscriptions share it, and it stays false while
 * nobody subscribes.
 */
import type { SidecarExitedPayload, SidecarRestartedPayload } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { type EngineHealth, isHostExitedEvent, isHostRestartedEvent } from "../../host/index.ts";

interface EngineRestartHandlers {
  readonly onExited: (exit: SidecarExitedPayload) => void;
  readonly onRestarted: (restart: SidecarRestartedPayload) => void;
}

let isPending = false;

/** The host has ended, and a new one is on its way. */
export const isEngineRestartPending = (): boolean => isPending;

/** Answers the function that ends the subscription. */
export function subscribeEngineRestartEvents({ onExited, onRestarted }: EngineRestartHandlers): () => void {
  const unsubscribe = desktopBridge()?.audioSidecar?.onEvent?.((event) => {
    if (isHostExitedEvent(event)) {
      // Set before the handler runs, so that a handler which asks for the flag gets the new state.
      isPending = event.payload.recoverable;
      onExited(event.payload);
    } else if (isHostRestartedEvent(event)) {
      isPending = false;
      onRestarted(event.payload);
    }
  });
  return () => {
    unsubscribe?.();
    // No event can clear the flag after this. Left at true, it would go on holding back the
    // reports of failed command batches.
    isPending = false;
  };
}

export function engineRestartNotice({
  recoverable,
  attempt,
  maxAttempts,
}: Pick<SidecarExitedPayload, "recoverable" | "attempt" | "maxAttempts">): EngineHealth {
  return recoverable
    ? {
        tone: "warn",
        title: "Audio engine restarting",
        detail: `The audio engine stopped unexpectedly. Restarting it now (attempt ${attempt} of ${maxAttempts}).`,
      }
    : {
        tone: "error",
        title: "Audio engine stopped",
        detail: `The audio engine stopped and could not restart after ${attempt} attempts. Reload the audio engine to try again.`,
      };
}

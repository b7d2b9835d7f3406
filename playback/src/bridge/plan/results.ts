import { errorMessage } from "@corvane/sound-catalog";
import type { BridgeResult } from "../playbackBridge.ts";

export const OK: BridgeResult = { ok: true };

/** With what was thrown or answered for a reason, if that says anything. */
export const failure = (cause: unknown, fallback: string): BridgeResult => ({
  ok: false,
  reason: (cause ? errorMessage(cause) : "") || fallback,
});

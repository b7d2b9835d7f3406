import { errorMessage } from "@corvane/sound-catalog";
import type { BridgeResult } from "../playbackBridge.ts";

export const OK: BridgeResult = { ok: true };

/** A failure whose reason is what was thrown or answered, or the fallback where that says nothing. */
export const failure = (cause: unknown, fallback: string): BridgeResult => ({
  ok: false,
  reason: (cause ? errorMessage(cause) : "") || fallback,
});

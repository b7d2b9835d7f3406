import type { UserPresetChannelResult } from "@corvane/agent";
import { UserPresetError } from "@corvane/sound-catalog";
import { z } from "zod";
import { withSentenceForPeople } from "../localProject/storageFaults.ts";

/** What every preset channel answers: none ever rejects the page's call. */
export async function wrap<Value>(operation: () => Value): Promise<UserPresetChannelResult<Awaited<Value>>> {
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    return wrapError(error);
  }
}

/** What the user can understand is said; anything else might tell a page of paths and the database. */
export function wrapError(error: unknown): UserPresetChannelResult<never> {
  if (error instanceof UserPresetError) return { ok: false, code: error.code, message: error.message };
  if (error instanceof z.ZodError) {
    const message = error.issues[0]?.message ?? "Invalid user preset request.";
    return { ok: false, code: "UNSUPPORTED_SCHEMA", message };
  }
  console.error("[user-presets] A request failed:", error);
  const told = withSentenceForPeople(error);
  const message = told === error ? "User preset request failed." : (told as Error).message;
  return { ok: false, code: "UNSUPPORTED_SCHEMA", message };
}

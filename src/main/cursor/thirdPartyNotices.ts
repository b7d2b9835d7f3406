/*
 * Opens the third-party notices with the system's own program when a page asks for it. The path
 * depends on whether the app is packaged, and the file is checked before the system is asked to
 * open it. The page gets either success or a short error text.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { noticesEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";

interface ThirdPartyNoticesOptions {
  desktop: Pick<Desktop, "app" | "requests" | "system">;
  assertTrustedSender: (request: PageRequest) => void;
}

type ThirdPartyNoticesAnswer = { success: true } | { success: false; error: string };

export function registerThirdPartyNoticesIpc({ desktop, assertTrustedSender }: ThirdPartyNoticesOptions): void {
  // An untrusted sender gets the fixed refusal as its answer, in the same shape as the other
  // failures.
  registerPlainEdge(
    desktop.requests,
    noticesEdge,
    { openThirdPartyNotices: () => openThirdPartyNotices(desktop) },
    { assertTrustedSender, refusals: { openThirdPartyNotices: { success: false, error: "untrusted_sender" } } },
  );
}

async function openThirdPartyNotices({
  app,
  system,
}: ThirdPartyNoticesOptions["desktop"]): Promise<ThirdPartyNoticesAnswer> {
  const path = resolveThirdPartyNoticesPath(app);
  // Checked first so that a missing file has a code of its own, apart from the system's messages.
  if (!existsSync(path)) return { success: false, error: "notices_missing" };
  const error = await system.openFile(path);
  // openFile reports a failure by the text it resolves with, so that text decides the outcome.
  return error ? { success: false, error } : { success: true };
}

export function resolveThirdPartyNoticesPath(app: Pick<Desktop["app"], "isPackaged" | "path">): string {
  // From src/main/cursor, three steps up lead to the folder that holds src.
  const directory = app.isPackaged ? app.path("resources") : join(import.meta.dirname, "../../..");
  return join(directory, "licenses", "THIRD_PARTY_NOTICES.txt");
}

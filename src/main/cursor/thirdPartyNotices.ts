import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Desktop, PageRequest } from "@corvane/desktop";

export interface ThirdPartyNoticesOptions {
  desktop: Pick<Desktop, "app" | "requests" | "system">;
  isTrustedSender: (sender: PageRequest["sender"]) => boolean;
}

export type ThirdPartyNoticesAnswer = { success: true } | { success: false; error: string };

export function registerThirdPartyNoticesIpc(options: ThirdPartyNoticesOptions): void {
  options.desktop.requests.handle("app/open-third-party-notices", (request) => openThirdPartyNotices(request, options));
}

export async function openThirdPartyNotices(
  { sender }: PageRequest,
  { desktop: { app, system }, isTrustedSender }: ThirdPartyNoticesOptions,
): Promise<ThirdPartyNoticesAnswer> {
  if (!isTrustedSender(sender)) return { success: false, error: "untrusted_sender" };
  const path = resolveThirdPartyNoticesPath(app);
  if (!existsSync(path)) return { success: false, error: "notices_missing" };
  const error = await system.openFile(path);
  return error ? { success: false, error } : { success: true };
}

export function resolveThirdPartyNoticesPath(app: Pick<Desktop["app"], "isPackaged" | "path">): string {
  const directory = app.isPackaged ? app.path("resources") : join(import.meta.dirname, "../../..");
  return join(directory, "licenses", "THIRD_PARTY_NOTICES.txt");
}

import type { Desktop, PageRequest } from "@corvane/desktop";
import { isTrustedRendererWebContents } from "./trustedSender.ts";

export function registerClipboardChannel({ requests, clipboard }: Pick<Desktop, "requests" | "clipboard">): void {
  requests.handle("app/clipboard-write-text", (request, text) => writeTrustedClipboardText(request, text, clipboard));
}

/** The page writes by its own means when this was no success. */
async function writeTrustedClipboardText(
  { sender }: PageRequest,
  text: unknown,
  clipboard: Pick<Desktop["clipboard"], "writeText">,
): Promise<{ success: boolean }> {
  if (!isTrustedRendererWebContents(sender) || typeof text !== "string" || text === "") return { success: false };
  await clipboard.writeText(text);
  return { success: true };
}

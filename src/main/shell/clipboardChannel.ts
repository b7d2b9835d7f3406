/*
 * Lets the page write text to the clipboard, with the sender check and the answer for a refused
 * sender handed over at registration.
 */
import { clipboardEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop } from "@corvane/desktop";
import { assertTrustedRendererSender } from "./trustedSender.ts";

export function registerClipboardChannel({ requests, clipboard }: Pick<Desktop, "requests" | "clipboard">): void {
  registerPlainEdge(
    requests,
    clipboardEdge,
    { writeText: (_, text) => writeTrustedClipboardText(text, clipboard) },
    { assertTrustedSender: assertTrustedRendererSender, refusals: { writeText: { success: false } } },
  );
}

/** The page writes by its own means when this was no success. */
async function writeTrustedClipboardText(
  text: unknown,
  clipboard: Pick<Desktop["clipboard"], "writeText">,
): Promise<{ success: boolean }> {
  // The text comes from the page, so its type has to be tested. A failing clipboard isn't caught
  // here: the promise rejects.
  if (typeof text !== "string" || text === "") return { success: false };
  await clipboard.writeText(text);
  return { success: true };
}

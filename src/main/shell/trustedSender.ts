import type { DesktopPage, PageRequest } from "@corvane/desktop";
import { isDesktopRendererOrigin } from "./pageOrigin.ts";

/** Whether whoever calls is the studio's page: it still exists, and what it shows now is ours. */
export function isTrustedRendererWebContents(page: DesktopPage | null): boolean {
  return page !== null && !page.isDestroyed() && isDesktopRendererOrigin(page.address());
}

/** For the handlers of channels that read or change what belongs to the user. */
export function assertTrustedRendererSender({ sender }: PageRequest): void {
  if (!isTrustedRendererWebContents(sender)) throw new Error("Untrusted IPC sender for audio sidecar");
}

/*
 * Connects the page's menu requests to the application: a native edit is carried out on the page
 * that asked, and a published state goes on to redraw the menu.
 */
import { appMenuEdge, registerEdge, serveEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import { applyApplicationMenuState } from "./applicationMenu.ts";

export function registerAppMenuIpc({
  requests,
  assertTrustedSender,
}: {
  requests: Pick<PageRequests, "handle">;
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  // The sender differs from request to request, so the handlers are put together for each one;
  // without a sender the edit does nothing.
  const serve = (channel: string, args: readonly unknown[], { sender }: PageRequest) =>
    serveEdge(
      appMenuEdge,
      { nativeEdit: (action) => sender?.edit(action), publishState: applyApplicationMenuState },
      { deepChecks: false },
    )(channel, args);
  registerEdge(requests, appMenuEdge, serve, assertTrustedSender);
}

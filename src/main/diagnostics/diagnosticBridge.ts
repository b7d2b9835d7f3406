import { pageMessages } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import { type DiagnosticEvent, parseDiagnosticEvent, safeParseDiagnosticEvent } from "@corvane/diagnostics";
import type { DevelopmentDiagnosticConfig } from "./developmentDiagnostics.ts";

const FORWARD_TIMEOUT_MS = 2000;

/** Takes in the page's diagnostic events. Nobody is told about one that is refused. */
export function registerDiagnosticBridge({
  requests,
  isTrustedSender,
  config,
  onEvent,
}: {
  requests: Pick<PageRequests, "onMessage">;
  isTrustedSender: (sender: PageRequest["sender"]) => boolean;
  /** Where events are also sent while the studio is being developed. */
  config: DevelopmentDiagnosticConfig | null;
  onEvent: (event: DiagnosticEvent) => void;
}): void {
  requests.onMessage(pageMessages.diagnostic.name, ({ sender }, payload) => {
    if (!isTrustedSender(sender)) return;
    const result = safeParseDiagnosticEvent(payload);
    if (!result.success) return;
    const event = stamp(result.data, config);
    onEvent(event);
    if (config) void forward(event, config);
  });
}

/** The page can't speak for the main process, nor for another development session. */
function stamp(event: DiagnosticEvent, config: DevelopmentDiagnosticConfig | null): DiagnosticEvent {
  return parseDiagnosticEvent({
    ...event,
    service: "ravo-agent",
    ...(config && { context: { ...event.context, sessionId: config.sessionId } }),
  });
}

async function forward(event: DiagnosticEvent, { endpoint, ingestToken }: DevelopmentDiagnosticConfig): Promise<void> {
  try {
    const response = await fetch(endpoint, {
      method: "POST",
      headers: { authorization: `Bearer ${ingestToken}`, "content-type": "application/json" },
      body: JSON.stringify(event),
      signal: AbortSignal.timeout(FORWARD_TIMEOUT_MS),
    });
    await response.body?.cancel();
  } catch {
    // The development tools may come and go.
  }
}

import type { PlainEdges } from "@corvane/agent";
import { type DiagnosticEvent, safeParseDiagnosticEvent } from "@corvane/diagnostics";
import type { PageChannel } from "./pageChannel.ts";

/** An event that isn't valid is dropped without a word: diagnostics never trouble who reports them. */
export function createBridgeDiagnosticChannel(road: PageChannel, { pageMessages }: PlainEdges) {
  return {
    emit(event: DiagnosticEvent): void {
      const result = safeParseDiagnosticEvent(event);
      if (result.success) road.send(pageMessages.diagnostic.name, result.data);
    },
  };
}

import { createDiagnosticEvent, type DiagnosticEventInput, sanitizeExceptionName } from "@corvane/diagnostics";
import { desktopBridge } from "../desktop/desktopBridge.ts";

export const PAGE_SERVICE = "ravo-agent";

/** Never troubles whoever reports: an event that is invalid or finds no way out is lost. */
export function emitDiagnostic(input: DiagnosticEventInput): void {
  try {
    desktopBridge()?.diagnostics?.emit(createDiagnosticEvent(input));
  } catch (error) {
    console.debug("[diagnostics] An event was not sent:", error);
  }
}

/** The code says where it happened; of what was thrown only the kind is told. */
export function reportRuntimeException(code: string, thrown: unknown): void {
  const name = sanitizeExceptionName(thrown instanceof Error ? thrown.name : "Error");
  emitDiagnostic({
    event: "runtime.exception",
    service: PAGE_SERVICE,
    attributes: { source: "renderer", name },
    error: { code },
  });
}

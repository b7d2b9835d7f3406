import type { DesktopPage } from "@corvane/desktop";
import { createDiagnosticEvent, type DiagnosticEvent, type DiagnosticEventInput } from "@corvane/diagnostics";
import type { ConsoleLogEntry } from "./consoleLogTail.ts";
import { installMainProcessConsoleCapture } from "./mainConsoleCapture.ts";
import { createProductionLogStore, type ProductionLogStore } from "./productionLogStore.ts";
import { attachRendererConsoleCapture } from "./rendererConsoleCapture.ts";

interface StudioDiagnostics {
  readonly store: ProductionLogStore;
  /** Null where the platform can't name one. */
  readonly crashDumpDirectory: string | null;
}

let current: StudioDiagnostics | null = null;

/** The one log store of the process. What happens before it exists is not kept. */
export function initStudioDiagnostics(logsDirectory: string, crashDumpDirectory: string | null): ProductionLogStore {
  const store = createProductionLogStore(logsDirectory);
  current = { store, crashDumpDirectory };
  installMainProcessConsoleCapture(appendStudioConsoleLog);
  return store;
}

/** For support reports; null before diagnostics have started. */
export function getStudioDiagnostics(): StudioDiagnostics | null {
  return current;
}

/** Never throws: nobody's work may fail because it was reported. */
export function emitStudioDiagnostic(event: DiagnosticEvent | DiagnosticEventInput): void {
  if (!current) return;
  try {
    current.store.appendEvent("schemaVersion" in event ? event : createDiagnosticEvent(event));
  } catch (error) {
    console.debug("[diagnostics] Could not record an event:", error);
  }
}

export function appendStudioSidecarStderr(chunk: string): void {
  current?.store.appendSidecarStderr(chunk);
}

export function appendStudioConsoleLog(entry: ConsoleLogEntry): void {
  current?.store.appendConsoleLog(entry);
}

/** Answers how to detach. */
export function attachStudioWindowDiagnostics(page: DesktopPage): () => void {
  return attachRendererConsoleCapture(page, appendStudioConsoleLog);
}

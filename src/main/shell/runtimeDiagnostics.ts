import { join } from "node:path";
import type { DesktopApp } from "@corvane/desktop";
import { sanitizeExceptionName } from "@corvane/diagnostics";
import {
  bootstrapDesktopObservability,
  disablePackagedDiagnosticEnvironment,
  emitStudioDiagnostic,
  initStudioDiagnostics,
} from "../diagnostics/index.ts";
import type { Studio } from "./studio.ts";

/** Comes first, so that whatever goes wrong in the start is reported. */
export function startCrashReports({ desktop: { app }, buildMode, crashReportEndpoint }: Studio): void {
  disablePackagedDiagnosticEnvironment(app.isPackaged, process.env);
  bootstrapDesktopObservability({
    endpoint: crashReportEndpoint,
    appVersion: app.version,
    isPackaged: app.isPackaged,
    buildMode,
    userDataDirectory: app.path("userData"),
  });
}

/** Starts the log of this run, and from then on keeps in it what nobody has caught. */
export function startRuntimeDiagnostics(app: DesktopApp): void {
  initStudioDiagnostics(join(app.path("userData"), "logs"), crashDumpDirectory(app));
  emitStudioDiagnostic({ event: "app.started", service: "ravo-desktop" });
  process.on("uncaughtExceptionMonitor", (error) => emitException(error, "UNHANDLED_EXCEPTION"));
  // The only handling that a rejection gets: the studio goes on.
  process.on("unhandledRejection", (reason) => {
    console.error("[ravo-desktop] Unhandled rejection:", reason);
    emitException(reason, "UNHANDLED_REJECTION");
  });
}

function emitException(error: unknown, code: string): void {
  const name = sanitizeExceptionName((error as Error | null | undefined)?.name);
  emitStudioDiagnostic({
    event: "runtime.exception",
    service: "ravo-desktop",
    attributes: { source: "main", name },
    error: { code },
  });
}

function crashDumpDirectory(app: DesktopApp): string | null {
  try {
    return app.path("crashDumps");
  } catch {
    return null;
  }
}

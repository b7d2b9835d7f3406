/*
 * Sends the desktop's diagnostics one of two ways, chosen at bootstrap: to a crash report client
 * if the endpoint is usable, otherwise to the local crash reporter. The client lives in module
 * state that the functions here share. While it is null, the reporting functions do nothing and
 * the installation id goes to the local reporter instead. Bootstrap therefore has to run before
 * tags are set or anything is reported.
 */
import type { CrashReportClient, DiagnosticEvent } from "@corvane/diagnostics";
import { type DesktopCrashReportOptions, startDesktopCrashReportClient } from "./desktopCrashReportClient.ts";
import {
  createDiagnosticCrashReportGate,
  DIAGNOSTIC_CRASH_REPORT_COOLDOWN_MS,
  diagnosticCrashReport,
} from "./diagnosticCrashReport.ts";
import {
  type CrashDumpRecorder,
  setLocalCrashReporterInstallationId,
  startLocalCrashReporter,
} from "./localCrashReporter.ts";

const VERIFICATION_DELAY_MS = 1500;
const VERIFICATION_FLUSH_MS = 5000;
const STARTUP_FAILURE_FLUSH_MS = 2000;

/**
 * Importers see this change, as module exports are live bindings: it is false until bootstrap has
 * found a usable endpoint.
 */
export let crashReportingEnabled = false;
let client: CrashReportClient | null = null;
/**
 * Created with the module and not with the client, so its memory of recent reports outlasts a
 * second bootstrap.
 */
const admitsDiagnostic = createDiagnosticCrashReportGate(DIAGNOSTIC_CRASH_REPORT_COOLDOWN_MS);

/** Runs early in the start-up, so that whatever goes wrong there is reported. */
export function bootstrapDesktopObservability(
  options: DesktopCrashReportOptions & { crashDumpRecorder?: CrashDumpRecorder },
): void {
  crashReportingEnabled = initDesktopCrashReporting(options);
  if (!crashReportingEnabled) {
    startLocalCrashReporter(options.crashDumpRecorder ?? null, { appVersion: options.appVersion });
  } else if (process.env.CRASH_REPORT_VERIFY === "1") {
    setTimeout(sendTestReport, VERIFICATION_DELAY_MS);
  }
}

/** Answers whether reports are on. */
export function initDesktopCrashReporting(options: DesktopCrashReportOptions): boolean {
  client = startDesktopCrashReportClient(options);
  return client !== null;
}

export function bindDesktopObservabilityInstallationId(installationId: string): void {
  // An id bound before bootstrap goes to the local reporter, and a client created later doesn't
  // learn of it.
  if (client) client.setTag("installation_id", installationId);
  else setLocalCrashReporterInstallationId(installationId);
}

export function setDesktopObservabilityUpdateChannel(channel: string): void {
  client?.setTag("update_channel", channel);
}

/** From the first line of this process to a window that shows the studio. */
export function reportStartDuration(): void {
  // `timeOrigin` is the start of the process in epoch milliseconds and `now()` the time since
  // then, so together they give the trace's beginning and its length.
  client?.captureTrace("start", performance.timeOrigin, Math.round(performance.now()));
}

export function reportShutdownStepTimeout(step: string): void {
  client?.captureMessage("Shutdown step timed out", { level: "warning", tags: { shutdown_step: step } });
}

/** Completes when the report is out, or has taken too long: the process ends right after. */
export async function reportStartupFailure(error: unknown, tags: Record<string, string>): Promise<void> {
  // The fixed tag comes last, so a `startup_failure` among the caller's tags can't replace it.
  client?.captureException(error, { ...tags, startup_failure: "true" });
  await client?.flush(STARTUP_FAILURE_FLUSH_MS);
}

export function reportDiagnosticToCrashReports(event: DiagnosticEvent): void {
  const report = client && diagnosticCrashReport(event);
  // The gate is asked last, so an event that yields no report, or comes while there is no client,
  // doesn't start a cooldown.
  if (report && admitsDiagnostic(report)) client?.captureMessage(report.message, report);
}

function sendTestReport(): void {
  client?.captureException(new Error(`Crash report verification ${Date.now()}`));
  void client?.flush(VERIFICATION_FLUSH_MS);
}

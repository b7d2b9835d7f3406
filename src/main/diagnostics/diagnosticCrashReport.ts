import type { CrashReportEvent, DiagnosticEvent } from "@corvane/diagnostics";

export const DIAGNOSTIC_CRASH_REPORT_COOLDOWN_MS = 10 * 60 * 1000;

type DiagnosticCrashReport = Required<Pick<CrashReportEvent, "message" | "level" | "tags" | "extra">>;

/** The makers must hear when the hosted service's answers and this build part ways; other events stay here. */
export function diagnosticCrashReport(event: DiagnosticEvent): DiagnosticCrashReport | null {
  if (event.event === "agent.api.contract_failed") {
    const { contractId, method, reason, statusCode, issueCount, issues } = event.attributes;
    return {
      message: "API response contract failed",
      level: "error",
      tags: { kind: "api-contract", contract_id: contractId, method, reason, status_code: String(statusCode) },
      extra: { issueCount, issues },
    };
  }
  if (event.event === "agent.api.contract_drift") {
    const { contractId, method, issueCount, issues } = event.attributes;
    return {
      message: "API response contract drift",
      level: "warning",
      tags: { kind: "api-contract-drift", contract_id: contractId, method },
      extra: { issueCount, issues },
    };
  }
  return null;
}

/** Lets a report pass when none with the same tags passed within the cool-down. */
export function createDiagnosticCrashReportGate(
  cooldownMs: number,
  now: () => number = () => performance.now(),
): (report: DiagnosticCrashReport) => boolean {
  const sentAt = new Map<string, number>();
  return ({ tags }) => {
    const key = Object.values(tags).join("|");
    const time = now();
    if (time - (sentAt.get(key) ?? Number.NEGATIVE_INFINITY) < cooldownMs) return false;
    sentAt.set(key, time);
    return true;
  };
}

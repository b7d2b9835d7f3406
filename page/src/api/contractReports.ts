import type { ApiContract } from "@corvane/api-contracts";
import { API_CONTRACT_MAX_ISSUES } from "@corvane/diagnostics";
import { emitDiagnostic, PAGE_SERVICE } from "../diagnostics/emitDiagnostic.ts";
import { AgentApiContractError, type ContractFailure, type ContractIssue } from "./agentApiError.ts";
import { recommendStudioUpdate } from "./studioCompatibility.ts";

const MAX_PATH_SEGMENTS = 8;
/** An event with a longer summary would be refused. */
const MAX_SUMMARY_LENGTH = 1024;

/** The response can be used, though it holds choices that this studio doesn't know. */
export function reportApiContractDrift(contract: ApiContract, drift: readonly PropertyKey[][]): void {
  const issues = summarizeContractIssues(drift.map((path) => ({ code: "unknown_enum", path })));
  emitDiagnostic({
    event: "agent.api.contract_drift",
    service: PAGE_SERVICE,
    attributes: {
      contractId: contract.id,
      method: contract.method,
      issueCount: drift.length,
      issues: issueSummary(issues),
    },
  });
}

/** A service that answers in a new way is probably ahead of this studio. */
export function failApiContract(failure: ContractFailure): never {
  const error = new AgentApiContractError(failure);
  recommendStudioUpdate();
  const summary = issueSummary(error.issues);
  emitDiagnostic({
    event: "agent.api.contract_failed",
    service: PAGE_SERVICE,
    attributes: {
      contractId: error.contractId,
      method: failure.contract.method,
      statusCode: failure.status,
      reason: error.reason,
      issueCount: error.issueCount,
      ...(summary && { issues: summary }),
    },
    error: { code: "API_RESPONSE_INVALID" },
  });
  throw error;
}

export function summarizeContractIssues(
  issues: readonly { code: string; path: readonly PropertyKey[] }[],
): ContractIssue[] {
  return issues.slice(0, API_CONTRACT_MAX_ISSUES).map(({ code, path }) => ({ code, path: sanitizeIssuePath(path) }));
}

/** Names of members stay; a key that could be somebody's data doesn't. */
export function sanitizeIssuePath(path: readonly PropertyKey[]): string[] {
  return path
    .slice(0, MAX_PATH_SEGMENTS)
    .map((segment) => (typeof segment === "string" && /^[A-Za-z_][A-Za-z0-9_]{0,63}$/.test(segment) ? segment : "*"));
}

function issueSummary(issues: readonly ContractIssue[]): string {
  const texts = issues.map(({ code, path }) => `${code}@${path.join(".")}`);
  while (texts.join(";").length > MAX_SUMMARY_LENGTH) texts.pop();
  return texts.join(";");
}

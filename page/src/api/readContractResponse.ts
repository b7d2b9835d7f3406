import { type ApiContract, collectContractDrift } from "@corvane/api-contracts";
import { failApiContract, reportApiContractDrift, summarizeContractIssues } from "./contractReports.ts";

/** What a successful response says, once it has proved to be what the route promises. */
export async function readContractResponse<Answer>(response: Response, contract: ApiContract<Answer>): Promise<Answer> {
  const { status } = response;
  const text = status === 204 ? "" : await response.text();
  if (text.trim() === "") failApiContract({ contract, status, reason: "unexpected_empty" });
  const { result, drift } = collectContractDrift(contract.response, parseJson(text, contract, status));
  if (!result.success) {
    const { issues } = result.error;
    failApiContract({
      contract,
      status,
      reason: "invalid_shape",
      issues: summarizeContractIssues(issues),
      issueCount: issues.length,
    });
  }
  if (drift.length > 0) reportApiContractDrift(contract, drift);
  return result.data;
}

function parseJson(text: string, contract: ApiContract, status: number): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return failApiContract({ contract, status, reason: "invalid_json" });
  }
}

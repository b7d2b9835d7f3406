import type { ApiContract } from "@corvane/api-contracts";
import { type ApiErrorPayload, parseApiErrorPayload } from "./errorPayload.ts";

interface ErrorDetails extends ApiErrorPayload {
  status?: number;
  /** The body as it came. */
  raw?: string;
}

/** The hosted service refused a request. Its message can be shown. */
export class AgentApiError extends Error {
  override readonly name: string = "AgentApiError";
  readonly status?: number;
  readonly code?: string;
  readonly raw?: string;
  readonly payload?: object;
  readonly payloadMessage?: string;

  constructor(message: string, { status, code, raw, payload, payloadMessage }: ErrorDetails = {}) {
    super(message);
    this.status = status;
    this.code = code;
    this.raw = raw;
    this.payload = payload;
    this.payloadMessage = payloadMessage;
  }
}

type ContractFailureReason = "invalid_json" | "invalid_shape" | "unexpected_empty";

/** What is told of a fault in a response: never a value. */
export interface ContractIssue {
  code: string;
  path: readonly string[];
}

export interface ContractFailure {
  contract: ApiContract;
  status: number;
  reason: ContractFailureReason;
  issues?: readonly ContractIssue[];
  /** How many there were, before only the first were kept. */
  issueCount?: number;
}

/** The service answered something that this studio can't read. */
export class AgentApiContractError extends AgentApiError {
  override readonly name = "AgentApiContractError";
  readonly contractId: string;
  readonly method: string;
  readonly reason: ContractFailureReason;
  readonly issues: readonly ContractIssue[];
  readonly issueCount: number;

  constructor({ contract, status, reason, issues = [], issueCount = issues.length }: ContractFailure) {
    super("API response contract failed", { status, code: "API_RESPONSE_INVALID" });
    this.contractId = contract.id;
    this.method = contract.method;
    this.reason = reason;
    this.issues = issues;
    this.issueCount = issueCount;
  }
}

const MAX_SHOWN_MESSAGE = 200;
/** A body that quotes a project is no sentence for its user. */
const PROJECT_CONTENT = /"(?:snapshot|ravoscript|tracks|clips)"|provisionalravoscript/;

export function apiErrorMessage(status: number, payloadMessage: string | undefined): string {
  const message = payloadMessage?.trim() ?? "";
  const isUnfit =
    message === "" ||
    message.length > MAX_SHOWN_MESSAGE ||
    /^[{[]/.test(message) ||
    PROJECT_CONTENT.test(message.toLowerCase());
  return isUnfit ? `API request failed (${status})` : message;
}

export interface ApiErrorDescription extends ErrorDetails {
  name?: string;
  message: string;
}

/** One view of whatever was thrown, for callers that go by status or code. */
export function describeApiError(thrown: unknown): ApiErrorDescription {
  if (thrown instanceof AgentApiError) {
    const { name, status, code, raw, payload, payloadMessage, message } = thrown;
    return { name, status, code, raw, payload, payloadMessage, message: payloadMessage ?? message };
  }
  const isError = thrown instanceof Error;
  const raw = isError ? thrown.message || String(thrown) : String(thrown ?? "");
  const status = isError ? /\((\d{3})\)/.exec(raw)?.[1] : undefined;
  const payload = parseApiErrorPayload(raw);
  return {
    name: isError ? thrown.name : undefined,
    status: status === undefined ? undefined : Number(status),
    raw,
    ...payload,
    message: payload.payloadMessage ?? raw,
  };
}

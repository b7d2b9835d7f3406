import { isExceptionName } from "./exceptionName.ts";
import { diagnosticIdentifier as identifier } from "./identifier.ts";
import { oneOf, type Schema, strictRecord, textLike, truth, where, wholeNumber } from "./schema.ts";

/** The page keeps its summaries of contract issues to this many. */
export const API_CONTRACT_MAX_ISSUES = 8;
/** Issues joined by ";", each a code, "@" and a dotted path that may be empty: no value of a response fits in. */
export const API_CONTRACT_ISSUES_PATTERN = issuesPattern();

const duration = wholeNumber(0, 24 * 60 * 60 * 1000);
const count = wholeNumber(0, Number.MAX_SAFE_INTEGER);
const revision = count;
const version = count;
const entityCount = wholeNumber(0, 100_000);
const attempt = wholeNumber(1, 1000);
const statusCode = wholeNumber(100, 599);
const generation = wholeNumber(0, 1_000_000);
const method = oneOf("GET", "POST", "PUT", "PATCH", "DELETE");
const toolName = textLike(/^[a-z][a-z0-9_]*$/, "Invalid diagnostic tool name", 64);
const serviceName = textLike(/^[a-z][a-z0-9-]*$/, "Invalid diagnostic service name", 64);
const contractId = textLike(/^[a-z][A-Za-z]*(\.[a-z][A-Za-z]*)+$/, "Invalid contract id", 64);
const issues = textLike(API_CONTRACT_ISSUES_PATTERN, "Invalid issue summary", 1024);
const signal = textLike(/^SIG[A-Z0-9]+$/, "Invalid process signal", 16);

export const devSessionAttributesSchema = strictRecord(
  {},
  { shellMode: oneOf("managed", "external"), durationMs: duration },
);

export const serviceAttributesSchema = strictRecord({ serviceName }, { durationMs: duration });

export const requestAttributesSchema = strictRecord({}, { method, statusCode, durationMs: duration });

export const toolAttributesSchema = strictRecord(
  { toolName },
  { durationMs: duration, outcome: oneOf("success", "failure", "aborted") },
);

export const mutationAttributesSchema = strictRecord(
  {},
  { revision, affectedClipCount: entityCount, affectedClipId: identifier },
);

export const syncAttributesSchema = strictRecord(
  {},
  { revision, operationReadable: truth, outboxCleared: truth, affectedClipId: identifier },
);

export const syncConflictAttributesSchema = strictRecord(
  {
    conflictClass: oneOf("revision", "version", "overlap", "other"),
    opTypes: textLike(/^[a-z][A-Za-z.]*(,[a-z][A-Za-z.]*)*$/, "Expected operation types joined by commas", 512),
    entityCount,
    staleEntityCount: entityCount,
    coalesced: truth,
  },
  {
    entityKind: oneOf("track", "clip", "automationLane"),
    entityId: identifier,
    sentExpectedVersion: version,
    serverVersion: version,
    localVersion: version,
    baseRevision: revision,
    serverRevision: revision,
    localConfirmedRevision: revision,
    drift: truth,
  },
);

export const emptyAttributesSchema: Schema<Record<string, never>> = strictRecord({}, {});

export const transportAttemptAttributesSchema = strictRecord(
  { attempt, requestKind: oneOf("user_turn", "continuation") },
  {
    durationMs: duration,
    statusCode,
    appliedParts: count,
    receivedChunks: count,
    bytes: count,
    partKind: oneOf("text", "reasoning", "tool_input", "step", "other"),
    phase: oneOf("connect", "headers", "body", "apply"),
    applicationState: oneOf("known", "unknown"),
    cancellationReason: oneOf("user_stop", "dispose", "superseded", "auth_recovery"),
  },
);

export const responseStreamAttributesSchema = strictRecord(
  {},
  {
    durationMs: duration,
    chunks: count,
    bytesWritten: count,
    backpressureEvents: count,
    drainMs: duration,
    keepalives: count,
    firstWriteMs: duration,
    lastWriteMs: duration,
    providerFinished: truth,
  },
);

export const runtimeExceptionAttributesSchema = strictRecord(
  { source: oneOf("main", "renderer"), name: where<string>(isExceptionName, "Invalid exception name") },
  {},
);

export const apiContractFailedAttributesSchema = strictRecord(
  {
    contractId,
    method,
    statusCode,
    reason: oneOf("invalid_json", "invalid_shape", "unexpected_empty"),
    issueCount: count,
  },
  { issues },
);

export const apiContractDriftAttributesSchema = strictRecord({ contractId, method, issueCount: count, issues }, {});

export const audioHostSpawnedAttributesSchema = strictRecord({ generation }, {});

export const audioHostExitedAttributesSchema = strictRecord(
  { generation },
  { exitCode: wholeNumber(-(2 ** 31), 2 ** 31 - 1), signal },
);

export const audioHostRestartFailedAttributesSchema = strictRecord({ generation }, { attempts: attempt });

function issuesPattern(): RegExp {
  const segment = "(?:\\*|[A-Za-z_][A-Za-z0-9_]{0,63})";
  const issue = `[a-z][a-z_]{0,31}@${segment}?(?:\\.${segment}){0,7}`;
  return new RegExp(`^${issue}(?:;${issue}){0,${API_CONTRACT_MAX_ISSUES - 1}}$`);
}

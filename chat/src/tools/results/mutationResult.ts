/*
 * Turns the receipt of a project mutation, or the error that came instead of one, into the
 * envelope that a tool answers with. The success builders take operation ids, affected entities
 * and the revert field from the receipt through the same helpers, so the full, compact and frozen
 * forms agree on them. The compact form is cut from the full one, while the frozen form is put
 * together separately, since it also redacts and copies. An empty list of entities, changes or
 * warnings leaves no key in the result.
 */
import { isRevertible } from "@corvane/agent";
import { type ProjectMutationReceipt, receiptRevisions } from "@corvane/page/project/core";
import type { NormalizedChange } from "@corvane/project-ops";
import { deepFreeze, isRecord } from "@corvane/sound-catalog";
import { toToolError } from "./toolError.ts";
import {
  type AffectedEntity,
  TOOL_CANCELED_ERROR,
  type ToolResultEnvelope,
  type ToolRevert,
  type ToolWarning,
} from "./toolResultEnvelope.ts";

export const NO_DURABLE_MUTATION_REASON = "No durable project mutation was committed.";

interface MutationResultOptions {
  readonly data?: object;
  readonly runId?: string;
  readonly stepId?: string;
  readonly warnings?: readonly ToolWarning[];
}

/**
 * Failed and canceled results share this one object, hence the freeze: a write through one result
 * would otherwise show in the others.
 */
const NOT_COMMITTED: ToolRevert = Object.freeze({ supported: false, reason: "Mutation did not commit." });

export function mutationSuccessResult(
  receipt: ProjectMutationReceipt,
  options: MutationResultOptions = {},
): ToolResultEnvelope {
  const { projectId, clientOpId, localOperationId, outboxOperationId, idempotent, locallyApplied } = receipt;
  const affected = receiptAffectedEntities(receipt);
  // Picks three fields by name, so whatever else a change carries stays out of the result.
  const changes = receipt.changes.map(({ path, before, after }) => ({ path, before, after }));
  // The tool's own data is spread first: where it has a key such as projectId or idempotent as
  // well, the receipt's value wins.
  return {
    status: "success",
    data: {
      ...options.data,
      projectId,
      clientOpId,
      ...(localOperationId && { localOperationId }),
      ...(outboxOperationId && { outboxOperationId }),
      ...receiptRevisions(receipt),
      idempotent,
      locallyApplied,
    },
    ...callFields(options),
    operationIds: receiptOperationIds(receipt),
    ...(affected.length > 0 && { affected }),
    ...(changes.length > 0 && { changes }),
    ...warningsField(options),
    revert: receiptRevert(receipt),
  };
}

/** For tools whose own data says what changed. */
export function compactMutationSuccessResult(
  receipt: ProjectMutationReceipt,
  options: MutationResultOptions = {},
): ToolResultEnvelope {
  const { data, affected, changes, ...envelope } = mutationSuccessResult(receipt, options);
  // Drops the four ids from the data. The operation ids among them can still be read from the
  // envelope's operationIds. A tool whose own data uses one of these four keys loses it here, too.
  const { projectId, clientOpId, localOperationId, outboxOperationId, ...told } = data as Record<string, unknown>;
  return { ...envelope, data: told };
}

/**
 * Takes the ids and warnings from the options but not their data: a failure says what went wrong
 * through toToolError alone.
 */
export const mutationFailureResult = (error: unknown, options: MutationResultOptions = {}): ToolResultEnvelope => ({
  status: "failure",
  ...callFields(options),
  error: toToolError(error),
  ...warningsField(options),
  revert: NOT_COMMITTED,
});

export const mutationCanceledResult = (options: MutationResultOptions = {}): ToolResultEnvelope => ({
  status: "canceled",
  ...callFields(options),
  error: TOOL_CANCELED_ERROR,
  revert: NOT_COMMITTED,
});

interface FrozenMutationOptions {
  readonly data?: unknown;
  readonly warnings?: readonly ToolWarning[];
  /** Takes out what the agent isn't to see. */
  readonly redactValue?: (value: unknown) => unknown;
  /**
   * Counts as true when left out. With false, the result has no changes key, though the affected
   * entities are still listed.
   */
  readonly includeChanges?: boolean;
}

/** For a change that another process has made and the page has only followed. */
export function frozenMutationResult(
  receipt: ProjectMutationReceipt,
  { data, redactValue = (value) => value, includeChanges = true, ...options }: FrozenMutationOptions = {},
): ToolResultEnvelope {
  // Data that isn't a record is dropped. The redactor gets the record as a whole and may return
  // anything, which is why its answer is checked once more before it is spread.
  const extra = isRecord(data) ? redactValue(data) : undefined;
  const affected = receiptAffectedEntities(receipt);
  const changes = includeChanges ? receipt.changes.map((change) => redacted(change, redactValue)) : [];
  // The copy comes before the freeze, so the receipt and the caller's data stay writable.
  // Everything in here must survive structuredClone: a function among the data would make it
  // throw.
  return frozenCopy({
    status: "success",
    data: {
      ...(isRecord(extra) && extra),
      ...receiptRevisions(receipt),
      idempotent: receipt.idempotent,
      locallyApplied: receipt.locallyApplied,
    },
    operationIds: receiptOperationIds(receipt),
    ...(affected.length > 0 && { affected }),
    ...(changes.length > 0 && { changes }),
    ...warningsField(options),
    revert: receiptRevert(receipt),
  });
}

/**
 * The path is passed on as it is; the redactor sees the two values only, each in a call of its
 * own.
 */
const redacted = ({ path, before, after }: NormalizedChange, redact: (value: unknown) => unknown) => ({
  path,
  before: redact(before),
  after: redact(after),
});

/** Of what may still be in use elsewhere. */
export const frozenCopy = <Value>(value: Value): Value => deepFreeze(structuredClone(value));

/**
 * Replaces the earlier data as a whole and merges nothing. Without new data the same object comes
 * back, not a copy.
 */
export const withResultData = (result: ToolResultEnvelope, data: object | undefined): ToolResultEnvelope =>
  data ? { ...result, data } : result;

/**
 * A missing or empty id becomes an empty list, which flatMap removes, and the set drops repeats:
 * "a", undefined and "a" give just ["a"].
 */
export const receiptOperationIds = (receipt: ProjectMutationReceipt): string[] => [
  ...new Set([receipt.clientOpId, receipt.localOperationId, receipt.outboxOperationId].flatMap((id) => id || [])),
];

export function receiptAffectedEntities({ affected, projectId }: ProjectMutationReceipt): AffectedEntity[] {
  const entities = (kind: AffectedEntity["kind"], ids: readonly string[]) => ids.map((id) => ({ kind, id }));
  const listed = [
    ...entities("track", affected.trackIds),
    ...entities("clip", affected.clipIds),
    ...entities("automationLane", affected.automationLaneIds),
    ...entities("track", affected.deletedTrackIds),
    ...entities("clip", affected.deletedClipIds),
    ...entities("automationLane", affected.deletedAutomationLaneIds),
    ...entities("project", affected.projectUpdated ? [projectId] : []),
  ];
  // The key joins kind and id, so a track and a clip with the same id both stay. A track listed as
  // changed and as deleted appears once, at its first place.
  return [...new Map(listed.map((entity) => [`${entity.kind}:${entity.id}`, entity])).values()];
}

export function receiptRevert({ revert, canonicalClientOpId, clientOpId }: ProjectMutationReceipt): ToolRevert {
  // Deleted tracks come back, too, though no list of operations says how.
  const supported = isRevertible(revert);
  // The reason is kept only if isRevertible agrees with the receipt. If the receipt says false and
  // isRevertible says true, its reason would explain a refusal that no longer applies.
  const reason = supported === revert.supported && revert.reason;
  // An operation id is given only where a revert is possible: the canonical one if the receipt has
  // it, else the call's own.
  return {
    supported,
    ...(reason && { reason }),
    ...(supported && { operationIds: [canonicalClientOpId || clientOpId] }),
  };
}

const callFields = ({ runId, stepId }: MutationResultOptions) => ({
  ...(runId && { runId }),
  ...(stepId && { stepId }),
});
const warningsField = ({ warnings = [] }: Pick<MutationResultOptions, "warnings">) =>
  warnings.length > 0 && { warnings };

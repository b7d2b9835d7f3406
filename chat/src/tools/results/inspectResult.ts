/*
 * Builds the envelopes in which inspection tools answer: success, cancellation and failure. Each
 * carries the ids of its call and the same note that there is nothing to revert. A revision
 * conflict is a failure that may be retried.
 */
import { collator, type WorkingGeneration } from "@corvane/project-ops";
import {
  TOOL_CANCELED_ERROR,
  type ToolError,
  type ToolResultEnvelope,
  type ToolRevert,
  type ToolWarning,
} from "./toolResultEnvelope.ts";

/** Which call an answer belongs to. */
export interface EnvelopeBase {
  readonly runId?: string;
  readonly stepId?: string;
  readonly operationIds?: readonly string[];
}

interface WarningOptions {
  readonly warnings?: readonly ToolWarning[];
}

/**
 * One object is shared by all envelopes, so it is frozen.
 */
const READ_ONLY: ToolRevert = Object.freeze({ supported: false, reason: "Inspection tools are read-only." });

/**
 * With no warnings the field is left out, rather than sent as an empty list.
 */
export const successToolResult = (
  data: object,
  base: EnvelopeBase,
  { warnings = [] }: WarningOptions = {},
): ToolResultEnvelope => ({
  status: "success",
  data,
  ...baseFields(base),
  ...(warnings.length > 0 && { warnings }),
  revert: READ_ONLY,
});

export const canceledToolResult = (base: EnvelopeBase): ToolResultEnvelope => ({
  status: "canceled",
  ...baseFields(base),
  error: TOOL_CANCELED_ERROR,
  revert: READ_ONLY,
});

export const failureToolResult = (
  error: ToolError,
  base: EnvelopeBase,
  { warnings = [] }: WarningOptions = {},
): ToolResultEnvelope => ({
  status: "failure",
  ...baseFields(base),
  error,
  ...(warnings.length > 0 && { warnings }),
  revert: READ_ONLY,
});

/** For an answer that would mix two states of the project. */
export const revisionMismatchToolResult = (
  expected: WorkingGeneration,
  observed: WorkingGeneration,
  base: EnvelopeBase,
): ToolResultEnvelope =>
  failureToolResult(
    {
      code: "REVISION_CONFLICT",
      message: `Project revision mismatch: expected ${expected}, observed ${observed}.`,
      retryable: true,
    },
    base,
  );

/**
 * Returns a sorted copy and leaves the given list alone; equal codes are ordered by message.
 */
export const sortToolWarnings = (warnings: readonly ToolWarning[]): ToolWarning[] =>
  warnings.toSorted((a, b) => collator.compare(a.code, b.code) || collator.compare(a.message, b.message));

/**
 * Absent and empty ids are left out, but an empty operationIds list stays, because an array is
 * truthy.
 */
const baseFields = ({ runId, stepId, operationIds }: EnvelopeBase): EnvelopeBase => ({
  ...(runId && { runId }),
  ...(stepId && { stepId }),
  ...(operationIds && { operationIds }),
});

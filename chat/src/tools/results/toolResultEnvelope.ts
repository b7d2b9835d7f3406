import type { NormalizedChange } from "@corvane/project-ops";

export interface ToolError {
  /** In upper snake case. */
  readonly code: string;
  readonly message: string;
  /** Whether the same call may succeed later. */
  readonly retryable: boolean;
}

export interface ToolWarning {
  readonly code: string;
  readonly message: string;
}

export interface AffectedEntity {
  readonly kind: "track" | "clip" | "automationLane" | "project";
  readonly id: string;
}

/** Whether the user can take back what the call did. */
export interface ToolRevert {
  readonly supported: boolean;
  readonly reason?: string;
  readonly operationIds?: readonly string[];
}

/** What a tool answers: read by the model, by the ledger of runs and by the chat's cards. What doesn't apply is left out. */
export interface ToolResultEnvelope {
  readonly status: "success" | "failure" | "canceled";
  readonly data?: object;
  readonly runId?: string;
  readonly stepId?: string;
  readonly operationIds?: readonly string[];
  readonly affected?: readonly AffectedEntity[];
  readonly changes?: readonly NormalizedChange[];
  readonly warnings?: readonly ToolWarning[];
  /** Some tools say it in a sentence alone. */
  readonly error?: ToolError | string;
  readonly revert?: ToolRevert;
}

export const TOOL_CANCELED_ERROR: ToolError = Object.freeze({
  code: "TOOL_CANCELED",
  message: "Tool invocation cancelled",
  retryable: false,
});

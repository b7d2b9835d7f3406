/*
 * Sets of handlers that shape a tool's answer when the call is canceled, when it fails and, for
 * tools that end in a receipt, when it succeeds. runClientToolCall chooses the handler, and
 * staleFailure tells it what to do with an error that arrives after the request has ended. The
 * inspect and plain families have no fromRun, so what their tools return is sent unchanged. The
 * two receipt families come from one factory and differ only in the success builder.
 */
import { withRetryHint } from "@corvane/agent-contracts";
import { ProjectOpError } from "@corvane/project-ops";
import { z } from "zod";
import { describeChatApiError } from "../../session/errorTexts.ts";
import type { ToolCallDescriptor, ToolResults } from "../clientTool.ts";
import { destructiveRejectedToolResult, isDestructiveOperationRejectedError } from "../ports/destructiveOperations.ts";
import { PROJECT_CONTEXT_MISMATCH_MESSAGE } from "../ports/projectBoundToolPort.ts";
import { canceledToolResult, failureToolResult } from "./inspectResult.ts";
import {
  compactMutationSuccessResult,
  mutationCanceledResult,
  mutationFailureResult,
  mutationSuccessResult,
} from "./mutationResult.ts";
import type { ReceiptOutcome } from "./receiptNames.ts";
import { toToolError } from "./toolError.ts";
import { TOOL_CANCELED_ERROR, type ToolResultEnvelope } from "./toolResultEnvelope.ts";

// The ways in which tools answer. A tool takes one of these families, or brings its own.

const ids = ({ runId, stepId }: ToolCallDescriptor) => ({ runId, stepId });

export const inspectToolResults: ToolResults = {
  canceled: (call) => canceledToolResult(ids(call)),
  failed(error, call) {
    // These two kinds carry their own explanation, and toToolError marks them as not retryable.
    // Anything else counts as a failed read that may work next time.
    if (error instanceof z.ZodError || error instanceof ProjectOpError) {
      return failureToolResult(toToolError(error), ids(call));
    }
    const message = (error instanceof Error && error.message) || "Inspection failed before a result could be produced.";
    // Told apart by the message alone, so the text must match the constant exactly.
    const code = message === PROJECT_CONTEXT_MISMATCH_MESSAGE ? "PROJECT_CONTEXT_MISMATCH" : "PORT_READ_FAILED";
    return failureToolResult({ code, message, retryable: true }, ids(call));
  },
  staleFailure: "canceled",
};

/** The reason in one sentence, for tools that change nothing in the project. */
export const plainToolFailure = (error: unknown): ToolResultEnvelope => ({
  status: "failure",
  error: error instanceof z.ZodError ? toToolError(error).message : withRetryHint(describeChatApiError(error, "tool")),
});

export const plainToolResults: ToolResults = {
  // The status is "failure" here as well; only the sentence tells a cancellation from other
  // failures.
  canceled: () => ({ status: "failure", error: TOOL_CANCELED_ERROR.message }),
  failed: plainToolFailure,
  staleFailure: "canceled",
};

/**
 * The user's refusal is looked for first, since toToolError has no branch of its own for it.
 */
export const mutationToolFailure = (error: unknown, call: ToolCallDescriptor): ToolResultEnvelope =>
  isDestructiveOperationRejectedError(error)
    ? destructiveRejectedToolResult(call.runId, call.stepId)
    : mutationFailureResult(error, ids(call));

/**
 * With staleFailure set to "failed", an edit's error is reported even after the request has ended,
 * unless the error is itself a cancellation.
 */
const receiptToolResults = (success: typeof mutationSuccessResult): ToolResults<ReceiptOutcome> => ({
  canceled: (call) => mutationCanceledResult(ids(call)),
  failed: mutationToolFailure,
  staleFailure: "failed",
  // The call's id becomes the stepId. Extras go in as data, beneath the fields of the receipt.
  fromRun: ({ receipt, extras }, { runId, toolCallId }) =>
    success(receipt, { runId, stepId: toolCallId, ...(extras && { data: extras }) }),
  fromReceipt: (receipt, { stepId }) => success(receipt, { stepId }),
});

export const fullReceiptToolResults = receiptToolResults(mutationSuccessResult);
export const compactReceiptToolResults = receiptToolResults(compactMutationSuccessResult);

import { AgentApiError, describeApiError } from "@corvane/page/api";
import { WorkingGenerationConflictError } from "@corvane/page/project/core";
import { AudioAnalysisPortError } from "@corvane/playback/host";
import { ProjectOpError } from "@corvane/project-ops";
import { z } from "zod";
import { isNetworkError } from "../../session/errorKinds.ts";
import { PROJECT_CONTEXT_MISMATCH_MESSAGE } from "../ports/projectBoundToolPort.ts";
import type { ToolError } from "./toolResultEnvelope.ts";

/** What a tool finds wrong with its input or with what it names. Another try with the same input fails the same way. */
class EditToolValidationError extends Error {
  readonly code: string;
  readonly retryable = false;

  constructor(message: string, code = "VALIDATION_ERROR") {
    super(message);
    this.code = code;
  }
}

export class EditDeviceValidationError extends EditToolValidationError {
  override readonly name = "EditDeviceValidationError";
}
export class EditEffectChainValidationError extends EditToolValidationError {
  override readonly name = "EditEffectChainValidationError";
}
export class EditAutomationValidationError extends EditToolValidationError {
  override readonly name = "EditAutomationValidationError";
}

export class ImportAttachmentError extends Error {
  override readonly name = "ImportAttachmentError";
  readonly code: string;
  readonly retryable: boolean;

  constructor({ code, message, retryable }: ToolError) {
    super(message);
    this.code = code;
    this.retryable = retryable;
  }
}

/** Notes are dated by the playhead, and sound stays in one piece: with another tempo meanwhile, they would be out of time. */
export class TakeRunsError extends Error {
  override readonly name = "TakeRunsError";
  readonly code = "RECORDING_RUNS";
  readonly retryable = true;

  constructor() {
    super("A recording is running. Try again when it has ended.");
  }
}

export const EDIT_TOOL_ERROR_CLASSES = Object.freeze([
  EditDeviceValidationError,
  EditEffectChainValidationError,
  EditAutomationValidationError,
  ImportAttachmentError,
  TakeRunsError,
] as const);

const UNEXPLAINED = "Mutation failed before a result could be produced.";

/**
 * The one way from anything thrown to what the model reads. The classes come first: a plain message is searched for a
 * status, and a track may be called "Take (500)".
 */
export function toToolError(error: unknown): ToolError {
  if (error instanceof WorkingGenerationConflictError) {
    return { code: "REVISION_CONFLICT", message: error.message, retryable: true };
  }
  if (error instanceof z.ZodError) return { code: "INVALID_INPUT", message: firstIssueText(error), retryable: false };
  if (isEditToolError(error) || error instanceof AudioAnalysisPortError) {
    return { code: error.code, message: error.message, retryable: error.retryable };
  }
  if (error instanceof ProjectOpError) {
    const { code, message, detail } = error;
    return { code, message: detail ? `${message} ${detail}` : message, retryable: false };
  }

  const message = error instanceof Error ? error.message : "";
  if (message === PROJECT_CONTEXT_MISMATCH_MESSAGE) {
    return { code: "PROJECT_CONTEXT_MISMATCH", message, retryable: true };
  }
  return (
    apiMutationError(error) ?? {
      code: "MUTATION_FAILED",
      message: message.trim() ? message : UNEXPLAINED,
      retryable: false,
    }
  );
}

const isEditToolError = (error: unknown): error is InstanceType<(typeof EDIT_TOOL_ERROR_CLASSES)[number]> =>
  EDIT_TOOL_ERROR_CLASSES.some((errorClass) => error instanceof errorClass);

function firstIssueText({ issues: [issue] }: z.ZodError): string {
  if (!issue) return "Invalid tool input";
  return issue.path.length > 0 ? `${issue.message} at ${issue.path.join(".")}` : issue.message;
}

/** Undefined when neither the hosted service nor the way there is to blame. */
function apiMutationError(error: unknown): ToolError | undefined {
  const description = describeApiError(error);
  const { status, payloadMessage } = description;
  const isUnreachable = isNetworkError(description);
  if (!(error instanceof AgentApiError) && typeof status !== "number" && !isUnreachable) return undefined;

  const own = error instanceof Error ? error.message.trim() : "";
  const message = own || payloadMessage || description.message || UNEXPLAINED;
  const failure = (code: string, retryable: boolean) => ({ code: description.code || code, message, retryable });
  if (typeof status !== "number") return failure(isUnreachable ? "TRANSPORT_ERROR" : "API_ERROR", true);
  return status >= 500 ? failure("SERVER_ERROR", true) : failure("API_ERROR", false);
}

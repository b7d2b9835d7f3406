import { getToolDefinition, type ToolCallVariant, toolWritesDurableState } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { isRecord } from "@corvane/sound-catalog";
import type { RecordedToolStep } from "./clientTool.ts";
import { getClientToolEntry } from "./clientToolRegistry.ts";

/** A tool call as the chat kit hands it over. */
export interface ToolCall {
  readonly toolCallId: string;
  readonly toolName: string;
  readonly input: unknown;
  /** The page doesn't define the tool, so somebody else answers. */
  readonly dynamic?: boolean;
}

/** Which of a tool's forms the input has; the reason why it has none is kept for the call's result. */
interface ToolVariantResolution {
  readonly variant?: ToolCallVariant;
  readonly failure?: { readonly error: unknown };
}

export function resolveToolVariant({ toolName, input }: Pick<ToolCall, "toolName" | "input">): ToolVariantResolution {
  const definition = getToolDefinition(toolName);
  if (!definition) return {};
  if (!definition.variant) return { variant: { kind: "default", input } };
  try {
    return { variant: definition.variant(input) };
  } catch (error) {
    return { failure: { error } };
  }
}

/** What the ledger of runs calls the step. */
export function toolRecordAction(
  { toolName, input }: Pick<ToolCall, "toolName" | "input">,
  { variant, failure }: ToolVariantResolution,
): string | undefined {
  if (failure) return undefined;
  const recordAction = getClientToolEntry(toolName)?.recordAction;
  return recordAction && variant ? recordAction(variant, input) : defaultToolRecordAction(input);
}

export const defaultToolRecordAction = (input: unknown): string | undefined =>
  isRecord(input) && typeof input.action === "string" ? input.action : undefined;

/** Whether the call's id names a change that it makes. */
export function toolUsesClientOpId(toolName: string): boolean {
  const definition = getToolDefinition(toolName);
  return definition !== undefined && toolWritesDurableState(definition);
}

export const toolAwaitsAnswers = (toolName: string): boolean => getClientToolEntry(toolName)?.awaits === "answers";

/** The result of a call whose change landed while its answer was lost; null when it can't be rebuilt. */
export const toolResultFromReceipt = (receipt: ProjectMutationReceipt, step: RecordedToolStep): unknown =>
  getClientToolEntry(step.toolName)?.results.fromReceipt?.(receipt, step) ?? null;

/** As diagnostic events take it. */
export function toolOutputErrorCode(output: unknown): string {
  const error = isRecord(output) ? output.error : undefined;
  const code = isRecord(error) ? error.code : undefined;
  return typeof code === "string" && /^[A-Z][A-Z0-9_]{0,63}$/.test(code) ? code : "TOOL_EXECUTION_FAILED";
}

import type { WorkingGeneration } from "@corvane/project-ops";
import type { z } from "zod";
import type { ToolBody, ToolRunContext } from "../clientTool.ts";
import {
  canceledToolResult,
  type EnvelopeBase,
  failureToolResult,
  revisionMismatchToolResult,
} from "../results/inspectResult.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";

/** What a tool may use that only looks. */
export type InspectToolContext = Pick<
  ToolRunContext,
  "port" | "runId" | "answerId" | "stepId" | "isCurrent" | "chatId" | "projectId" | "chatAttachment" | "clientContext"
>;

type InspectToolBody<Input> = (
  input: Input,
  context: InspectToolContext,
) => ToolResultEnvelope | Promise<ToolResultEnvelope>;

/** Makes a registry's `run` of a body that looks at the project. */
export const adaptInspectToolRun =
  <Input>(schema: z.ZodType<Input>, body: InspectToolBody<Input>): ToolBody<ToolResultEnvelope> =>
  async (input, context) => {
    const result = await body(schema.parse(input ?? {}), context);
    const { runId, stepId, isCurrent } = context;
    return isCurrent() ? result : canceledToolResult({ runId, stepId });
  };

/** The project's state that an answer is about. */
export interface InspectBegin {
  readonly workingGeneration: WorkingGeneration;
  readonly envelopeBase: EnvelopeBase;
}

export const beginInspectTool = (
  { port, runId, stepId }: InspectToolContext,
  ...operationIds: readonly string[]
): InspectBegin => ({
  workingGeneration: port.getWorkingGeneration(),
  envelopeBase: { runId, stepId, operationIds },
});

/** To be called after a wait, so that no answer mixes two states of the project. `observed` is that of what was read. */
export function checkInspectToolGeneration(
  { workingGeneration, envelopeBase }: InspectBegin,
  { port }: InspectToolContext,
  observed: WorkingGeneration = workingGeneration,
):
  | { readonly ok: true; readonly workingGeneration: WorkingGeneration }
  | { readonly ok: false; readonly result: ToolResultEnvelope } {
  const moved = [port.getWorkingGeneration(), observed].find((generation) => generation !== workingGeneration);
  return moved === undefined
    ? { ok: true, workingGeneration }
    : { ok: false, result: revisionMismatchToolResult(workingGeneration, moved, envelopeBase) };
}

export const incompleteProjectResult = (base: EnvelopeBase): ToolResultEnvelope =>
  failureToolResult(
    {
      code: "PROJECT_STATE_INCOMPLETE",
      message: "Project track index is not available yet. Retry after hydration completes.",
      retryable: true,
    },
    base,
  );

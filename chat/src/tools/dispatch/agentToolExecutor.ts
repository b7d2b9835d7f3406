/*
 * Runs one tool call for the agent and reports its start and its end as diagnostic events. When
 * the context names a run and brings a recorder, the call is also kept as a step of that run:
 * execute holds the run's step activity, and runRecorded hands runReported the hooks that open and
 * close the step. runReported sets the order: started event, begin, the tool, then end or fail,
 * and the closing event. Trouble in closing the step is logged and leaves the tool's own result or
 * error as it is.
 */
import type { DiagnosticEventInput } from "@corvane/diagnostics";
import { emitDiagnostic, PAGE_SERVICE } from "@corvane/page/diagnostics";
import { pageLogger } from "@corvane/page/log";
import { correlationRegistry } from "@corvane/page/project/core";
import { errorMessage, isRecord } from "@corvane/sound-catalog";
import { createAgentRunToolPort } from "../ports/agentRunToolPort.ts";
import { generationIfOpen } from "../ports/projectBoundToolPort.ts";
import { runClientToolCall, type ToolExecutionContext, type ToolExecutionResult } from "../runClientToolCall.ts";
import type { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import {
  resolveToolVariant,
  type ToolCall,
  toolOutputErrorCode,
  toolRecordAction,
  toolUsesClientOpId,
} from "../toolCalls.ts";

/** Runs a tool call as a step of its run, if that is recorded, and reports how it went. */
export class AgentToolExecutor {
  async execute(call: ToolCall, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    const { runId, runRecorder } = context;
    // Without a run or a recorder the call still runs and is reported, just with no step.
    if (!runId || !runRecorder) return runReported(call, context);
    const release = runRecorder.beginStepActivity(runId);
    try {
      // The await matters: with the bare promise returned, the finally block would release the
      // activity while the tool is still running.
      return await runRecorded(call, context, runId, runRecorder);
    } finally {
      release();
    }
  }
}

/** The page's one. */
export const agentToolExecutor = new AgentToolExecutor();

async function runRecorded(
  call: ToolCall,
  context: ToolExecutionContext,
  runId: string,
  recorder: AgentRunRecorder,
): Promise<ToolExecutionResult> {
  const { toolCallId: stepId, toolName } = call;
  const mutationAction = toolRecordAction(call, resolveToolVariant(call));
  const action = mutationAction ? { mutationAction } : {};
  // Stays false if createNextStep rejects, so that fail doesn't try to close a step that was never
  // created.
  let hasStep = false;
  return runReported(call, context, {
    async begin() {
      // Read before the tool runs, so that the step holds the generation the tool started from.
      const inputWorkingGeneration = context.port.getWorkingGeneration();
      await recorder.createNextStep({ stepId, runId, toolName, ...action, inputWorkingGeneration });
      hasStep = true;
      const { isCurrent } = context.invocation;
      const port = createAgentRunToolPort({ port: context.port, recorder, runId, stepId, toolName, isCurrent });
      // The tool works through a port bound to this step instead of the one the caller passed.
      return { ...context, ...action, port };
    },
    async end({ output, deferred }) {
      // A deferred result isn't the end of the work, so the step is left open here.
      if (!deferred) await recorder.finishStep(stepId, output, generationIfOpen(context.port));
    },
    async fail(error) {
      if (hasStep) await recorder.failStep(stepId, errorMessage(error));
    },
  });
}

interface StepRecord {
  /**
   * The context this resolves to is the one the tool runs with.
   */
  begin(): Promise<ToolExecutionContext>;
  end(result: ToolExecutionResult): Promise<void>;
  fail(error: unknown): Promise<void>;
}

async function runReported(
  call: ToolCall,
  context: ToolExecutionContext,
  step?: StepRecord,
): Promise<ToolExecutionResult> {
  const { toolName } = call;
  const startedAt = performance.now();
  const emit = reporterOf(call);
  // Taken when the closing event is sent, so it includes the writing of the step: 1200.6 ms are
  // reported as 1201.
  const duration = () => ({ toolName, durationMs: Math.round(performance.now() - startedAt) });
  // The default code also serves when undefined is passed, as for a failed output that names no
  // code.
  const reportEnd = (outcome: "success" | "aborted" | "failure", code = "TOOL_EXECUTION_FAILED") =>
    outcome === "failure"
      ? emit("agent.tool.failed", { ...duration(), outcome }, { code, recoverable: true })
      : emit("agent.tool.settled", { ...duration(), outcome });

  emit("agent.tool.started", { toolName });
  try {
    // Awaited inside the try block: if the step can't be created, the tool isn't started and the
    // call is reported as ended.
    const result = await runClientToolCall(call, step ? await step.begin() : context);
    // What the tool did stands. Called a failure because the ledger is, it would be done a second time.
    await step?.end(result).catch(logUnrecorded);
    reportEnd(outcomeOf(result.output, context.invocation.isCurrent), toolOutputErrorCode(result.output));
    return result;
  } catch (error) {
    await step?.fail(error).catch(logUnrecorded);
    reportEnd(context.invocation.isCurrent() ? "failure" : "aborted");
    throw error;
  }
}

const logUnrecorded = (error: unknown) => pageLogger.warn("[AgentToolExecutor] A step's end was not recorded:", error);

/**
 * A failure counts as one just while the call is current: { status: "error" } gives "failure"
 * then, and "aborted" once the invocation is over. Output that is no record, such as a plain
 * string, has no status and is a success.
 */
function outcomeOf(output: unknown, isCurrent: () => boolean): "success" | "aborted" | "failure" {
  const status = isRecord(output) ? output.status : undefined;
  if (status === "canceled" || status === "cancelled" || status === "aborted") return "aborted";
  if (status !== "failure" && status !== "error") return "success";
  return isCurrent() ? "failure" : "aborted";
}

function reporterOf({ toolCallId, toolName }: ToolCall) {
  // Looked up once, so the started event and the closing event carry the same correlation.
  const context = {
    ...correlationRegistry.getByToolCallId(toolCallId),
    toolCallId,
    ...(toolUsesClientOpId(toolName) && { clientOpId: toolCallId }),
  };
  return (event: DiagnosticEventInput["event"], attributes: object, error?: object) =>
    emitDiagnostic({
      event,
      service: PAGE_SERVICE,
      context,
      attributes,
      ...(error && { error }),
    } as DiagnosticEventInput);
}

/*
 * Takes one tool call of the model from its raw input to what is written into the conversation.
 * The input goes through withTrackIds, a variant is resolved, and the runner for the tool's
 * strategy executes the body, which gets a commit function from the same runner. What is thrown on
 * the way through the body becomes a failed or canceled answer in the form of the tool's own
 * family. Whether the request is still current is asked anew at each stage, since it may end while
 * a call waits.
 */
import {
  type ChatAttachmentData,
  getToolDefinition,
  resolveToolStrategy,
  type ToolCallVariant,
} from "@corvane/agent-contracts";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { ProjectOpError } from "@corvane/project-ops";
import type { ToolCallDescriptor, ToolRunContext } from "./clientTool.ts";
import { getClientToolEntry } from "./clientToolRegistry.ts";
import type { ReplaceTaskList } from "./coordination/taskListWriter.ts";
import type { AgentRunRecorder } from "./runs/agentRunRecorder.ts";
import { noteFailedNames, noteNames, refuseTakenNames } from "./runs/knownNames.ts";
import { resolveToolVariant, type ToolCall } from "./toolCalls.ts";
import { isToolCanceledError } from "./toolCancellation.ts";
import { type ToolStrategyContext, toolStrategyRunners } from "./toolStrategyRunners.ts";
import { withTrackIds } from "./trackNamesAsIds.ts";

/** The request that a tool call came with. */
export interface ToolInvocation {
  readonly token: number;
  readonly chatId: string | null;
  /** The same for all calls of one answer of the model: none of them was written with the result of another. */
  readonly answerId: string;
  readonly cancelled: boolean;
  /** At the moment of asking. */
  readonly isCurrent: () => boolean;
}

/** What a chat's session gives each of its calls. */
export interface ToolExecutionContext extends ToolStrategyContext {
  readonly invocation: ToolInvocation;
  /**
   * Without it, names are neither checked nor noted, and the results carry no run id.
   */
  readonly runId?: string;
  readonly runRecorder?: AgentRunRecorder;
  readonly mutationAction?: string;
  readonly clientContext?: unknown;
  readonly replaceTaskList?: ReplaceTaskList;
  readonly onSideEffect?: (effect: unknown) => void;
  readonly chatAttachment?: (attachmentId: string) => ChatAttachmentData | null;
}

export interface ToolExecutionResult {
  readonly output?: unknown;
  /** Whether the output is to be written into the conversation now. */
  readonly toolResultSent: boolean;
  /** The user is to be asked first. */
  readonly deferred?: { readonly kind: string; readonly input: unknown };
}

/**
 * One object for all calls that get no answer, frozen because it is shared.
 */
const NOTHING: ToolExecutionResult = Object.freeze({ toolResultSent: false });
const send = (output: unknown): ToolExecutionResult => ({ output, toolResultSent: true });

export async function runClientToolCall(call: ToolCall, context: ToolExecutionContext): Promise<ToolExecutionResult> {
  const { toolCallId, toolName } = call;
  // Taken off the invocation and called on its own, so an implementation must not rely on `this`.
  const { isCurrent } = context.invocation;
  if (call.dynamic) return NOTHING;
  // For an ended request the input stays as the model wrote it, and no track is looked up in a
  // project that may have changed.
  const { input, misnamed }: ReadInput = isCurrent() ? readInput(call, context) : call;
  const entry = getClientToolEntry(toolName);
  const definition = getToolDefinition(toolName);
  if (!entry || !definition) {
    return isCurrent() ? send({ status: "failure", error: `Unsupported tool: ${toolName}` }) : NOTHING;
  }

  const { runId } = context;
  const descriptor: ToolCallDescriptor = {
    toolCallId,
    ...(toolCallId && { stepId: toolCallId }),
    ...(runId && { runId }),
    input,
  };
  const { results } = entry;
  // A failure is only kept here. It is thrown inside the try below, so that the tool's own family
  // words it, and a canceled call answers as canceled even if its input was invalid.
  const { variant: resolved, failure } = resolveToolVariant({ toolName, input });
  if (!isCurrent()) {
    if (failure) pageLogger.debug("[AgentToolExecutor] A canceled call had an invalid input:", failure.error);
    return send(results.canceled(descriptor, resolved));
  }
  // If nothing was resolved, the whole input counts as the "default" variant. After a failure no
  // body gets to see it, since that is thrown first.
  const variant: ToolCallVariant = resolved ?? { kind: "default", input };
  try {
    if (runId) refuseTakenNames({ runId, answerId: context.invocation.answerId }, call.input, context.port);
    // A tool that writes nothing fails at once on an unknown track, and this comes before a schema
    // failure. A tool that writes goes on with the raw input.
    if (misnamed && definition.writes === "none") throw misnamed;
    if (failure) throw failure.error;
    // An entry has either one body or a table of them by variant. The table needs a body for each
    // kind that can be resolved, as nothing checks for a gap here.
    const body = typeof entry.run === "function" ? entry.run : entry.run[variant.kind]!;
    const runner = toolStrategyRunners[resolveToolStrategy(definition, variant)];
    // The commit has to come from the runner that also runs the body: a queued body has the turn
    // already, while a prepared one must still wait for it.
    const runContext = buildToolRunContext(call, context, runner.commit(context, toolName));
    const outcome = await runner.run(context, () => body(variant.input, runContext));
    // The outcome is what the user is to be asked, not an answer. This returns before noteNames,
    // so the names in such a call aren't noted here.
    if (entry.awaits) return { toolResultSent: false, deferred: { kind: definition.name, input: outcome } };
    if (runId) noteNames(runId, call.input, context.port);
    return send(results.fromRun ? results.fromRun(outcome, descriptor, variant) : outcome);
  } catch (caught) {
    if (runId) noteFailedNames({ runId, answerId: context.invocation.answerId }, call.input);
    // An edit is tried first: one that comes a second time may name a track as it was called then.
    const isAboutTrack = /track/i.test(errorMessageOf(caught, ""));
    // For a misnamed track, an error whose message mentions a track gives way to the one from
    // reading the input. "A recording is running. Try again when it has ended." has no such word
    // and is reported as it is.
    const error = misnamed && isAboutTrack && !isToolCanceledError(caught) ? misnamed : caught;
    // A cancellation is never a failure. Another error that arrives after the request has ended
    // counts as one only in families with staleFailure "failed": a late read error of an
    // inspecting tool ends as canceled, a late error of an edit as failed.
    const isFailure = !isToolCanceledError(error) && (results.staleFailure === "failed" || isCurrent());
    return send(isFailure ? results.failed(error, descriptor, resolved) : results.canceled(descriptor, resolved));
  }
}

interface ReadInput {
  readonly input: unknown;
  /** The input names a track that isn't there. */
  readonly misnamed?: ProjectOpError;
}

/** Once the project is gone, the tool itself says so. */
function readInput({ input }: ToolCall, { port }: ToolExecutionContext): ReadInput {
  try {
    return { input: withTrackIds(input, port) };
  } catch (error) {
    // The raw input goes on in both cases. Only a ProjectOpError is remembered, for the caller to
    // throw or to put in place of a later error.
    return error instanceof ProjectOpError ? { input, misnamed: error } : { input };
  }
}

/**
 * The call's id serves as stepId and as clientOpId. A call that comes a second time thus brings
 * the same clientOpId, by which replayCommittedToolMutation can find the earlier receipt.
 */
function buildToolRunContext(
  { toolCallId }: ToolCall,
  context: ToolExecutionContext,
  commit: ToolRunContext["commit"],
): ToolRunContext {
  const { runId, projectId, port, clientContext, replaceTaskList, invocation } = context;
  return {
    callId: toolCallId,
    ...(toolCallId && { stepId: toolCallId, clientOpId: toolCallId }),
    ...(runId && { runId }),
    answerId: invocation.answerId,
    chatId: invocation.chatId,
    projectId,
    port,
    clientContext,
    ...(replaceTaskList && { replaceTaskList }),
    // Null stands for both cases: no such attachment, or a session that offers no lookup.
    chatAttachment: (attachmentId) => context.chatAttachment?.(attachmentId) ?? null,
    // Without a listener the effect is dropped silently.
    onSideEffect: (effect) => context.onSideEffect?.(effect),
    isCurrent: invocation.isCurrent,
    commit,
  };
}

/*
 * Carries out one transport command for the agent and tells what came of it. The input is parsed
 * and turned into a command, refused if a recording is running, sent, and then judged by the
 * transport's answer. Whether the call is still current is asked again at several points, because
 * the user may stop the agent during any wait. Such a call ends as canceled unless its command
 * visibly took effect. Warnings are added for a playhead held by a loop and for playback that
 * would be silent.
 */
import { type SetTransportInput, type SetTransportResultData, setTransportInputSchema } from "@corvane/agent-contracts";
import { isTakeRunning } from "@corvane/editors/recording";
import { ProjectOpError } from "@corvane/project-ops";
import { z } from "zod";
import { defineClientTool, type ToolRunContext } from "../clientTool.ts";
import type { AgentTransportSnapshot, TransportCommand } from "../ports/agentTransport.ts";
import { isProjectContextMismatch } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { irrevertibleToolResults } from "../results/ephemeralResults.ts";
import { TakeRunsError } from "../results/toolError.ts";
import {
  TOOL_CANCELED_ERROR,
  type ToolError,
  type ToolResultEnvelope,
  type ToolRevert,
} from "../results/toolResultEnvelope.ts";
import { isToolCanceledError, throwIfToolCancelled } from "../toolCancellation.ts";
import { requireToolProjectContext } from "../toolStrategyRunners.ts";
import { sanitizeTransportMessage, toPublicTransport } from "./transport/publicTransport.ts";
import { silenceWarnings } from "./transport/silenceWarnings.ts";
import { toTransportCommand } from "./transport/toTransportCommand.ts";
import { watchForStop } from "./watchForStop.ts";

const TRANSPORT_TOOL_OPERATION_IDS = Object.freeze(["transport.control"]);
const REVERT: ToolRevert = Object.freeze({
  supported: false,
  reason: "Transport commands are ephemeral and non-revertible.",
});

export const transportToolResults = irrevertibleToolResults(REVERT.reason!, TRANSPORT_TOOL_OPERATION_IDS);

export const setTransportToolEntry = defineClientTool<ToolResultEnvelope>({
  tool: "set_transport",
  run(input, { port, projectId, runId, stepId, isCurrent }) {
    throwIfToolCancelled(isCurrent);
    requireToolProjectContext(port, projectId);
    // A missing input becomes an empty object, so the schema sees the same type and can name the
    // field that is lacking.
    return runSetTransport(input ?? {}, port, { runId, stepId, isCurrent });
  },
  results: transportToolResults,
});

type TransportCall = Pick<ToolRunContext, "runId" | "stepId" | "isCurrent">;

/** What the transport answers when a command has failed, and whether another try may succeed. */
const TRANSPORT_FAILURE_CODES: ReadonlyMap<string | undefined, boolean> = new Map([
  ["ENGINE_WARMING", true],
  ["ENGINE_UNAVAILABLE", true],
  ["ENGINE_PREP_FAILED", true],
  ["TRANSPORT_START_FAILED", true],
  ["TRANSPORT_REFRESH_FAILED", true],
  ["TEMPO_UPDATE_FAILED", true],
  ["AUDITION_TARGET_INVALID", false],
  ["DISPOSED", true],
  ["SUPERSEDED", true],
]);

/** The turn goes on: the user, or something else in the studio, has used the transport meanwhile. */
const SUPERSEDED = {
  code: "SUPERSEDED",
  message: "Another command to the transport came before this one had taken effect.",
};

export async function runSetTransport(
  input: unknown,
  port: ProjectToolPort,
  call: TransportCall,
): Promise<ToolResultEnvelope> {
  const { runId, stepId, isCurrent } = call;
  const base = { ...(runId && { runId }), ...(stepId && { stepId }), operationIds: TRANSPORT_TOOL_OPERATION_IDS };
  const canceled = (): ToolResultEnvelope => ({
    status: "canceled",
    ...base,
    error: TOOL_CANCELED_ERROR,
    revert: REVERT,
  });
  try {
    throwIfToolCancelled(isCurrent);
    const parsed = setTransportInputSchema.parse(input);
    const command = toTransportCommand(parsed, port);
    // Metronome and count-in leave the playhead alone, so they are allowed during a take. The
    // others are refused, stop included.
    if (movesPlayhead(command)) await requireNoRecording(port);
    // Asked again because the recording check may have waited. This is the last point at which
    // nothing has been sent.
    throwIfToolCancelled(isCurrent);
    const { transport: answer, wasStopped } = await runCommand(command, port, isCurrent);
    if (wasStopped) return canceled();
    // CANCELLED has two meanings. If the call is still current, the agent wasn't stopped, so
    // another command must have come first, and the error is replaced by one that may be tried
    // again.
    const isSuperseded = answer.error?.code === "CANCELLED" && isCurrent();
    const transport = isSuperseded ? { ...answer, error: SUPERSEDED } : answer;

    const project = port.getSnapshot();
    const data: SetTransportResultData = {
      tool: "set_transport",
      requestedAction: parsed.action,
      transport: toPublicTransport(transport, project.entities),
      heardAudio: false,
    };
    const warnings = [
      ...(data.transport.warnings ?? []),
      ...loopWarnings(command, transport),
      ...(transport.error || !startsSound(command) ? [] : silenceWarnings(command, transport, project)),
    ];
    const told = { data, ...(warnings.length > 0 && { warnings }), revert: REVERT };
    const { error } = transport;
    const retryable = TRANSPORT_FAILURE_CODES.get(error?.code);
    // A command that worked is reported even if the call has gone stale, since the transport has
    // really changed. For example, a stop whose answer shows stop as its last action still counts
    // as a success.
    if (!isCurrent() && !transportCommandTookEffect(transport, parsed.action)) return canceled();
    // The table holds false as a real answer, so the test is for undefined. A falsy test would
    // turn AUDITION_TARGET_INVALID into a success.
    if (!error || retryable === undefined) return { status: "success", ...base, ...told };
    const { code, message } = error;
    return {
      status: "failure",
      ...base,
      error: { code, message: sanitizeTransportMessage(message), retryable },
      ...told,
    };
  } catch (error) {
    // If the project was switched after the call was stopped, the mismatch follows from that and
    // isn't a failure to report. In a current call it is one.
    const isStale = !isCurrent() && isProjectContextMismatch(error);
    if (isToolCanceledError(error) || isStale) return canceled();
    return { status: "failure", ...base, error: transportToolError(error), revert: REVERT };
  }
}

const startsSound = ({ action }: TransportCommand): boolean => action === "play" || action === "audition";

const movesPlayhead = ({ action }: TransportCommand): boolean => action !== "metronome" && action !== "countIn";

/**
 * Throws instead of returning a flag, so a caller can't overlook the refusal. In runSetTransport
 * the error ends as TRANSPORT_COMMAND_FAILED, which may be tried again once the take is over.
 */
export async function requireNoRecording(port: ProjectToolPort): Promise<void> {
  const { recordingStatus } = await port.getTransportSnapshot();
  if (isTakeRunning(recordingStatus)) throw new TakeRunsError();
}

/** Music that begins after the user has stopped the agent would come as a surprise. */
async function runCommand(command: TransportCommand, port: ProjectToolPort, isCurrent: () => boolean) {
  // Commands that start no sound need no watch, as nothing could go on playing after them.
  if (!startsSound(command)) {
    return { transport: await port.executeTransportCommand(command), wasStopped: false };
  }
  const watch = watchForStop(isCurrent, () => {
    // Sent without waiting, and its own failure is dropped: the outcome is read from the command
    // still pending below, and an unhandled rejection would help nobody.
    port.executeTransportCommand({ action: "cancel" }).catch(() => {});
  });
  try {
    const transport = await port.executeTransportCommand(command);
    // Read only after the command has settled, so a stop that came during the wait is seen.
    return { transport, wasStopped: watch.hasActed };
  } finally {
    // Runs on a throw as well, so no watch outlives its command.
    watch.end();
  }
}

/** A loop that is on decides where the song plays, whatever place was asked for. */
function loopWarnings(
  command: TransportCommand,
  { isLooping, loopStart, loopEnd, playheadPosition, error }: AgentTransportSnapshot,
) {
  const asked =
    command.action === "play" ? command.startPositionBeats : command.action === "seek" ? command.positionBeats : null;
  // The loose comparison with null covers both a play without a start and the other actions, yet
  // keeps beat 0 as a real place. Less than one beat of difference is taken as having arrived:
  // asked for 4 with the playhead at 4.6 gives no warning, but asked for 20 at 0.2 does.
  if (error || !isLooping || asked == null || Math.abs(playheadPosition - asked) < 1) return [];
  const place = `at beat ${Math.floor(playheadPosition)}, and not at ${asked}`;
  // The end is not part of the loop. With a loop from 0 to 16, beat 8 can be reached by a seek,
  // but 16 can't.
  const isInLoop = asked >= loopStart && asked < loopEnd;
  const remedy = isInLoop ? `Seek to ${asked}: the loop goes on from there` : "Switch the loop off first";
  const message = `The loop from beat ${loopStart} to ${loopEnd} is on, so the playhead is ${place}. ${remedy}.`;
  return [{ code: "LOOP_IS_ON", message }];
}

/** Whether the transport shows what was asked of it. */
export function transportCommandTookEffect(
  { error, isPlaying, enginePlaying, audition, lastRequestedAction }: AgentTransportSnapshot,
  action: SetTransportInput["action"],
): boolean {
  // Failures are ruled out first, as the last requested action may match even when the command
  // failed. Without an error the lookup is for undefined, which the table doesn't hold.
  if (error?.code === "CANCELLED" || TRANSPORT_FAILURE_CODES.has(error?.code)) return false;
  switch (action) {
    case "play":
      return isPlaying || enginePlaying === true;
    case "audition":
      return Boolean(audition) || isPlaying;
    case "stop":
      // A transport that is already silent counts as stopped, whatever was requested last.
      return lastRequestedAction === "stop" || !(isPlaying || audition);
    case "count_in":
      // The transport writes this action as countIn, so the default comparison would never match
      // it.
      return lastRequestedAction === "countIn";
    default:
      return lastRequestedAction === action;
  }
}

function transportToolError(error: unknown): ToolError {
  if (error instanceof z.ZodError) {
    // An issue with a path is told as "field: message", with nested keys joined by dots. One about
    // the whole input has no path and stands alone.
    const issues = error.issues.map(({ path, message }) => (path.length ? `${path.join(".")}: ${message}` : message));
    return { code: "INVALID_INPUT", message: issues.join("; "), retryable: false };
  }
  // An empty message falls back to the general text too, as does a thrown value that isn't an
  // Error.
  const message = (error instanceof Error && error.message) || "Transport command failed";
  if (error instanceof ProjectOpError) {
    return { code: error.code || "NAME_RESOLUTION_FAILED", message, retryable: false };
  }
  if (isProjectContextMismatch(error)) return { code: "PROJECT_CONTEXT_MISMATCH", message, retryable: false };
  // Whatever isn't known to come from the input, a name or the project is taken as passing
  // trouble, so another try is allowed. A running take arrives here as well.
  return { code: "TRANSPORT_COMMAND_FAILED", message, retryable: true };
}

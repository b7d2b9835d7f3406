/*
 * Carries one call of the media tool from raw input to a result envelope. Input that doesn't parse
 * is refused first. A mutation whose receipt is already stored is then answered from that receipt,
 * and only after this does the call need an open project and have to be current. What passes
 * becomes a request in the shared registry, and the call waits on its done promise until a gesture
 * or an ending from outside settles it. The results table at the end tells calls that were
 * canceled or are known only by their receipt in the same envelope form.
 */
import {
  isRequestMediaActionExportAction,
  isRequestMediaActionMutationAction,
  type RequestMediaActionInput,
  type RequestMediaActionPublicAction,
  requestMediaActionInputSchema,
} from "@corvane/agent-contracts";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { isRecord } from "@corvane/sound-catalog";
import { defineClientTool, type ToolCallDescriptor, type ToolResults, type ToolRunContext } from "../clientTool.ts";
import { PROJECT_CONTEXT_MISMATCH_MESSAGE } from "../ports/projectBoundToolPort.ts";
import { resolveChatProjectId } from "../resolveChatProjectId.ts";
import { NO_DURABLE_MUTATION_REASON } from "../results/mutationResult.ts";
import { plainToolFailure } from "../results/resultFamilies.ts";
import { toToolError } from "../results/toolError.ts";
import { TOOL_CANCELED_ERROR, type ToolError, type ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { assertToolStillCurrent } from "../toolCancellation.ts";
import { createImportAudioAction } from "./actions/importAudioAction.ts";
import { createRecordAudioAction } from "./actions/recordAudioAction.ts";
import { createRecordMidiAction } from "./actions/recordMidiAction.ts";
import { createExportAction } from "./export/exportAction.ts";
import type { CreateMediaAction } from "./requests/mediaAction.ts";
import { createMediaRequest } from "./requests/mediaRequest.ts";
import { getMediaRequestRegistry } from "./requests/mediaRequestRegistry.ts";
import { mediaReplayOutcome, replayMediaMutation } from "./results/mediaReceipts.ts";
import { projectMediaResult, replayedMediaResult } from "./results/mediaResult.ts";

const createMediaAction: CreateMediaAction = (context, input) => {
  switch (input.action) {
    case "import_audio":
      return createImportAudioAction(context, input);
    case "record_audio":
      return createRecordAudioAction(context, input);
    case "record_midi":
      return createRecordMidiAction(context, input);
    // Whatever the three cases above don't name lands here, so a further action needs its own case
    // unless it is an export.
    default:
      return createExportAction(context, input);
  }
};

type MediaCall = Omit<ToolRunContext, "onSideEffect" | "chatAttachment" | "clientContext" | "replaceTaskList">;

/** Asks the user for what only they can do, and waits until they have done it or don't want to. */
export async function runRequestMediaAction(rawInput: unknown, call: MediaCall): Promise<ToolResultEnvelope> {
  const { callId: toolCallId, runId, chatId, port, commit, isCurrent } = call;
  // An empty clientOpId counts as missing too, hence || and not ??. The tool call id then stands
  // in, so the same call coming again looks up the same receipt.
  const clientOpId = call.clientOpId || toolCallId;
  const requestId = crypto.randomUUID();
  const ids = { requestId, stepId: toolCallId, ...(runId && { runId }) };

  const parsed = requestMediaActionInputSchema.safeParse(rawInput);
  const input: RequestMediaActionInput | undefined = parsed.data;
  // The raw input is asked only when parsing has failed, so that the refusal can still name an
  // action.
  const action = input?.action ?? actionOf(rawInput);
  const trackName = input && "trackName" in input ? { trackName: input.trackName } : {};
  const fail = (error: ToolError) => projectMediaResult({ ...ids, ...trackName, action, phase: "failure", error });
  if (!input) return fail(toToolError(parsed.error));

  // This comes before the checks of project and currency: a change that is already made is
  // reported even if the call has ended since. Exports have no such replay and run again.
  if (isRequestMediaActionMutationAction(input.action)) {
    try {
      const replay = await replayMediaMutation(port, clientOpId, input.action);
      if (replay) return replayedMediaResult(replay, ids);
    } catch (error) {
      // A receipt that belongs to another tool or action throws, and so may the port. The same
      // clientOpId would meet the same receipt again, so the agent isn't told to retry.
      return fail({
        code: "INVALID_INPUT",
        message: errorMessageOf(error, "Media mutation replay failed"),
        retryable: false,
      });
    }
  }

  const projectId = resolveChatProjectId(call.projectId);
  if (!projectId) return fail({ code: "PROJECT_CONTEXT_MISMATCH", message: "No active project", retryable: true });
  // The replay above may have waited, and the call may have ended meanwhile. No request exists
  // yet, so there is nothing to clean up.
  if (!isCurrent()) {
    return projectMediaResult({ ...ids, ...trackName, action, phase: "canceled", error: TOOL_CANCELED_ERROR });
  }

  // Declared outside the try, so that the finally block can also clean up a request that was
  // created but refused by the registry.
  let request: ReturnType<typeof createMediaRequest> | undefined;
  try {
    const options = { requestId, toolCallId, projectId, chatId, port, commit, isCurrent, clientOpId, input };
    request = createMediaRequest({ ...options, ...(runId && { runId }) }, createMediaAction);
    getMediaRequestRegistry().register(request);
    // The await is needed: without it, the finally block would clean up the action while the user
    // is still being asked.
    return await request.done;
  } catch (error) {
    const message = errorMessageOf(error, "Failed to register media request");
    // The registry tells of its caps only by the word "overflow" in the message, so both places
    // must change together. A full registry may have room later and is retryable; an id registered
    // twice is not.
    const isFull = /overflow/i.test(message);
    return fail({ code: isFull ? "INVALID_INPUT" : "UNKNOWN", message, retryable: isFull });
  } finally {
    // Nobody waits for the cleanup, so it can't delay the result. Promise.resolve accepts a plain
    // return value as well as a promise, and a rejection is only logged.
    void Promise.resolve(request?.cleanup()).catch((error) =>
      pageLogger.debug("[request_media_action] The request couldn't clean up", error),
    );
  }
}

/** What a call that was refused or stopped is said to have been for. */
function actionOf(input: unknown): RequestMediaActionPublicAction {
  const action = isRecord(input) ? input.action : undefined;
  // Anything that is no known action is told as "import_audio", for example an input of null or
  // one with a misspelled action.
  return isRequestMediaActionMutationAction(action) || isRequestMediaActionExportAction(action)
    ? action
    : "import_audio";
}

export const mediaActionToolResults: ToolResults = {
  // Built without a MediaRequest, so there is no request id of its own and the tool call id takes
  // its place.
  canceled: ({ toolCallId, stepId, runId, input }: ToolCallDescriptor): ToolResultEnvelope => ({
    status: "canceled",
    ...(runId && { runId }),
    ...(stepId && { stepId }),
    data: {
      tool: "request_media_action",
      action: actionOf(input),
      requestId: toolCallId || "canceled",
      phase: "canceled",
      lifecycle: "canceled",
    },
    error: TOOL_CANCELED_ERROR,
    revert: { supported: false, reason: NO_DURABLE_MUTATION_REASON },
  }),
  failed: plainToolFailure,
  staleFailure: "canceled",
  // Null means that the receipt can't be told as a result of this tool: the action is no mutation,
  // or mediaReplayOutcome refused the receipt.
  fromReceipt(receipt, { stepId, mutationAction }) {
    if (!isRequestMediaActionMutationAction(mutationAction)) return null;
    try {
      return replayedMediaResult(mediaReplayOutcome(mutationAction, receipt), { requestId: stepId, stepId });
    } catch {
      return null;
    }
  },
};

export const requestMediaActionToolEntry = defineClientTool({
  tool: "request_media_action",
  async run(input, context) {
    assertToolStillCurrent(context);
    // The project in the port's snapshot goes first, and the call's own id is resolved only if
    // that is empty. A call bound to "a" while "b" is open throws here, before a request is
    // created.
    const openProjectId = context.port.getSnapshot().projectId || resolveChatProjectId(context.projectId);
    if (openProjectId !== context.projectId) throw new Error(PROJECT_CONTEXT_MISMATCH_MESSAGE);
    return runRequestMediaAction(input ?? {}, context);
  },
  results: mediaActionToolResults,
});

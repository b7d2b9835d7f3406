/*
 * Decides what becomes of a turn whose request has failed. Aborts and stopped turns are ignored, a
 * cut reply goes to the network resume, and a refused sign-in is left to its own recovery.
 * Whatever remains gives back the steering message, shows an error and ends the run as failed. The
 * checks run from the specific to the general, so their order matters.
 */
import type { ApiErrorDescription } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { chatErrorUserMessage } from "../chatErrorUserMessage.ts";
import { chatErrorCode, isAbortError, isContextWindowError, isStreamInterruptionError } from "../errorKinds.ts";
import type { NetworkResume } from "./networkResume.ts";
import {
  type ChatDenialClass,
  CONTEXT_FULL_MESSAGE,
  chatDenialText,
  classifyChatDenialCode,
  describeRequestError,
  isSignInError,
} from "./requestErrors.ts";
import type { RunLedger } from "./runLedger.ts";
import type { SessionCore } from "./sessionCore.ts";
import type { Steering } from "./steering.ts";
import type { TurnRequests } from "./turnRequests.ts";

interface FailureParts {
  readonly core: SessionCore;
  readonly requests: TurnRequests;
  readonly runs: RunLedger;
  readonly steering: Steering;
  readonly resume: NetworkResume;
}

/** Waits for the network or a new sign-in where that helps; otherwise ends the run, and says why. */
export async function handleRequestError(error: unknown, parts: FailureParts): Promise<void> {
  const { core, requests, runs, steering, resume } = parts;
  const { run } = core.turn;
  // By its words alone, "Your plan was canceled" would be an abort, too.
  if (isAbortError(error) || core.turn.isStopped) return;
  const description = describeRequestError(error);
  const code = chatErrorCode(description);
  // Must precede the denials, which list this code too and would end the run. While a reply is
  // being resumed, it just means another try after a longer pause.
  if (code === "ACTIVE_INVOCATION_LEASE" && resume.isActive && core.turn.isLive) return resume.enter();

  const denial = classifyChatDenialCode(code);
  if (denial) return deny(denial, description, parts);
  if (isSignInError(description)) {
    // The run stays open, since the recovery either sends the request again or ends the run
    // itself.
    if (requests.last?.isAuthRetried) steering.failDelivery();
    return;
  }
  if (core.turn.isLive && isStreamInterruptionError(description)) return resume.enter();

  steering.failDelivery();
  if (isContextWindowError(description)) core.addEphemeralError(CONTEXT_FULL_MESSAGE);
  else core.addEphemeralError(chatErrorUserMessage(description), code, true);
  await runs.finish("failed", run);
}

async function deny(
  denial: ChatDenialClass,
  description: ApiErrorDescription,
  { core, requests, runs, steering }: FailureParts,
): Promise<void> {
  // Taken before the awaits, as the turn may have moved on to another run by the time the results
  // are stored.
  const { run } = core.turn;
  steering.failDelivery();
  core.turn.refuse();
  // Storing starts first but is awaited only after the error is shown, so a slow write doesn't
  // delay the message.
  const preserved = preserveToolResults(core, requests);
  core.addEphemeralError(chatDenialText(denial, description), undefined, denial !== "context-limit");
  await preserved;
  await runs.finish("failed", run);
}

/** What the tools have done is told nowhere else. */
async function preserveToolResults(core: SessionCore, { continuation }: TurnRequests): Promise<void> {
  // Also returns when there is no continuation.
  if (continuation?.chatId !== core.chatId) return;
  try {
    await core.config.onPersistMessages?.(core.chatId, continuation.messages);
  } catch (error) {
    // Only logged, so that the run is still ended.
    pageLogger.warn("[AgentChatSession] Failed to preserve tool results after request denial:", error);
  }
}

/*
 * Picks the one sentence a user reads when a turn has failed. The error is reduced to a status, a
 * code and a cleaned text, and then a chain of checks runs from the particular to the general, so
 * the order of the checks decides whenever several fit. The server's own text is used in some
 * branches, while others have fixed words.
 */
import { withRetryHint } from "@corvane/agent-contracts";
import type { ApiErrorDescription } from "@corvane/page/api";
import {
  chatErrorCode,
  isInvalidToolCallError,
  isModelProviderError,
  isNetworkError,
  isRateLimitError,
} from "./errorKinds.ts";
import { looksLikePayloadText, stripApiErrorPrefix } from "./errorTexts.ts";

/** Why a turn failed, for the user. The first reason that fits counts. */
export function chatErrorUserMessage(error: ApiErrorDescription): string {
  // Without a status, 0 matches none of the checks below and ends in the most general text.
  const { status = 0 } = error;
  const code = chatErrorCode(error);
  const text = stripApiErrorPrefix(error.payloadMessage ?? error.message ?? "");
  // Text that looks like raw payload is emptied, so each "said ||" below falls back to words fit
  // for a user.
  const said = looksLikePayloadText(text) ? "" : text;
  // Stands before the codes, so a 401 reads as an expired session whatever code came with it.
  if (status === 401) return "Session expired. Please sign in again and retry.";
  // These codes are settled before the rate limit check, the ones in the next switch after it. An
  // error that counts as rate limited is thus reported as such even if it carries one of the later
  // codes.
  switch (code) {
    case "BYOK_AUTH_FAILED":
      return said || "Your API key was rejected. Update it in Settings and retry.";
    case "BYOK_BILLING_REQUIRED":
      return (
        said || "Your provider account could not complete this request. Check billing with your provider and retry."
      );
    case "MODEL_PROVIDER_PAYMENT_REQUIRED":
      return "Hosted models are temporarily unavailable. Please retry later.";
    case "BYOK_MODEL_NOT_FOUND":
      return (
        said ||
        "This model is not enabled for your API key. Enable it in your provider project or choose a different model."
      );
  }
  if (isRateLimitError(error, code)) return "The selected model is rate limited right now. Please retry.";
  switch (code) {
    case "INSTRUMENT_MANIFEST_UNAVAILABLE":
      return withRetryHint(said || "Instrument list is currently unavailable");
    case "CONTEXT_WINDOW_EXCEEDED":
      return "Error: Model's context window is full. Start a new chat.";
    case "MODEL_NOT_FOUND":
    case "MODEL_NOT_ALLOWED":
    case "MODEL_PROVIDER_MODEL_NOT_FOUND":
      return "The selected model is currently unavailable. Choose a different model or retry.";
  }
  if (isInvalidToolCallError(error, code)) return "The model returned an invalid tool request. Please retry.";
  if (code === "CHAT_UPSTREAM_TIMEOUT") return "The agent run timed out. Please retry.";
  if (code === "CHAT_INTERNAL_ERROR") {
    // A text that speaks of the provider or an upstream service is replaced, as is an empty one.
    const isUnfit = !said || /model provider|upstream service/i.test(said);
    return isUnfit ? "Unable to complete this request right now. Please retry." : withRetryHint(said);
  }
  if (code === "CHAT_STREAM_ERROR" || error.name?.toLowerCase().includes("uimessagestreamerror")) {
    return "The response stream was interrupted. Please retry.";
  }
  if (code === "CHAT_REQUEST_INVALID") return withRetryHint(said || "This request could not be processed");
  // Comes after the codes, so an error with a code handled above keeps its more exact reason.
  if (isNetworkError(error)) return "Unable to reach Corvane right now. Check your connection and retry.";
  if (isModelProviderError(error, code)) {
    return withRetryHint("Experiencing some interruptions with our model provider");
  }
  if (status === 409) return "The project changed while this request was running. Please retry.";
  // What the server said goes before the text for the status. A 502 whose message is an HTML page
  // ends as "Something went wrong on our side. Please retry."
  return withRetryHint(said || textOfStatus(status));
}

/**
 * The exact statuses must come before the ranges, or 503 would read as a fault on our side and 404
 * as a request that can't be processed.
 */
function textOfStatus(status: number): string {
  if (status === 503 || status === 504) return "Corvane is temporarily unavailable";
  if (status === 404) return "Requested resource was not found";
  if (status >= 500) return "Something went wrong on our side";
  return status >= 400 ? "This request could not be processed" : "Something went wrong";
}

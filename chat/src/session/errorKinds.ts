/*
 * Sorts described errors by status, code and wording. `chatErrorCode` comes first: its result is
 * the `code` that the checks for tool calls, rate limits and model providers take as a second
 * argument. With a code they go by it, and only an empty one lets them guess from name and
 * message. The other checks need the description or the bare error alone.
 */
import type { ApiErrorDescription } from "@corvane/page/api";
import { isRecord } from "@corvane/sound-catalog";

// What an error means for the turn that it broke: whether to wait, to condense, to ask again or to give up.

export const NETWORK_FAILURE_MARKERS: readonly string[] = Object.freeze([
  "failed to fetch",
  "fetch failed",
  "load failed",
  "networkerror",
  "network error",
  "network request failed",
]);

/**
 * Compared with lowered text, so a phrase with a capital letter would never match.
 */
const CONTEXT_PHRASES = [
  "context window",
  "context length",
  "maximum context",
  "context_length_exceeded",
  "token limit",
  "too many tokens",
];
const PROVIDER_CODES = [
  "MODEL_PROVIDER_AUTH_ERROR",
  "MODEL_PROVIDER_ERROR",
  "MODEL_PROVIDER_MODEL_NOT_FOUND",
  "MODEL_PROVIDER_RATE_LIMIT",
];
const TOOL_CALL_CODES = ["MODEL_TOOL_CALL_ERROR"];
const RATE_LIMIT_TEXT = "The selected model is rate limited right now.";

type Description = Partial<ApiErrorDescription>;

/** Who has answered with a status has been reached, whatever the text says. */
export const isNetworkError = (error: Description): boolean =>
  typeof error.status !== "number" && containsAny(messageAndRaw(error), NETWORK_FAILURE_MARKERS);

/**
 * Wider than `isNetworkError`, since the markers count here even beside a status: "fetch failed"
 * with status 502 is no network error, yet it is an interruption.
 */
export const isStreamInterruptionError = (error: Description): boolean =>
  isNetworkError(error) ||
  ["CHAT_STREAM_ERROR", "NETWORK_ERROR"].includes(error.code?.toUpperCase() ?? "") ||
  lower(error.name).includes("uimessagestreamerror") ||
  containsAny(messageAndRaw(error), ["stream was interrupted", ...NETWORK_FAILURE_MARKERS]);

/**
 * Any code that contains "context" is enough. The message is read only when there is no
 * `payloadMessage`.
 */
export const isContextWindowError = (error: Description): boolean =>
  lower(error.code ?? payloadCode(error)).includes("context") ||
  containsAny(lower(error.payloadMessage ?? error.message), CONTEXT_PHRASES);

export const isInvalidToolCallError = ({ name, message }: Description, code: string): boolean =>
  code
    ? TOOL_CALL_CODES.includes(code)
    : containsAny(lower(name), ["nosuchtool", "invalidtoolinput", "toolcallrepair"]) ||
      containsAny(lower(message), ["tool call", "tool input"]);

export function isRateLimitError({ status, payloadMessage, message }: Description, code: string): boolean {
  // Status 429 decides even when the code says something else.
  if (status === 429 || code === "MODEL_PROVIDER_RATE_LIMIT") return true;
  // This sentence is compared as it stands, capitals included.
  return !code && [payloadMessage, message].some((text) => text?.includes(RATE_LIMIT_TEXT));
}

export const isModelProviderError = ({ name, message }: Description, code: string): boolean =>
  code
    ? PROVIDER_CODES.includes(code)
    : lower(name) === "ai_apicallerror" ||
      lower(name).includes("nosuchmodel") ||
      containsAny(lower(message), ["model provider", "upstream service", "model not found"]);

/** By its words alone: "Your plan was canceled" is one too. Where that would hide a failure, `isAbortError` decides. */
export const isAbortLikeError = (error: unknown): boolean =>
  containsAny(lower(error instanceof Error ? error.message : messageOf(error)), ["abort", "cancelled", "canceled"]);

/** Whether the request was ended from this side. */
export const isAbortError = (error: unknown): boolean => isRecord(error) && error.name === "AbortError";

/** In upper case; empty when nobody gave one. */
export function chatErrorCode(error: Description): string {
  // `||` and not `??`, so an empty code also gives way to the payload's.
  const code = (error.code || payloadCode(error) || "").toUpperCase();
  const name = lower(error.name);
  const isGatewayFault = name.startsWith("gateway") && name !== "gatewayratelimiterror";
  // A "GatewayTimeoutError" without a code becomes CHAT_INTERNAL_ERROR, which keeps
  // `isModelProviderError` from claiming it. A more specific code stays, and so does whatever a
  // "GatewayRateLimitError" carries.
  return isGatewayFault && (code === "" || code === "MODEL_PROVIDER_ERROR") ? "CHAT_INTERNAL_ERROR" : code;
}

function payloadCode({ payload }: Description): string | undefined {
  // The payload can have any shape; a code that isn't a string, such as 42, counts as none.
  const code = isRecord(payload) ? payload.code : undefined;
  return typeof code === "string" ? code : undefined;
}

const messageOf = (error: unknown): string =>
  isRecord(error) && typeof error.message === "string" ? error.message : String(error ?? "");
const messageAndRaw = ({ message, raw }: Description): string => lower(`${message ?? ""} ${raw ?? ""}`);
const lower = (text: string | undefined): string => (text ?? "").toLowerCase();
const containsAny = (text: string, phrases: readonly string[]): boolean =>
  phrases.some((phrase) => text.includes(phrase));

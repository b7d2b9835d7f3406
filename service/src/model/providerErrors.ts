import { isRecord } from "@corvane/sound-catalog";
import { APICallError, LoadAPIKeyError, RetryError } from "ai";
import { Refusal } from "../http/refusal.ts";

/** What the studio is told of a failed answer: a sentence of this service's own, and a code that it knows. */
interface ModelFailure {
  readonly error: string;
  readonly code: string;
}

/** A request that is larger than what a new account may send in a minute is "too large": no pause helps it. */
const CONTEXT_FULL =
  /context.{0,20}(length|window|size|limit)|prompt is too long|request too large|too many tokens|maximum.{0,20}tokens/i;
const NO_CREDIT = /insufficient_quota|quota|billing|credit balance|payment|usage limits/i;
export const NO_TOOLS = /(not|n't) support.{0,40}\b(tool|function|chat)/i;
/** Beside it, some advise to ask for fewer tokens, or to look at the billing page. */
const PER_MINUTE = /per.?minute/i;
const OVERLOADED = /overloaded|high demand/i;
const NO_MODEL = /model.{0,80}(not.{0,5}(found|exist|available|enabled|supported)|does not exist)|model_not_found/i;
/** Some offer nothing in some countries, or the latest only to whom they have verified. */
const NOT_FOR_YOU = /(territory|location) (is )?not supported|must be verified/i;
/** Not every provider answers 401 then. */
const WRONG_KEY = /api[ _]key[ _](not valid|invalid|expired)/i;

/**
 * A provider's own words are never passed on: they can hold parts of the key or of the conversation, and "unauthorized"
 * would read as if the user's sign-in had ended.
 */
export function describeModelFailure(thrown: unknown): ModelFailure {
  const error = RetryError.isInstance(thrown) ? thrown.lastError : thrown;
  if (error instanceof Refusal) return { error: error.message, code: error.code };
  if (LoadAPIKeyError.isInstance(error)) return KEY_REFUSED;
  // Some servers begin an answer, and only then say that there is no room for it.
  if (!APICallError.isInstance(error)) return CONTEXT_FULL.test(messageOf(error)) ? TOO_LONG : UNKNOWN;
  const { statusCode, responseBody = "", message } = error;
  const text = `${message} ${responseBody}`;
  if (statusCode === 429 && PER_MINUTE.test(text) && !isMoreThanAMinutes(error)) return PAUSE;
  if (CONTEXT_FULL.test(text)) return TOO_LONG;
  if (statusCode === 402 || (statusCode !== 200 && NO_CREDIT.test(text))) {
    const reason = "Your account at the model's provider has no credit left. Check its billing page.";
    return { code: "BYOK_BILLING_REQUIRED", error: reason };
  }
  if (statusCode === undefined) return UNREACHABLE;
  if (NO_TOOLS.test(text)) {
    return { code: "BYOK_MODEL_NOT_FOUND", error: "This model can't use the studio's tools. Choose another one." };
  }
  if (statusCode === 404 || NO_MODEL.test(text) || NOT_FOR_YOU.test(text)) {
    return { code: "BYOK_MODEL_NOT_FOUND", error: "The provider doesn't offer this model to you. Choose another one." };
  }
  if (statusCode === 401 || statusCode === 403 || WRONG_KEY.test(text)) return KEY_REFUSED;
  if (statusCode === 429) return PAUSE;
  return OVERLOADED.test(text) ? BUSY : UNKNOWN;
}

/** Anthropic refuses it also after a pause, when the account has all of its next minute left. */
function isMoreThanAMinutes({ message, responseHeaders = {} }: APICallError): boolean {
  const [limit, left] = ["limit", "remaining"].map(
    (name) => responseHeaders[`anthropic-ratelimit-input-tokens-${name}`],
  );
  // What is left is told in thousands.
  return /input tokens/.test(message) && Number(left) >= Number(limit) - 1000;
}

const messageOf = (error: unknown): string => (isRecord(error) ? String(error.message) : String(error));

const TOO_LONG: ModelFailure = {
  code: "CONTEXT_WINDOW_EXCEEDED",
  error: "The conversation is too long for this model.",
};
const PAUSE: ModelFailure = {
  code: "MODEL_PROVIDER_RATE_LIMIT",
  error: "The model's provider asks for a pause. Try again in a minute.",
};
const KEY_REFUSED: ModelFailure = {
  code: "BYOK_AUTH_FAILED",
  error: "The model's provider refused your key. Check it in Settings, Models.",
};
/** What the studio tells of its own provider would be wrong here: it is the user's, or the user's own server. */
const UNREACHABLE: ModelFailure = {
  code: "MODEL_UNREACHABLE",
  error: "No model answers. Check your internet connection, or the server that the model runs on, then try again.",
};
const BUSY: ModelFailure = {
  code: "MODEL_FAILED",
  error: "The model couldn't answer: too many people are using it. Try again in a few minutes, or choose another one.",
};
/** Some refuse every question, such as a server that was started without tools: only its log says so. */
const UNKNOWN: ModelFailure = {
  code: "MODEL_FAILED",
  error:
    "The model couldn't answer. Try again. If that doesn't help, choose another one, or look into the log of the server that it runs on.",
};

import { type ApiErrorDescription, describeApiError } from "@corvane/page/api";
import { APICallError } from "ai";
import { chatErrorCode } from "../errorKinds.ts";

export type ChatDenialClass = "context-limit" | "concurrency-limit" | "invocation-complete" | "retry-manually";

/** The service's refusals that it doesn't help to send again. */
export const CHAT_DENIAL_CLASSES: Readonly<Record<string, ChatDenialClass>> = Object.freeze({
  CONTEXT_LIMIT_EXCEEDED: "context-limit",
  CONCURRENT_GENERATION_LIMIT: "concurrency-limit",
  INVOCATION_ALREADY_COMPLETED: "invocation-complete",
  ACTIVE_INVOCATION_LEASE: "retry-manually",
});

export const CONTEXT_FULL_MESSAGE = "Error: Model's context window is full. Start a new chat.";
const DEFAULT_CONCURRENCY_LIMIT = 5;

export const classifyChatDenialCode = (code: string): ChatDenialClass | undefined =>
  Object.hasOwn(CHAT_DENIAL_CLASSES, code) ? CHAT_DENIAL_CLASSES[code] : undefined;

export function chatDenialText(denial: ChatDenialClass, { payload }: ApiErrorDescription): string {
  switch (denial) {
    case "context-limit":
      return CONTEXT_FULL_MESSAGE;
    case "concurrency-limit": {
      const { concurrencyLimit } = Object(payload) as { concurrencyLimit?: unknown };
      const limit = typeof concurrencyLimit === "number" ? concurrencyLimit : DEFAULT_CONCURRENCY_LIMIT;
      return `You already have ${limit} agent generations running. Wait for one to finish before starting another.`;
    }
    case "invocation-complete":
      return "This model request already completed. Send a new message to continue.";
    case "retry-manually":
      return "Another model request is still active. Send a new message to retry.";
  }
}

/** The chat kit keeps a refusal's status apart from its text, and names it as if a model's provider had sent it. */
export const describeRequestError = (error: unknown): ApiErrorDescription =>
  APICallError.isInstance(error)
    ? { ...describeApiError(error.responseBody ?? ""), status: error.statusCode }
    : describeApiError(error);

/** Whether a new sign-in may help. A provider that refuses the user's key says so with a code of its own. */
export const isSignInError = (error: ApiErrorDescription): boolean =>
  error.status === 401 || (!chatErrorCode(error) && /unauthorized|authentication|\b401\b/i.test(error.message));

import { describeApiError } from "../api/agentApiError.ts";

const TRANSIENT = ["rate limit", "network", "fetch failed", "failed to fetch", "timeout"];

const SESSION_IS_GONE = [
  "invalid refresh token",
  "refresh token not found",
  "refresh token has been revoked",
  "already used",
  "session not found",
  "user from sub claim in jwt does not exist",
];

/** Browsers have words of their own for a request that was cut off, or never got through. */
const TRANSIENT_NAMES = ["AbortError", "TimeoutError", "TypeError"];

/** Too busy, or the service has failed or is away: it has said nothing about the session. */
const isTransientStatus = (status = 0): boolean => status === 429 || status >= 500;

/** Whether the same request may well succeed in a while. */
export const isTransientAuthError = (error: Error): boolean =>
  TRANSIENT_NAMES.includes(error.name) || isTransientStatus(describeApiError(error).status) || says(error, TRANSIENT);

/** Whether the session can't be renewed any more: the user has to sign in again. */
export const isInvalidRefreshTokenError = (error: Error): boolean => says(error, SESSION_IS_GONE);

export const toError = (thrown: unknown): Error => (thrown instanceof Error ? thrown : new Error(String(thrown)));

const says = ({ message }: Error, texts: readonly string[]): boolean =>
  texts.some((text) => message.toLowerCase().includes(text));

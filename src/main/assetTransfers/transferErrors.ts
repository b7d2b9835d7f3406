import { DetailedError } from "tus-js-client";
import { AssetApiError, isUnansweredRequest } from "../assets/index.ts";

/** Nothing has moved for so long that the other side must be gone. */
export class StalledTransferError extends Error {
  override readonly name = "StalledTransferError";
}

/** The HTTP status of a refusal; 0 for any other failure. */
export function getErrorStatus(error: unknown): number {
  if (error instanceof AssetApiError) return error.status;
  return error instanceof DetailedError ? (error.originalResponse?.getStatus() ?? 0) : 0;
}

/** Whether nobody could say how much of an interrupted upload has arrived. */
export const isFailedResumption = (error: unknown): boolean =>
  error instanceof DetailedError && error.originalRequest?.getMethod() === "HEAD";

/** What the service tells the user about its refusal, such as that there is no room for a file. */
export function refusalText(error: unknown): string | undefined {
  const answered = error instanceof DetailedError ? error.originalResponse?.getBody() : undefined;
  try {
    const { error: text } = JSON.parse(error instanceof AssetApiError ? error.message : (answered ?? "{}"));
    return typeof text === "string" ? text : undefined;
  } catch {
    return undefined;
  }
}

/** Too busy, away for a moment, or something on the way there that is out of order. */
const PASSING_STATUSES = [429, 502, 503, 504];

/** Whether the way to the hosted service failed, rather than the transfer. */
export function isConnectionFailure(error: unknown): boolean {
  if (PASSING_STATUSES.includes(getErrorStatus(error))) return true;
  if (error instanceof DetailedError) return !error.originalResponse && error.causingError !== null;
  return error instanceof StalledTransferError || isUnansweredRequest(error);
}

/** Whether this computer couldn't write a file, as when its disk is full. */
export function isLocalWriteFailure(error: unknown): boolean {
  // Only calls of the system itself have such a name. The store's database may be the first to find no room.
  return error instanceof Error && ("syscall" in error || ("code" in error && error.code === "SQLITE_FULL"));
}

/** Lets nobody wait for an answer that isn't wanted any more. */
export async function untilAborted<Answer>(signal: AbortSignal, request: Promise<Answer>): Promise<Answer> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const abort = () => reject(new Error("transfer_aborted"));
  signal.addEventListener("abort", abort);
  try {
    if (signal.aborted) abort();
    return await Promise.race([request, aborted]);
  } finally {
    signal.removeEventListener("abort", abort);
  }
}

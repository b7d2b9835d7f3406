import { AgentApiContractError, describeApiError } from "../../../api/agentApiError.ts";

/** Signed out, too old, too busy, or something on the way there that is out of order. */
const PASSING_STATUSES = [401, 426, 429, 502, 503, 504];

/** Whether the hosted service has said nothing about the edit itself: the network is gone, or the service is. */
export function isServiceUnreachable(error: unknown): boolean {
  const { status } = describeApiError(error);
  return status === undefined || PASSING_STATUSES.includes(status);
}

/** Also one who isn't let in, for as long as that lasts: with nobody else's edits in the way, there is nothing to decide. */
export const saysNothingOfEdit = (error: unknown): boolean =>
  isServiceUnreachable(error) || describeApiError(error).status === 403;

/** Whether the store on this device had no room: its sentence for the user says so. That is nobody's conflict. */
export const saysStoreIsFull = (message: string): boolean => message.startsWith("Your disk is full");

/** Whether the hosted service may have taken the edit although it didn't say so. */
export const mayHaveBeenAccepted = (error: unknown): boolean =>
  error instanceof AgentApiContractError || (describeApiError(error).status ?? 0) >= 500;

/** Whether the hosted service won't say it at any time, as an older one that doesn't know the question. */
export const isRefusal = (error: unknown): boolean =>
  !isServiceUnreachable(error) && Math.floor((describeApiError(error).status ?? 0) / 100) === 4;

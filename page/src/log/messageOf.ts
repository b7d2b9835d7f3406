/** What an error says to a user, or the other text when it says them nothing. */
export function messageOf(error: unknown, otherwise: string): string {
  if (!(error instanceof Error)) return otherwise;
  if (saysDiskIsFull(error.message)) return "The disk is full.";
  if (isLostRequest(error) || isForDevelopers(error)) return otherwise;
  return withoutIds(error.message) || otherwise;
}

const UNREACHABLE = "Corvane can’t be reached right now. Check your connection.";

/** The same of something that the hosted service was asked for. It may only have been out of reach. */
export function serviceMessageOf(error: unknown, failure: string): string {
  const isLost = error instanceof Error && isLostRequest(error);
  return isLost ? [failure && withFullStop(failure), UNREACHABLE].filter(Boolean).join(" ") : messageOf(error, failure);
}

export const withoutIds = (text: string): string => text.replaceAll(INTERNAL_ID, "").trim();

/** For a text that another sentence follows. */
export const withFullStop = (text: string): string => (/[.!?…]$/.test(text) ? text : `${text}.`);

/** The one of the system's errors that only the user can do something about. */
export const saysDiskIsFull = (text: string): boolean => /^(?:ENOSPC|EDQUOT): /.test(text);

/** Such as in "Track not found: 4f0c…". */
const INTERNAL_ID = /:?\s*"?\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b"?/gi;

/** The browser's words for a service that doesn't answer are its own. The last are for an answer that broke off. */
export const isLostRequest = ({ name, message }: Error): boolean =>
  name === "TimeoutError" || (name === "TypeError" && /^(?:Failed to fetch|network error)/.test(message));

/** A mistake in the code, a list of refused fields, or the system's own words with a code before them. */
const isForDevelopers = ({ name, message }: Error): boolean =>
  ["TypeError", "ReferenceError", "RangeError"].includes(name) ||
  /^\s*[[{]|^E[A-Z]{3,}: |^Invalid request: |version conflict:/.test(message);

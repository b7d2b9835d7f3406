/** What an error says, or the other text when it says nothing to a user. */
export const messageOf = (error: unknown, otherwise: string): string =>
  (error instanceof Error && !isLostRequest(error) && error.message) || otherwise;

/** The browser's words for a service that doesn't answer are its own: "signal timed out", "Failed to fetch". */
const isLostRequest = ({ name, message }: Error): boolean =>
  name === "TimeoutError" || (name === "TypeError" && message === "Failed to fetch");

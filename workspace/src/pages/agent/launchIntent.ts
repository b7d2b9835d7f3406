const INTENTS = ["record", "upload", "prompt"];

/** What the page's address says that it was opened for. */
export function readLaunchIntent(query: string): string | null {
  const intent = new URLSearchParams(query).get("intent");
  return intent && INTENTS.includes(intent) ? intent : null;
}

import { toolCanceledError } from "../toolCancellation.ts";

const CHECK_MS = 100;

/**
 * Ends a wait when the user stops the agent. A download that stalls never ends by itself, and would hold up every later
 * edit of the project.
 */
export async function waitWhileCurrent<Value>(
  isCurrent: () => boolean,
  begin: (signal: AbortSignal) => Promise<Value>,
): Promise<Value> {
  const stopped = Promise.withResolvers<never>();
  const stop = new AbortController();
  const watch = setInterval(() => {
    if (isCurrent()) return;
    stopped.reject(toolCanceledError());
    stop.abort();
  }, CHECK_MS);
  try {
    return await Promise.race([begin(stop.signal), stopped.promise]);
  } finally {
    clearInterval(watch);
  }
}

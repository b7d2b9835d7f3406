import { watchForStop } from "../audio/watchForStop.ts";
import { toolCanceledError } from "../toolCancellation.ts";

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
  const watch = watchForStop(isCurrent, () => {
    stopped.reject(toolCanceledError());
    stop.abort();
  });
  try {
    return await Promise.race([begin(stop.signal), stopped.promise]);
  } finally {
    watch.end();
  }
}

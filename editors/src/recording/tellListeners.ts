import { pageLogger } from "@corvane/page/log";

/** What comes from an instrument has to reach everybody, also when one listener fails. */
export function tellListeners<Args extends unknown[]>(
  listeners: Iterable<(...args: Args) => void>,
  ...args: Args
): void {
  for (const listener of listeners) {
    try {
      listener(...args);
    } catch (error) {
      pageLogger.debug("[Recording] A listener failed", error);
    }
  }
}

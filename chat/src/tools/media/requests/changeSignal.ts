/*
 * Lets an owner tell its listeners of a change; one that throws is logged at debug level under the
 * owner's name, and the rest are still called.
 */
import { pageLogger } from "@corvane/page/log";
import { createRegistry } from "@corvane/page/store";

export interface ChangeSignal {
  subscribe(listener: () => void): () => void;
  /** Reaches every listener, also when one of them fails. */
  notify(): void;
}

export function createChangeSignal(owner: string): ChangeSignal {
  const listeners = createRegistry<() => void>();
  return {
    subscribe: listeners.add,
    notify() {
      for (const listener of listeners.snapshot()) {
        try {
          listener();
        } catch (error) {
          pageLogger.debug(`${owner} A listener failed`, error);
        }
      }
    },
  };
}

/*
 * Matches the answers of the hosted service to waiting callers by clientOpId, where a wait ends in
 * an answer, a rejection or a timeout.
 */
import type { ProjectSyncEvent } from "@corvane/project-ops";

export const OPERATION_ACK_TIMEOUT_MS = 15_000;

interface Wait {
  resolve(event: ProjectSyncEvent): void;
  reject(error: Error): void;
}

/** The edits that were sent over the socket and that the hosted service hasn't answered yet. */
export function createPendingAcknowledgements() {
  const waits = new Map<string, Wait>();

  return {
    wait(clientOpId: string): Promise<ProjectSyncEvent> {
      const { promise, resolve, reject } = Promise.withResolvers<ProjectSyncEvent>();
      const timer = setTimeout(() => {
        reject(new Error(`Realtime operation ${clientOpId} timed out waiting for acknowledgement.`));
      }, OPERATION_ACK_TIMEOUT_MS);
      waits.set(clientOpId, { resolve, reject });
      // Runs however the wait ends, so neither the timer nor the entry outlives it.
      return promise.finally(() => {
        clearTimeout(timer);
        waits.delete(clientOpId);
      });
    },

    /** Whether somebody waited for it. */
    settle(event: ProjectSyncEvent): boolean {
      const wait = waits.get(event.clientOpId);
      wait?.resolve(event);
      return wait !== undefined;
    },

    reject(clientOpId: string, error: Error): void {
      waits.get(clientOpId)?.reject(error);
    },

    rejectAll(reason: string): void {
      // Rejecting doesn't change the map at once; the entries go when the finally callbacks run,
      // after this loop.
      for (const [clientOpId, { reject }] of waits) reject(new Error(`${reason} (${clientOpId})`));
    },
  };
}

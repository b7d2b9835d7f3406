import { holdWindow } from "../desktop/index.ts";

interface WriteQueueWorker<Patch> {
  /** Asked before each write; when it is too late, what waits is dropped. */
  mayWrite(): boolean;
  write(patch: Patch): Promise<void>;
  onSaved(patch: Patch): void;
  onFailed(patch: Patch, error: unknown): void;
}

export interface CoalescingWriteQueue<Patch> {
  enqueue(patch: Patch): void;
  /** Of everything that isn't saved yet. */
  pendingKeys(): ReadonlySet<string>;
  /** Drops what waits. What is on its way arrives. */
  clear(): void;
}

/** One write at a time. Changes that come meanwhile make up the next one. */
export function createCoalescingWriteQueue<Patch extends object>(
  worker: WriteQueueWorker<Patch>,
): CoalescingWriteQueue<Patch> {
  let pending: Patch | null = null;
  let inFlight: Patch | null = null;
  let isDraining = false;

  async function drain() {
    isDraining = true;
    while (pending && worker.mayWrite()) {
      const patch = pending;
      [inFlight, pending] = [patch, null];
      const report = await worker.write(patch).then(
        () => () => worker.onSaved(patch),
        (error) => () => worker.onFailed(patch, error),
      );
      inFlight = null;
      report();
    }
    pending = null;
    isDraining = false;
  }

  return {
    enqueue(patch) {
      pending = { ...pending, ...patch };
      if (!isDraining) void drain().finally(holdWindow("edit"));
    },
    pendingKeys: () => new Set(Object.keys({ ...inFlight, ...pending })),
    clear() {
      pending = null;
    },
  };
}

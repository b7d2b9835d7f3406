interface WaitLimit {
  /** In milliseconds since the epoch. */
  readonly deadline: number;
  readonly lateError: () => Error;
}

/** Runs a piece of work when its turn has come, first come, first served. It fails when that takes too long. */
type RunInSlot = <Result>(work: () => Promise<Result>, limit?: WaitLimit) => Promise<Result>;

/** Lets only so many pieces of work run at once. */
export function createSlots(count: number): RunInSlot {
  let free = count;
  const waiting = new Set<() => void>();

  async function takeTurn(limit: WaitLimit | undefined): Promise<void> {
    if (free > 0) {
      free -= 1;
      return;
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    waiting.add(resolve);
    const giveUp = ({ lateError }: WaitLimit) => {
      waiting.delete(resolve);
      reject(lateError());
    };
    const timer = limit && setTimeout(giveUp, Math.max(0, limit.deadline - Date.now()), limit);
    await promise.finally(() => clearTimeout(timer));
  }

  return async (work, limit) => {
    await takeTurn(limit);
    try {
      return await work();
    } finally {
      // The turn goes straight to who has waited longest, so that nobody new can slip in.
      const [next] = waiting;
      if (next) {
        waiting.delete(next);
        next();
      } else {
        free += 1;
      }
    }
  };
}

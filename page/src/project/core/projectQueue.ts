/** Runs what concerns one project, or one session of it, one after another, whatever became of the earlier ones. */
export function createProjectQueue() {
  const tails = new Map<string, Promise<unknown>>();
  function inOrder<Result>(id: string, run: () => Promise<Result>): Promise<Result> {
    const result = (tails.get(id) ?? Promise.resolve()).then(run);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (tails.get(id) === tail) tails.delete(id);
      });
    tails.set(id, tail);
    return result;
  }
  /** Ends when everything has that was asked for until now. */
  inOrder.whenEmpty = (): Promise<unknown> => Promise.all(tails.values());
  return inOrder;
}

/** Runs what concerns one project, or one session of it, one after another, whatever became of the earlier ones. */
export function createProjectQueue() {
  const tails = new Map<string, Promise<unknown>>();
  return <Result>(id: string, run: () => Promise<Result>): Promise<Result> => {
    const result = (tails.get(id) ?? Promise.resolve()).then(run);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (tails.get(id) === tail) tails.delete(id);
      });
    tails.set(id, tail);
    return result;
  };
}

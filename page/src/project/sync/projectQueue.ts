/** Runs what concerns one project one after another, whatever became of the earlier ones. */
export function createProjectQueue() {
  const tails = new Map<string, Promise<unknown>>();
  return <Result>(projectId: string, run: () => Promise<Result>): Promise<Result> => {
    const result = (tails.get(projectId) ?? Promise.resolve()).then(run);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (tails.get(projectId) === tail) tails.delete(projectId);
      });
    tails.set(projectId, tail);
    return result;
  };
}

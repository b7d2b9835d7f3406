/** Whoever wants the same work while it runs gets its outcome. It is looked up and entered in one step. */
export function joinRunning<Result>(
  running: Map<string, Promise<Result>>,
  key: string,
  start: () => Promise<Result>,
): Promise<Result> {
  const known = running.get(key);
  if (known) return known;
  const work = start().finally(() => {
    if (running.get(key) === work) running.delete(key);
  });
  running.set(key, work);
  return work;
}

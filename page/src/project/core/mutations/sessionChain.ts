import type { ProjectSession } from "../projectSession.ts";

const tails = new Map<string, Promise<unknown>>();

/** One change of a session after the other, in the order in which they were asked for, whatever became of the others. */
export function serializeSessionMutation<Result>(
  { sessionId }: ProjectSession,
  run: () => Promise<Result>,
): Promise<Result> {
  const before = tails.get(sessionId) ?? Promise.resolve();
  const result = before.then(run);
  const tail = result
    .catch(() => {})
    .finally(() => {
      if (tails.get(sessionId) === tail) tails.delete(sessionId);
    });
  tails.set(sessionId, tail);
  return result;
}

import { createProjectQueue } from "../projectQueue.ts";
import type { ProjectSession } from "../projectSession.ts";

const inOrder = createProjectQueue();

/** One change of a session after the other, in the order in which they were asked for. */
export const serializeSessionMutation = <Result>(
  { sessionId }: ProjectSession,
  run: () => Promise<Result>,
): Promise<Result> => inOrder(sessionId, run);

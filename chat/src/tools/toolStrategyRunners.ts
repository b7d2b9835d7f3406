import type { ToolStrategy } from "@corvane/agent-contracts";
import type { MutationQueue } from "../session/mutationQueue.ts";
import type { CommitStep } from "./clientTool.ts";
import { PROJECT_CONTEXT_MISMATCH_MESSAGE } from "./ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "./ports/projectToolPort.ts";
import { assertToolStillCurrent } from "./toolCancellation.ts";

export interface ToolStrategyContext {
  readonly port: ProjectToolPort;
  readonly projectId: string;
  /** By project, one change of the agent after the other. */
  readonly mutationQueue: MutationQueue;
  readonly invocation: { readonly isCurrent: () => boolean };
}

type Step<Result> = () => Result | Promise<Result>;

interface ToolStrategyRunner {
  run<Result>(context: ToolStrategyContext, body: Step<Result>): Promise<Result>;
  /** What the body commits its changes with. */
  commit(context: ToolStrategyContext, toolName: string): CommitStep;
}

const runDirect: ToolStrategyRunner["run"] = async (_context, body) => body();

/** The project that the port has open, which must be the tool's own. */
export function requireToolProjectContext(port: ProjectToolPort, projectId: string): string {
  if ((port.getSnapshot().projectId || projectId) !== projectId) throw new Error(PROJECT_CONTEXT_MISMATCH_MESSAGE);
  return projectId;
}

const runInProjectQueue: ToolStrategyRunner["run"] = async (context, step) =>
  context.mutationQueue.run(requireToolProjectContext(context.port, context.projectId), () =>
    runIfStillCurrent(context, step),
  );

/** While a step waited, the user may have stopped the agent or opened another project. */
async function runIfStillCurrent<Result>(context: ToolStrategyContext, step: Step<Result>): Promise<Result> {
  assertToolStillCurrent(context.invocation);
  requireToolProjectContext(context.port, context.projectId);
  return step();
}

const preparesThenQueues: ToolStrategyRunner = {
  run: runDirect,
  commit: (context) => (step) => runInProjectQueue(context, step),
};

export const toolStrategyRunners: Readonly<Record<ToolStrategy, ToolStrategyRunner>> = Object.freeze({
  unqueued: {
    run: runDirect,
    commit: (_context, toolName) => async () => {
      throw new Error(
        `${toolName} runs unqueued, so it has no project queue to commit through; a tool that commits is queued, prepare-then-queue or user-mediated`,
      );
    },
  },
  queued: {
    run: runInProjectQueue,
    // The body has the project's turn already: in the queue, its own step would wait for it for ever.
    commit: (context) => (step) => runIfStillCurrent(context, step),
  },
  "prepare-then-queue": preparesThenQueues,
  "user-mediated": preparesThenQueues,
});

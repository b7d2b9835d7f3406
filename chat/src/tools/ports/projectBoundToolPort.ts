/*
 * Wraps a project port so that its calls fail with one known error once another project is open.
 * Each call first compares the open project, or the project of the given result, with the bound
 * id. Reads that take time are compared again afterwards, and own also looks at the project named
 * in the answer. Callers recognise the refusal by its message.
 */
import type { WorkingGeneration } from "@corvane/project-ops";
import type { ProjectToolPort } from "./projectToolPort.ts";

export const PROJECT_CONTEXT_MISMATCH_MESSAGE = "Project context mismatch";
export const isProjectContextMismatch = (error: unknown): boolean =>
  error instanceof Error && error.message === PROJECT_CONTEXT_MISMATCH_MESSAGE;

/** A port that works only while its project is the open one: a tool that outlives a switch must not touch the next project. */
export function bindProjectToolPort(port: ProjectToolPort, projectId: string): ProjectToolPort {
  const requireOwn = (otherId: string | null | undefined) => {
    if (otherId !== projectId) throw new Error(PROJECT_CONTEXT_MISMATCH_MESSAGE);
  };
  const getSnapshot = () => {
    const snapshot = port.getSnapshot();
    requireOwn(snapshot.projectId);
    return snapshot;
  };
  /** The project may be left while the answer is on its way. */
  const checked = async <Result>(ask: () => Promise<Result>): Promise<Result> => {
    getSnapshot();
    // There is no second check when ask itself fails: its own error goes through.
    const result = await ask();
    getSnapshot();
    return result;
  };
  const own = async <Result extends { readonly projectId: string }>(ask: () => Promise<Result>): Promise<Result> => {
    const result = await checked(ask);
    // Both checks around the call pass if the user goes from A to B and back to A, yet the answer
    // may be about B.
    requireOwn(result.projectId);
    return result;
  };
  return {
    getSnapshot,
    getWorkingGeneration() {
      getSnapshot();
      return port.getWorkingGeneration();
    },
    async adoptCommittedMutation(result, requestKey) {
      // Looks at whose commit this is, not at which project is open.
      requireOwn(result.operation.projectId);
      return port.adoptCommittedMutation(result, requestKey);
    },
    async applyProjectOperations(request) {
      getSnapshot();
      // Not checked again afterwards: the change is made by then, and its receipt is still
      // returned.
      return port.applyProjectOperations(request);
    },
    async replayProjectMutation(clientOpId) {
      getSnapshot();
      return (await port.replayProjectMutation?.(clientOpId)) ?? null;
    },
    listRegisteredAssets: async () =>
      (await checked(() => port.listRegisteredAssets())).filter((asset) => asset.projectId === projectId),
    getExportReadiness: (query) => own(() => port.getExportReadiness(query)),
    getTransportSnapshot: () => own(() => port.getTransportSnapshot()),
    executeTransportCommand: (command) => own(() => port.executeTransportCommand(command)),
  };
}

/** Undefined when the port's project isn't open any more. */
export function generationIfOpen(port: ProjectToolPort): WorkingGeneration | undefined {
  // Any error from the port counts as closed here, not only the mismatch.
  try {
    return port.getWorkingGeneration();
  } catch {
    return undefined;
  }
}

import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { type ReceiptOutcome, receiptEntityNames, replayCommittedToolMutation } from "../results/receiptNames.ts";
import { throwIfToolCancelled } from "../toolCancellation.ts";
import { buildToolProjectState } from "../toolProjectState.ts";

export interface EditOptions {
  readonly clientOpId?: string;
  readonly isCurrent?: () => boolean;
}

/**
 * The common course of a tool that edits the project: all or nothing, and once. `build` makes the operations and tries
 * them on the state that it is given, so that what the engine would refuse fails before anything is written.
 */
export async function runProjectEdit(
  port: ProjectToolPort,
  { clientOpId, isCurrent }: EditOptions,
  build: (before: EngineProjectSnapshot) => readonly ProjectOperation[],
): Promise<ReceiptOutcome> {
  const earlier = await replayCommittedToolMutation(port, clientOpId);
  if (earlier) return earlier;
  throwIfToolCancelled(isCurrent);
  const before = buildToolProjectState(port.getSnapshot());
  const operations = build(before);
  throwIfToolCancelled(isCurrent);
  const receipt = await port.applyProjectOperations({
    operations,
    expectedWorkingGeneration: port.getWorkingGeneration(),
    ...(clientOpId && { clientOpId }),
  });
  return { receipt, extras: receiptEntityNames(receipt, stateAfter(port, before), before) };
}

/** From here on the change stands, so nothing may end as a failure: not even when the project has just been left. */
function stateAfter(port: ProjectToolPort, before: EngineProjectSnapshot): EngineProjectSnapshot {
  try {
    return buildToolProjectState(port.getSnapshot());
  } catch {
    return before;
  }
}

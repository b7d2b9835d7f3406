import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import {
  type ReceiptOutcome,
  receiptEntityNames,
  replayCommittedToolMutation,
  stateAfterCommit,
} from "../results/receiptNames.ts";
import { throwIfToolCancelled } from "../toolCancellation.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { crossedFades } from "./crossedFades.ts";
import { otherMix } from "./otherMix.ts";
import { overfullTracks } from "./overfullTracks.ts";
import { recordingsOutOfTime } from "./recordingsOutOfTime.ts";
import { silencedClips } from "./silencedClips.ts";
import { unaskedChanges } from "./unaskedChanges.ts";
import { unheardValues } from "./unheardValues.ts";

export interface EditOptions {
  readonly clientOpId?: string;
  readonly isCurrent?: () => boolean;
}

type Build = (before: EngineProjectSnapshot) => readonly ProjectOperation[] | Promise<readonly ProjectOperation[]>;

/** What the agent is told of a change besides its receipt. */
export type TellEdit = (
  receipt: ProjectMutationReceipt,
  after: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
) => object | undefined;

/** For tools whose result shows the whole receipt. */
export const tellReceiptAlone: TellEdit = () => undefined;

/**
 * The common course of a tool that edits the project: all or nothing, and once. `build` makes the operations and tries
 * them on the state that it is given, so that what the engine would refuse fails before anything is written.
 */
export async function runProjectEdit(
  port: ProjectToolPort,
  { clientOpId, isCurrent }: EditOptions,
  build: Build,
  tell: TellEdit = receiptEntityNames,
): Promise<ReceiptOutcome> {
  const earlier = await replayCommittedToolMutation(port, clientOpId);
  if (earlier) {
    const state = buildToolProjectState(port.getSnapshot());
    return { receipt: earlier.receipt, extras: tellWhole(tell, earlier.receipt, state, state) };
  }
  throwIfToolCancelled(isCurrent);
  let plan = await planEdit(port, build);
  throwIfToolCancelled(isCurrent);
  if (port.getWorkingGeneration() !== plan.expectedWorkingGeneration) {
    // Somebody has edited the project while the tool waited for something.
    plan = await planEdit(port, build);
    throwIfToolCancelled(isCurrent);
  }
  const { operations, expectedWorkingGeneration } = plan;
  const receipt = await port.applyProjectOperations(
    { operations, expectedWorkingGeneration, ...(clientOpId && { clientOpId }) },
    async () => {
      plan = await planEdit(port, build);
      return plan;
    },
  );
  const { before } = plan;
  return { receipt, extras: tellWhole(tell, receipt, stateAfterCommit(port, before), before) };
}

function tellWhole(tell: TellEdit, ...[receipt, after, before]: Parameters<TellEdit>): object | undefined {
  const told = tell(receipt, after, before);
  // Several operations can have the same effect.
  const warnings = new Set([
    ...overfullTracks(receipt, after),
    ...recordingsOutOfTime(before, after),
    ...silencedClips(receipt, after, before),
    ...crossedFades(receipt, after, before),
    ...otherMix(receipt.ops, after, before),
    ...unheardValues(receipt.ops, after),
    ...unaskedChanges(receipt, after, before),
  ]);
  return warnings.size > 0 ? { ...told, warnings: [...warnings] } : told;
}

async function planEdit(port: ProjectToolPort, build: Build) {
  const expectedWorkingGeneration = port.getWorkingGeneration();
  const before = buildToolProjectState(port.getSnapshot());
  return { before, expectedWorkingGeneration, operations: await build(before) };
}

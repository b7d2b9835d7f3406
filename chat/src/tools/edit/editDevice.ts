/*
 * Runs edits of one track's device in two ways: ordinary edits go through `runProjectEdit`, and
 * the one-shot workflow through `runGenerateOneShot`. For ordinary edits, whatever has to be
 * loaded is loaded once, and the operations are then built for the snapshot at hand. The results
 * of both ways pass through the same handlers, which tell them apart by the variant, by the shape
 * of the outcome or, for a receipt, by a prefix on its action.
 */
import { type EditDeviceWorkflowInput, editDeviceInputSchema } from "@corvane/agent-contracts";
import { listDrumPads } from "@corvane/page/project/read";
import { drumKitGroups } from "@corvane/playback/library";
import { type EngineProjectSnapshot, findTrack } from "@corvane/project-ops";
import { isUserPresetId, type TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";
import { type ClientToolEntry, defineClientTool, type ToolCallDescriptor, type ToolResults } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { resolveChatProjectId } from "../resolveChatProjectId.ts";
import { frozenMutationResult, mutationFailureResult, withResultData } from "../results/mutationResult.ts";
import type { ReceiptOutcome } from "../results/receiptNames.ts";
import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { EditDeviceValidationError } from "../results/toolError.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { noteEditedInstrument, refuseOtherInstrument } from "../runs/knownInstruments.ts";
import { throwIfToolCancelled } from "../toolCancellation.ts";
import { buildDeviceOperations, requireInstrumentTrack } from "./device/deviceEdits.ts";
import {
  GENERATED_ONE_SHOT_ACTION_PREFIX,
  ONE_SHOT_RESULT_DATA,
  runGenerateOneShot,
} from "./device/generatedOneShot.ts";
import { loadUserPresetSound, type ResolvedDeviceEdit, resolveAssignOperations } from "./device/resolveAssignments.ts";
import { type EditOptions, runProjectEdit } from "./runProjectEdit.ts";
import { waitWhileCurrent } from "./waitWhileCurrent.ts";

/**
 * This key selects the runner, and the result handlers and `recordAction` compare the variant's
 * kind with it, so they all have to use the same one.
 */
const WORKFLOW = "mutation-workflow";

const editDeviceToolResults: ToolResults<ReceiptOutcome | ToolResultEnvelope> = {
  canceled: (call, variant) =>
    withResultData(
      fullReceiptToolResults.canceled(call, variant) as ToolResultEnvelope,
      variant?.kind === WORKFLOW ? ONE_SHOT_RESULT_DATA : undefined,
    ),
  failed: (error, call, variant) =>
    variant?.kind === WORKFLOW ? oneShotFailure(error, call) : fullReceiptToolResults.failed(error, call, variant),
  staleFailure: "failed",
  // An outcome with a receipt comes from an ordinary edit and still has to be made into a result.
  // Otherwise it is a finished envelope and is passed on as it is.
  fromRun: (outcome, call, variant) =>
    "receipt" in outcome ? fullReceiptToolResults.fromRun!(outcome, call, variant) : outcome,
  fromReceipt(receipt, step) {
    if (!step.mutationAction?.startsWith(GENERATED_ONE_SHOT_ACTION_PREFIX)) {
      return fullReceiptToolResults.fromReceipt!(receipt, step);
    }
    // Takes apart what `recordAction` has put together: the prefix followed by "oscA" gives
    // "oscA".
    const oscillator = step.mutationAction.slice(GENERATED_ONE_SHOT_ACTION_PREFIX.length);
    // With the prefix but an unknown ending there is no result, so a wrong oscillator is never
    // reported.
    if (oscillator !== "oscA" && oscillator !== "oscB") return undefined;
    return frozenMutationResult(receipt, { data: { ...ONE_SHOT_RESULT_DATA, oscillator }, includeChanges: false });
  },
};

const oneShotFailure = (error: unknown, { runId, stepId }: ToolCallDescriptor): ToolResultEnvelope =>
  withResultData(mutationFailureResult(error, { runId, stepId }), ONE_SHOT_RESULT_DATA);

export const editDeviceToolEntry: ClientToolEntry = defineClientTool<ReceiptOutcome | ToolResultEnvelope>({
  tool: "edit_device",
  run: {
    mutation: (input, context) => runEditDevice(input ?? {}, context.port, context),
    [WORKFLOW]: (input, context) => {
      const { port, projectId: ownProjectId, callId: invocationId, isCurrent, commit } = context;
      // The id in the snapshot comes first, and the one from the context steps in only when that
      // is empty.
      const projectId = port.getSnapshot().projectId || resolveChatProjectId(ownProjectId);
      if (!projectId) throw new Error("Project context is unavailable");
      const invocation = { projectId, port, invocationId, isCurrent, commit };
      return runGenerateOneShot(input as EditDeviceWorkflowInput, invocation, context);
    },
  },
  results: editDeviceToolResults,
  // The oscillator is stored in the action itself, because `fromReceipt` gets no input from which
  // it could read it. A change to this format has to be made there too.
  recordAction: ({ kind }, input) =>
    kind === WORKFLOW
      ? GENERATED_ONE_SHOT_ACTION_PREFIX + (input as EditDeviceWorkflowInput).workflow.oscillator
      : undefined,
});

interface EditDeviceOptions extends EditOptions {
  readonly clientContext?: unknown;
  readonly runId?: string;
  readonly answerId: string;
}

/**
 * What was loaded for the edits. It outlives a single build, so that building again needs no
 * second download.
 */
interface Prepared {
  readonly edits: readonly ResolvedDeviceEdit[];
  readonly userPresetSound?: TrackInstrumentSourceUpdate;
}

export async function runEditDevice(input: unknown, port: ProjectToolPort, options: EditDeviceOptions) {
  const parsed = editDeviceInputSchema.parse(input);
  // The schema accepts both forms of input, but this function can only carry out a list of
  // operations.
  if ("workflow" in parsed) {
    throw new EditDeviceValidationError("Generated one-shot workflows must use the workflow executor", "INVALID_INPUT");
  }
  const { trackId, operations } = parsed;
  const { clientContext, runId, isCurrent = () => true } = options;
  const prepare = (before: EngineProjectSnapshot) =>
    waitWhileCurrent(isCurrent, async (signal): Promise<Prepared> => {
      const edits = await resolveAssignOperations(operations, { clientContext, isCurrent, signal });
      // Of several assignments the last one counts, since it decides which preset the track ends
      // up with.
      const assigned = edits.findLast((edit) => edit.op === "assign");
      const isCleared = edits.some(({ op }) => op === "clear_patch");
      // Clearing a patch without assigning anything goes back to the preset the track has now, so
      // that one's sound may be needed. With neither edit, `presetId` is undefined and nothing is
      // loaded.
      const { presetId } = assigned ?? (isCleared ? requireInstrumentTrack(before, trackId) : {});
      if (!isUserPresetId(presetId)) return { edits };
      // The call may have been cancelled while the assignments were being resolved. Checking here
      // keeps it from starting another load.
      throwIfToolCancelled(isCurrent);
      return { edits, userPresetSound: await loadUserPresetSound(presetId, before.projectId) };
    });

  // A download takes a while. If the project has changed meanwhile, the edits are made anew, for the project as it is then.
  let prepared: Prepared | undefined;
  const build = async (before: EngineProjectSnapshot) => {
    // Stands outside the cached part on purpose: when the edits are built again, the track may
    // hold another instrument than the first time.
    refuseOtherInstrument(options, requireInstrumentTrack(before, trackId));
    // If loading fails, `prepared` stays unset, so a later build would try again instead of going
    // on with half of it.
    prepared ??= await prepare(before);
    return buildDeviceOperations(before, trackId, prepared.edits, prepared.userPresetSound);
  };
  return runProjectEdit(port, options, build, (receipt, after, before) => {
    noteEditedInstrument(runId, receipt.revert.afterSnapshots.tracks[trackId]);
    const isAssigned = operations.some(({ op }) => op === "assign");
    // Spreading `undefined` or `false` adds no fields, so the result mentions pads only when there
    // is something to tell.
    return { ...clearedDrumPads(trackId, after, before), ...(isAssigned && padsOfKit(trackId, after)) };
  });
}

/** A note without a pad sounds the nearest one: a cowbell would be a ride cymbal, and a clap a snare. */
function padsOfKit(trackId: string, after: EngineProjectSnapshot) {
  const track = findTrack(after, trackId);
  const noteMap = track && drumKitGroups(track);
  return noteMap && { noteMap };
}

/** Samples that the user had put on pads, and that are gone with the kit. */
function clearedDrumPads(trackId: string, after: EngineProjectSnapshot, before: EngineProjectSnapshot) {
  const track = findTrack(after, trackId);
  if (!track) return undefined;
  // Compares by note and not by sample. With pads on 36 and 38 before and on 36 after, 38 is
  // reported, while a new sample on 36 isn't.
  const kept = new Set(listDrumPads(track.instrumentSource).map(({ midiNote }) => midiNote));
  const cleared = listDrumPads(findTrack(before, trackId)?.instrumentSource)
    .filter(({ midiNote }) => !kept.has(midiNote))
    .map(({ midiNote, label }) => ({ midiNote, label }));
  // Gives `undefined` instead of an empty list, so that the field is left out of the result.
  return cleared.length > 0 ? { clearedDrumPads: cleared } : undefined;
}

/*
 * Checks a list of edits to one track's effects and turns each into a project operation. The check
 * follows the order of effects through the list, so an edit may refer to an effect that an earlier
 * one adds, but not to one already removed. The operations are then tried out on the snapshot
 * before they are handed to `runProjectEdit`.
 */
import { type EditEffectChainOperation, editEffectChainInputSchema } from "@corvane/agent-contracts";
import { ADD_EFFECT_OPTIONS } from "@corvane/editors/effects";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  findTrack,
  type ProjectOperation,
} from "@corvane/project-ops";
import {
  disabledTrackEffectKindMessage,
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  pickDefined,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { defineClientTool } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { EditEffectChainValidationError } from "../results/toolError.ts";
import { withEffectNames } from "./names/effectNames.ts";
import { type EditOptions, runProjectEdit, tellReceiptAlone } from "./runProjectEdit.ts";

export const editEffectChainToolEntry = defineClientTool({
  tool: "edit_effect_chain",
  run: (input, context) => runEditEffectChain(input, context.port, context),
  results: fullReceiptToolResults,
});

export async function runEditEffectChain(input: unknown, port: ProjectToolPort, options: EditOptions) {
  const { trackId, operations: edits } = editEffectChainInputSchema.parse(withEffectNames(input));
  const build = (before: EngineProjectSnapshot) => {
    // Comes before the trial below, so that a misfit is refused in this tool's own words, with the
    // effect named.
    validateEffectChainEdits(before, trackId, edits);
    const operations = edits.map((edit) => effectChainEditToOperation(trackId, edit));
    // The outcome is dropped. The call is here for its errors: operations that can't be applied
    // together are refused while building.
    applyProjectOperations(before, operations);
    return operations;
  };
  return runProjectEdit(port, options, build, tellReceiptAlone);
}

const OPERATION_TYPES = {
  add: "effect.add",
  remove: "effect.remove",
  reorder: "effect.reorder",
  set_bypass: "effect.setBypass",
  set_route: "effect.setRoute",
  apply_preset: "effect.applyPreset",
  set_params: "effect.setParams",
} as const satisfies Record<EditEffectChainOperation["op"], ProjectOperation["type"]>;

function effectChainEditToOperation(trackId: string, edit: EditEffectChainOperation): ProjectOperation {
  // Only an added effect gets starting parameters. For the other edits the fields go on as given.
  const { op, ...fields } = edit.op === "add" ? { ...edit, params: firstParams(edit) } : edit;
  return { type: OPERATION_TYPES[op], trackId, ...pickDefined(fields) } as ProjectOperation;
}

/** Those of a click on the effect in the rack: without any, most effects pass the sound on as it is. */
function firstParams({ kind, presetId, params }: Extract<EditEffectChainOperation, { op: "add" }>) {
  const option = presetId === undefined && ADD_EFFECT_OPTIONS.find(({ key }) => key === kind);
  // Given parameters win over the defaults: defaults of a = 1 and b = 2 with a given b = 5 make a
  // = 1 and b = 5. With a preset no defaults are mixed in, as they would compete with its values.
  return option ? { ...option.update[kind], ...params } : params;
}

/** Refuses the first edit that doesn't fit the track's effects as the edits before it leave them. */
export function validateEffectChainEdits(
  project: EngineProjectSnapshot,
  trackId: string,
  edits: readonly EditEffectChainOperation[],
): void {
  const track = findTrack(project, trackId);
  if (!track) throw new EditEffectChainValidationError(`Track not found: ${trackId}`, "ENTITY_NOT_FOUND");
  // Typed as unknown because the stored value isn't taken for granted: anything but an array
  // counts as a track without effects.
  const stored: unknown = track.effects?.insertOrder;
  let order: readonly TrackEffectKind[] = Array.isArray(stored) ? stored : [];

  for (const edit of edits) {
    switch (edit.op) {
      case "add":
        order = withAddedEffect(order, edit);
        break;
      case "remove": {
        // Unlike the default case, this doesn't ask whether the kind is enabled, so a disabled
        // effect can still be taken off the track.
        const removed = requireInstalledEffect(order, edit.effectInstanceId);
        order = order.filter((kind) => kind !== removed);
        break;
      }
      case "reorder":
        order = reorderedEffects(order, edit.effectInstanceIds);
        break;
      // The remaining edits change an effect but not its place, so `order` stays as it is.
      default:
        requireEnabled(requireInstalledEffect(order, edit.effectInstanceId));
    }
  }
}

/**
 * Without an id the one that belongs to the kind is used, and without an index the effect goes to
 * the end of the chain as earlier edits have left it.
 */
function withAddedEffect(
  order: readonly TrackEffectKind[],
  {
    kind,
    effectInstanceId: id = effectInstanceIdForKind(kind),
    index = order.length,
  }: Extract<EditEffectChainOperation, { op: "add" }>,
): readonly TrackEffectKind[] {
  requireEnabled(kind);
  if (effectKindFromInstanceId(id) !== kind) {
    refuse(`effectInstanceId "${id}" must match kind "${kind}" under the flat unique-kind model`);
  }
  if (order.includes(kind)) {
    refuse(
      `Effect kind "${kind}" already exists on track (flat unique-kind model forbids same-kind instances); change it with set_params or apply_preset`,
    );
  }
  // An index equal to the length is allowed and appends: with two effects, 0, 1 and 2 are valid
  // and 3 is refused.
  if (!Number.isInteger(index) || index < 0 || index > order.length) refuse(`Invalid effect insert index ${index}`);
  // Makes a new array, since `order` may still be the one stored in the project snapshot.
  return order.toSpliced(index, 0, kind);
}

function reorderedEffects(order: readonly TrackEffectKind[], ids: readonly string[]): readonly TrackEffectKind[] {
  const kinds = new Set<TrackEffectKind>();
  for (const id of ids) {
    const kind = requireInstalledEffect(order, id);
    if (kinds.has(kind)) refuse(`Duplicate effect instance id "${id}" in reorder`);
    kinds.add(kind);
  }
  // The loop has made sure that the kinds are installed and distinct, so an equal count proves
  // that none is missing. With three effects installed and two ids given, 2 differs from 3 and the
  // edit is refused.
  if (kinds.size !== order.length) {
    refuse("effect.reorder must include every currently installed effect instance exactly once");
  }
  // A set keeps the order in which its entries were added, so this is the order of the given ids.
  return [...kinds];
}

function requireInstalledEffect(order: readonly TrackEffectKind[], id: string): TrackEffectKind {
  const kind =
    effectKindFromInstanceId(id) ??
    refuse(`Unknown effect instance id "${id}" (expected a TrackEffectKind under the flat model)`);
  return order.includes(kind) ? kind : refuse(`Effect instance "${id}" is not installed on the track`);
}

function requireEnabled(kind: TrackEffectKind): void {
  // The message doubles as the answer: a kind without one is enabled.
  const reason = disabledTrackEffectKindMessage(kind);
  if (reason) refuse(reason);
}

function refuse(message: string): never {
  throw new EditEffectChainValidationError(message);
}

import { metersEquivalent, parseMeterInfo } from "@corvane/midi-shared";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  type HistoryStepBasis,
  indexById,
  type ProjectOperation,
} from "@corvane/project-ops";
import { normalizeHistoryMeter, reencodeNotes } from "./historyMeter.ts";
import {
  type HistoryDirection,
  type HistoryRestoreOptions,
  type HistoryRestorePlan,
  planHistoryRestore,
} from "./planHistoryRestore.ts";

/** The operations that undo or redo a step, with every clip's notes in the meter that the project then has. */
export function planStepRestore(
  step: HistoryStepBasis,
  direction: HistoryDirection,
  live: EngineProjectSnapshot,
  asked: Pick<HistoryRestoreOptions, "defaults" | "mayAddTracks" | "formerClips"> = {},
): HistoryRestorePlan {
  const options = { ...asked, meterOf: normalizeHistoryMeter, mayNumberNames: true };
  const plan = planHistoryRestore(step, direction, live, options);
  const [from, to] = direction === "undo" ? [step.after, step.before] : [step.before, step.after];
  return relabelUnrestoredClips(relabelCreatedClips(plan), live, from.clips, to.clips);
}

/** Clips come back with their notes as the step knew them. */
function relabelCreatedClips(plan: HistoryRestorePlan): HistoryRestorePlan {
  const { textMeter, finalMeter } = plan;
  if (textMeter === undefined || finalMeter === undefined || areEquivalent(textMeter, finalMeter)) return plan;
  const ops = plan.ops.map((op): ProjectOperation => {
    if (op.type !== "clip.create" || !op.clip.ravoscript) return op;
    return { ...op, clip: { ...op.clip, ravoscript: reencodeNotes(op.clip.ravoscript, textMeter, finalMeter) } };
  });
  return { ...plan, ops };
}

/** Clips that the plan leaves alone keep their notes where they are when it changes the meter. */
function relabelUnrestoredClips(
  plan: HistoryRestorePlan,
  live: EngineProjectSnapshot,
  left: EntitySnapshots["clips"],
  found: EntitySnapshots["clips"],
): HistoryRestorePlan {
  const liveMeter = normalizeHistoryMeter(live.project.timeSignature);
  const meter = writtenMeter(plan.ops);
  if (meter === undefined || areEquivalent(meter, liveMeter)) return plan;

  const written = new Set(
    plan.ops.map((op) => (op.type === "clip.update" && op.patch.ravoscript !== undefined ? op.clipId : undefined)),
  );
  // In a long song, this takes longer than the rest.
  if (live.clips.every(({ id }) => written.has(id))) return plan;
  const clips = indexById(live.clips);
  // Asked of the engine, for a clip can also go with its track, or leave it before.
  const { snapshot } = applyProjectOperations(live, plan.ops, { guardPolicy: "latest" });
  const relabelled = snapshot.clips
    .filter(({ id }) => clips.has(id) && !written.has(id))
    .flatMap(({ id, version, ravoscript }): ProjectOperation[] => {
      const inNewMeter = reencodeNotes(ravoscript, liveMeter, meter);
      if (inNewMeter === ravoscript) return [];
      // What the step left in the one meter can be the very text that it found in the other. It is written all the same:
      // so the clip belongs to the undo, which is to be taken back as exactly. A clip that the step made wasn't found.
      const isAsFound =
        meter === plan.textMeter && [left, found].every((clips) => clips[id]?.ravoscript === ravoscript);
      const patch = { ravoscript: isAsFound ? ravoscript : inNewMeter, expectedVersion: version };
      return [{ type: "clip.update", clipId: id, patch }];
    });
  return { ...plan, ops: [...plan.ops, ...relabelled] };
}

/** The meter that the operations bring, if they bring one. */
function writtenMeter(operations: readonly ProjectOperation[]): string | undefined {
  const update = operations.find((op) => op.type === "project.update" && op.updates.timeSignature !== undefined);
  return update?.type === "project.update" ? normalizeHistoryMeter(update.updates.timeSignature) : undefined;
}

function areEquivalent(meter: string, other: string): boolean {
  return metersEquivalent(parseMeterInfo(meter), parseMeterInfo(other));
}

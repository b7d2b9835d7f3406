/*
 * Takes changes to a track's effects from preview to the operations that are written. Updates are
 * merged into the captured rack for preview and playback. On commit the order of the chain is
 * settled first, from the captured, the changed and the current one, and then the settings of each
 * effect in that order. Lanes of effects that drop out are deleted ahead of the other steps.
 */
import { buildTrackRestoreOps, carryChange, type ProjectOperation, type TrackRecord } from "@corvane/project-ops";
import {
  combineTrackEffectsUpdates,
  effectKindFromInstanceId,
  type InstalledTrackEffects,
  mergeTrackEffects,
  normalizeInsertOrder,
  resolveEffectKindAtSlot,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import type { ProjectEntities } from "../../../appState/projectView.ts";
import { hasSameItems } from "../listedEntities.ts";
import { NOTHING_TO_WRITE, type ParameterChange, type ParameterDomainAdapter } from "./parameterDomain.ts";

export const effectParameters: ParameterDomainAdapter<"effect"> = {
  label: "Effect",
  captureDurable: (track) => mergeTrackEffects(track?.effects),
  mergePreview: combineTrackEffectsUpdates,
  applyUpdates: mergeTrackEffects,
  planCommit(track, change, { automationLanes }) {
    const effects = effectsWithChange(track.effects, change);
    // The steps from the one rack to the other, as undo takes them: they lead there exactly.
    const steps = buildTrackRestoreOps({ ...track, effects }, track);
    if (!steps.supported || steps.ops.length === 0) return NOTHING_TO_WRITE;
    return { ops: [...removedEffectLaneDeletes(track, effects, automationLanes), ...steps.ops], fields: { effects } };
  },
  play: (runtime, trackId, value, generation) => runtime.applyEffectRuntime(trackId, value, generation),
};

function effectsWithChange(
  now: TrackRecord["effects"],
  { before, value }: ParameterChange<InstalledTrackEffects>,
): NonNullable<TrackRecord["effects"]> {
  const installed = normalizeInsertOrder(now?.insertOrder);
  const insertOrder = orderWithChange(before.insertOrder, value.insertOrder, installed);
  const effects = insertOrder.map((kind) => {
    const isNew = !installed.includes(kind);
    // An effect that was just added has no current settings to carry a change onto, so it is taken
    // whole.
    return [kind, isNew ? value[kind] : carryChange<object | undefined>(before[kind], value[kind], now?.[kind])];
  });
  // An effect that was taken out is only missing from insertOrder: its entry in now is still
  // copied along.
  return { ...now, ...Object.fromEntries(effects), insertOrder };
}

/** The store refuses to take an effect away from under its automation: that goes first. */
function removedEffectLaneDeletes(
  { id, effects: now }: TrackRecord,
  effects: TrackRecord["effects"],
  lanes: ProjectEntities["automationLanes"],
): ProjectOperation[] {
  const installed = normalizeInsertOrder(now?.insertOrder);
  const kept = normalizeInsertOrder(effects?.insertOrder);
  return Array.from(lanes.values()).flatMap(({ id: laneId, target }) => {
    if ((target.kind !== "effect" && target.kind !== "effectInstance") || target.trackId !== id) return [];
    // A slot is a place in the chain, so it is looked up in the order before the change. Once A
    // has left [A, B], the places no longer match.
    const kind =
      target.kind === "effect"
        ? resolveEffectKindAtSlot(installed, target.slot)
        : effectKindFromInstanceId(target.effectInstanceId);
    const isRemoved = kind && installed.includes(kind) && !kept.includes(kind);
    return isRemoved ? [{ type: "automation.lane.delete", laneId }] : [];
  });
}

type Order = readonly TrackEffectKind[];

/** The chain as it is by now, with what was added to it, taken out of it and moved in it. */
function orderWithChange(before: Order, mine: Order, theirs: Order): Order {
  if (hasSameItems(before, mine)) return theirs;
  if (hasSameItems(before, theirs)) return mine;
  // What this change took out goes, and what was added elsewhere since the capture stays.
  const kept = theirs.filter((kind) => mine.includes(kind) || !before.includes(kind));
  const moved = mine.filter((kind) => kept.includes(kind));
  const added = mine.filter((kind) => !before.includes(kind) && !kept.includes(kind));
  // Moved effects fill the places of the shared ones, and the others stay put. With before [A, B,
  // C], mine [C, A, D] and theirs [A, B, C, E], kept is [A, C, E], moved is [C, A], and the result
  // is [C, A, E, D].
  return [...kept.map((kind) => (mine.includes(kind) ? moved.shift()! : kind)), ...added];
}

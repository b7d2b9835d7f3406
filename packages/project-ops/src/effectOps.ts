/*
 * Carries out effect operations on the working snapshot: each builds a new effects object for the
 * track and hands it to `storeChangedTrack`. Those that change the order first convert lanes that
 * name an effect by slot, then check that no lane loses its effect, and only then store. Those
 * that change a single effect go through `changeEffect`, which needs it to be installed and keeps
 * the order. A track has one effect of a kind at most, so an instance id leads to a kind, the key
 * of its settings. A refusal may come after lanes were converted, so the caller has to drop the
 * working snapshot.
 */
import {
  DEFAULT_TRACK_EFFECTS,
  effectKindFromInstanceId,
  normalizeEffectParams,
  normalizeTrackEffects,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import {
  currentInsertOrder,
  type EffectRecord,
  effectParamsErrorMessage,
  projectEffectAddUpdate,
  reduceEffectApplyPreset,
} from "./effectTrackProjection.ts";
import { ProjectOpError } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import {
  type assertTrackUpdateDoesNotOrphanEffectAutomation,
  migrateLegacySlotAutomationBeforeTopology,
} from "./trackAutomation.ts";
import { requireTrack, storeChangedTrack } from "./trackChange.ts";
import type { BatchIds, WorkingSnapshot } from "./workingSnapshot.ts";

type OrphanCheck = typeof assertTrackUpdateDoesNotOrphanEffectAutomation;

export function applyEffectAdd(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.add">,
  ids: BatchIds,
  assertNoOrphans: OrphanCheck,
): void {
  // Comes while slots still mean what they did: with a delay put before filter and eq, slot 1
  // would turn from the eq to the filter.
  migrateLegacySlotAutomationBeforeTopology(snapshot, op.trackId, ids.affectedAutomationLaneIds);
  const track = requireTrack(snapshot, op.trackId);
  const params = op.params && requireEffectParams(op.kind, op.params);
  const effects = { ...track.effects, ...projectEffectAddUpdate({ ...op, params }, currentInsertOrder(track)) };
  assertNoOrphans(snapshot, track.id, effects);
  // Only the new effect is taken from the normalized ones: a filter added with a q of 20 gets 12,
  // while the others stay as they are stored.
  const inRange = normalizeTrackEffects(effects)[op.kind];
  storeChangedTrack(snapshot, { ...track, effects: { ...effects, [op.kind]: inRange } }, ids);
}

export function applyEffectRemove(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.remove">,
  ids: BatchIds,
  assertNoOrphans: OrphanCheck,
): void {
  migrateLegacySlotAutomationBeforeTopology(snapshot, op.trackId, ids.affectedAutomationLaneIds);
  const { track, kind, insertOrder } = requireInstalledEffect(snapshot, op);
  // The entry is overwritten and not left out, as the spread would bring the old settings back.
  const effects = {
    ...track.effects,
    insertOrder: insertOrder.filter((other) => other !== kind),
    [kind]: { enabled: false },
  };
  assertNoOrphans(snapshot, track.id, effects);
  storeChangedTrack(snapshot, { ...track, effects }, ids);
}

export function applyEffectReorder(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.reorder">,
  ids: BatchIds,
  assertNoOrphans: OrphanCheck,
): void {
  migrateLegacySlotAutomationBeforeTopology(snapshot, op.trackId, ids.affectedAutomationLaneIds);
  const track = requireTrack(snapshot, op.trackId);
  const current = currentInsertOrder(track);
  const insertOrder = op.effectInstanceIds.map(resolveEffectKind);
  if (insertOrder.length !== current.length) {
    throw new ProjectOpError("effect.reorder must include exactly the installed effect instances", "22023");
  }
  // With equal lengths, finding each current kind proves a permutation, provided that the current
  // order has no kind twice. Against filter and eq, a request for eq, eq has the right length but
  // lacks the filter.
  if (!current.every((kind) => insertOrder.includes(kind))) {
    throw new ProjectOpError("effect.reorder must be a permutation of the current insertOrder", "22023");
  }
  const effects = { ...track.effects, insertOrder };
  assertNoOrphans(snapshot, track.id, effects);
  storeChangedTrack(snapshot, { ...track, effects }, ids);
}

export function applyEffectSetBypass(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setBypass">,
  ids: BatchIds,
): void {
  changeEffect(snapshot, op, ids, (_, current) => ({ ...current, enabled: !op.bypassed }));
}

export function applyEffectSetRoute(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setRoute">,
  ids: BatchIds,
): void {
  // Looked up here only for the order of refusals: a missing track is reported before a wrong
  // kind.
  requireTrack(snapshot, op.trackId);
  const kind = resolveEffectKind(op.effectInstanceId);
  if (!Object.hasOwn(DEFAULT_TRACK_EFFECTS[kind], "route")) {
    throw new ProjectOpError(`setRoute is only valid for chorus/delay/reverb (got ${kind})`, "22023");
  }
  changeEffect(snapshot, op, ids, (_, current) => ({ ...current, route: op.route }));
}

export function applyEffectApplyPreset(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.applyPreset">,
  ids: BatchIds,
): void {
  changeEffect(snapshot, op, ids, (kind, current) => reduceEffectApplyPreset(kind, current, op.presetId));
}

export function applyEffectSetParams(
  snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setParams">,
  ids: BatchIds,
): void {
  // Given parameters go over the present ones, and the rest stay. Unlike in `applyEffectAdd`, a q
  // of 20 is stored as 20.
  changeEffect(snapshot, op, ids, (kind, current) => ({
    ...current,
    ...requireEffectParams(kind, op.params),
  }));
}

interface EffectAddress {
  readonly trackId: string;
  readonly effectInstanceId: string;
}

function changeEffect(
  snapshot: WorkingSnapshot,
  address: EffectAddress,
  ids: BatchIds,
  change: (kind: TrackEffectKind, current: EffectRecord) => EffectRecord,
): void {
  const { track, kind, insertOrder } = requireInstalledEffect(snapshot, address);
  // An installed effect may have no settings yet; `change` then starts from an empty record, so
  // bypassing such an eq stores just `enabled: false`. The result replaces the entry, so `change`
  // has to carry over what should stay.
  const changed = change(kind, track.effects?.[kind] ?? {});
  storeChangedTrack(snapshot, { ...track, effects: { ...track.effects, insertOrder, [kind]: changed } }, ids);
}

function requireInstalledEffect(snapshot: EngineProjectSnapshot, { trackId, effectInstanceId }: EffectAddress) {
  const track = requireTrack(snapshot, trackId);
  const kind = resolveEffectKind(effectInstanceId);
  const insertOrder = currentInsertOrder(track);
  // The order decides, not the settings, for a removed effect leaves an entry behind.
  if (insertOrder.includes(kind)) return { track, kind, insertOrder };
  throw new ProjectOpError(`Effect "${kind}" is not installed on track`, "P0001");
}

export function resolveEffectKind(effectInstanceId: string): TrackEffectKind {
  const kind = effectKindFromInstanceId(effectInstanceId);
  if (!kind) throw new ProjectOpError(`Unknown effect instance id "${effectInstanceId}"`, "22023");
  return kind;
}

function requireEffectParams(kind: TrackEffectKind, params: EffectRecord): EffectRecord {
  try {
    return normalizeEffectParams(kind, params);
  } catch (error) {
    // A failure of the normalizer becomes the same kind of error as the other refusals, so callers
    // need to know only one.
    throw new ProjectOpError(effectParamsErrorMessage(kind, error), "22023");
  }
}

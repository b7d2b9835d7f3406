import type { OperationMetadata } from "@corvane/agent";
import {
  carryOrder,
  currentInsertOrder,
  type EngineProjectSnapshot,
  findTrack,
  type ProjectOperation,
  resolveEffectKind,
  valuesEqual,
} from "@corvane/project-ops";
import { DEFAULT_TRACK_EFFECTS, effectInstanceIdForKind, type TrackEffectKind } from "@corvane/sound-catalog";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { leaveTrack } from "./idleOperation.ts";

/**
 * The operations for the effects that a track has by now: an order holds for those that are there, with new ones in their places,
 * and an effect that others have added as well isn't added again, but takes over what was set of it here.
 */
export function fitEffects(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): readonly ProjectOperation[] {
  const first = ops.find(
    (op) => op.type === "effect.add" || op.type === "effect.remove" || op.type === "effect.reorder",
  );
  if (!first) return ops;
  const chains = new Map(live.tracks.map((track) => [track.id, currentInsertOrder(track)]));
  const made = readLocalMutationReceipt(metadata)?.revert.afterSnapshots.tracks ?? {};
  const standing = new Set<string>();
  const fitting = ops.flatMap((op): readonly ProjectOperation[] => {
    const chain = "trackId" in op ? chains.get(op.trackId ?? "") : undefined;
    if (!chain) return [op];
    switch (op.type) {
      case "effect.add": {
        if (chain.includes(op.kind)) {
          standing.add(`${op.trackId} ${op.kind}`);
          return settingsOf(op);
        }
        const track = op.index === undefined ? undefined : made[op.trackId];
        const recorded = track
          ? currentInsertOrder(track).filter((kind) => kind === op.kind || chain.includes(kind))
          : [];
        const others = recorded.filter((kind) => kind !== op.kind);
        const place = carryOrder(others, recorded, chain).indexOf(op.kind);
        const index = place >= 0 ? place : Math.min(op.index ?? chain.length, chain.length);
        chain.splice(index, 0, op.kind);
        return [op.index === undefined ? op : { ...op, index }];
      }
      case "effect.setRoute": {
        const kind = resolveEffectKind(op.effectInstanceId);
        return standing.has(`${op.trackId} ${kind}`) && op.route === defaultsOf(kind).route ? [] : [op];
      }
      case "effect.remove": {
        const index = chain.indexOf(resolveEffectKind(op.effectInstanceId));
        if (index >= 0) chain.splice(index, 1);
        return index >= 0 ? [op] : [];
      }
      case "effect.reorder": {
        const wanted = op.effectInstanceIds.map(resolveEffectKind).filter((kind) => chain.includes(kind));
        const known = chain.filter((kind) => wanted.includes(kind));
        chain.splice(0, chain.length, ...carryOrder(known, [...new Set(wanted)], chain));
        return chain.length > 0 ? [{ ...op, effectInstanceIds: chain.map(effectInstanceIdForKind) }] : [];
      }
      default:
        return [op];
    }
  });
  return fitting.length > 0 ? fitting : [leaveTrack(first.trackId)];
}

/** Whether an effect goes to a place in a chain that others have changed, or goes with what they have set of it. */
export function mustPlaceEffects(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): boolean {
  return ops.some((op) => {
    if (op.type === "effect.remove" || op.type === "effect.applyPreset" || op.type === "effect.setParams") {
      return findTrack(before, op.trackId)?.effects !== findTrack(after, op.trackId)?.effects;
    }
    if (op.type !== "effect.add" || op.index === undefined) return false;
    const [earlier, later] = [before, after].map((snapshot) => findTrack(snapshot, op.trackId));
    return earlier && later && !valuesEqual(currentInsertOrder(earlier), currentInsertOrder(later));
  });
}

type Settings = Readonly<Record<string, unknown>>;

const defaultsOf = (kind: TrackEffectKind): Settings => DEFAULT_TRACK_EFFECTS[kind];

/** A new effect comes with all its settings: those that nobody chose must not set back what others have set. */
function settingsOf(op: Extract<ProjectOperation, { type: "effect.add" }>): readonly ProjectOperation[] {
  const { trackId, kind, presetId } = op;
  const defaults = defaultsOf(kind);
  const chosen = Object.entries(op.params ?? {}).filter(([name, value]) => !valuesEqual(value, defaults[name]));
  const address = { trackId, effectInstanceId: effectInstanceIdForKind(kind) };
  return [
    ...(presetId === undefined ? [] : [{ type: "effect.applyPreset", ...address, presetId } as const]),
    ...(chosen.length > 0
      ? [{ type: "effect.setParams", ...address, params: Object.fromEntries(chosen) } as const]
      : []),
  ];
}

import type { EffectDescriptor } from "@corvane/agent";
import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import { buildTrackEffectDescriptors, ENGINE_EFFECT_SLOTS } from "../../host/index.ts";

/** Which of the tracks' effects the engine runs. */
export interface EngineEffectOptions {
  /** "budgeted" leaves out those that work in time, "dry" all of them. */
  readonly effectMode?: "full" | "budgeted" | "dry";
  readonly sharedTimeEffects?: boolean;
}

/** What is in each slot of a track; the slots behind them are empty. */
export function engineEffectDescriptors(
  effects: DeepReadonly<TrackEffects>,
  tempoBpm: number | undefined,
  { effectMode = "full", sharedTimeEffects }: EngineEffectOptions,
): readonly EffectDescriptor[] {
  if (effectMode === "dry") return [];
  const budgeted = effectMode === "budgeted";
  const descriptors = buildTrackEffectDescriptors(effects as TrackEffects, { budgeted, sharedTimeEffects, tempoBpm });
  return descriptors.slice(0, ENGINE_EFFECT_SLOTS);
}

type Slot = EffectDescriptor | null | undefined;

/**
 * Tells whether a slot holds the same effect: all else about it, the engine changes while it plays. Null for an empty
 * slot.
 */
export const effectIdentity = (effect: Slot): string | null =>
  effect ? `${effect.kind}:${"route" in effect && effect.route === "send" ? "send" : "insert"}` : null;

export function isSameEffect(one: Slot, other: Slot): boolean {
  if (!one || !other) return !one && !other;
  const fields = Object.entries(one);
  const others = new Map(Object.entries(other));
  return fields.length === others.size && fields.every(([name, value]) => Object.is(value, others.get(name)));
}

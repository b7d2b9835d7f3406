import { z } from "zod";
import { EFFECT_INSTANCE_STABLE_ID_PATTERN, type TrackEffectKind } from "../effects/effectKinds.ts";
import { resolveEffectKindAtSlot } from "../effects/insertOrder.ts";

export const AUTOMATION_LANE_STABLE_ID_PATTERN = EFFECT_INSTANCE_STABLE_ID_PATTERN;

export const stableIdSchema = z.string().regex(AUTOMATION_LANE_STABLE_ID_PATTERN);

const slot = z.int().min(0).max(7);
const param = z.string().min(1);

/** The one parameter that a lane moves. */
export const automationTargetSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("master"), param: z.literal("gain") }),
  z.object({ kind: z.literal("track"), trackId: stableIdSchema, param: z.enum(["volume", "pan"]) }),
  // How older projects name an effect: by its place in the chain, which changes when the chain does.
  z.object({ kind: z.literal("effect"), trackId: stableIdSchema, slot, param }),
  z.object({
    kind: z.literal("effectInstance"),
    trackId: stableIdSchema,
    effectInstanceId: stableIdSchema,
    param,
    slot: slot.optional(),
  }),
  z.object({ kind: z.literal("instrument"), trackId: stableIdSchema, param }),
  z.object({ kind: z.literal("midi"), trackId: stableIdSchema, controller: z.int().min(0).max(127) }),
]);

export type AutomationTarget = z.infer<typeof automationTargetSchema>;

/**
 * The same for two targets that address the same parameter. An effect named by its slot and the same effect named by
 * its instance get different keys: migrate the former first.
 */
export function automationTargetIdentityKey(target: AutomationTarget): string {
  switch (target.kind) {
    case "master":
      return `master:${target.param}`;
    case "effect":
      return `effect:${target.trackId}:${target.slot}:${target.param}`;
    case "effectInstance":
      return `effectInstance:${target.trackId}:${target.effectInstanceId}:${target.param}`;
    case "midi":
      return `midi:${target.trackId}:${target.controller}`;
    default:
      return `${target.kind}:${target.trackId}:${target.param}`;
  }
}

/** Null when the target names no slot, or one that the chain doesn't have. */
export function migrateSlotEffectTargetToInstance(
  target: AutomationTarget,
  insertOrder: readonly TrackEffectKind[],
): Extract<AutomationTarget, { kind: "effectInstance" }> | null {
  if (target.kind !== "effect") return null;
  const effectInstanceId = resolveEffectKindAtSlot(insertOrder, target.slot);
  if (!effectInstanceId) return null;
  const { trackId, param, slot } = target;
  return { kind: "effectInstance", trackId, effectInstanceId, param, slot };
}

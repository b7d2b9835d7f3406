import { isRecord } from "@corvane/sound-catalog";
import { isFiniteNumber, isOneOf } from "../values.ts";

export const SIDECAR_OFFLINE_MAX_TAIL_SECONDS = 60;
export const SIDECAR_OFFLINE_DEFAULT_FIXED_TAIL_SECONDS = 1.75;

const TAIL_MODES = ["hard_cut", "fixed_tail", "effect_tail"] as const;

/** How much is rendered past the asked duration, for what still sounds then. */
export interface SidecarOfflineTailPolicy {
  /** A fixed tail when absent. "effect_tail" ends when the effects have died away. */
  mode?: (typeof TAIL_MODES)[number];
  fixedTailSeconds?: number;
  maxTailSeconds?: number;
  /** The song's own length, where the asked duration is longer. Quiet sound behind it may be left out as in a tail. */
  songSeconds?: number;
}

export function isSidecarOfflineTailPolicy(value: unknown): value is SidecarOfflineTailPolicy {
  return (
    isRecord(value) &&
    (value.mode === undefined || isOneOf(TAIL_MODES, value.mode)) &&
    (value.fixedTailSeconds === undefined || isFiniteNumber(value.fixedTailSeconds)) &&
    (value.maxTailSeconds === undefined || isFiniteNumber(value.maxTailSeconds)) &&
    (value.songSeconds === undefined || isFiniteNumber(value.songSeconds))
  );
}

/** The longest tail that the policy allows. It is never below 0, which would cut into the music. */
export function resolveSidecarOfflineTailDurationSeconds(policy: SidecarOfflineTailPolicy = {}): number {
  switch (policy.mode) {
    case "hard_cut":
      return 0;
    case "effect_tail":
      return maxTailSeconds(policy);
    default:
      return clampFixedTailSeconds(policy);
  }
}

export function clampFixedTailSeconds(policy: SidecarOfflineTailPolicy = {}): number {
  return Math.min(
    Math.max(policy.fixedTailSeconds ?? SIDECAR_OFFLINE_DEFAULT_FIXED_TAIL_SECONDS, 0),
    maxTailSeconds(policy),
  );
}

function maxTailSeconds({ maxTailSeconds = SIDECAR_OFFLINE_MAX_TAIL_SECONDS }: SidecarOfflineTailPolicy): number {
  return Math.max(maxTailSeconds, 0);
}

/** Fails when an analysis asks for a longer tail than any it gets. */
export function assertBoundedTailPolicy(policy: unknown): void {
  if (policy === undefined) return;
  if (!isSidecarOfflineTailPolicy(policy)) throw new Error("tailPolicy is malformed");
  for (const field of ["fixedTailSeconds", "maxTailSeconds"] as const) {
    const seconds = policy[field] ?? 0;
    if (seconds < 0 || seconds > SIDECAR_OFFLINE_MAX_TAIL_SECONDS) {
      throw new Error(`${field} must be between 0 and ${SIDECAR_OFFLINE_MAX_TAIL_SECONDS}`);
    }
  }
}

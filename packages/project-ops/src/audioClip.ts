import type { WorkingSnapshot } from "./workingSnapshot.ts";

/** The ids of the clips that lost their crossfade. */
export function reconcileAudioCrossfades(_snapshot: WorkingSnapshot): string[] {
  return [];
}

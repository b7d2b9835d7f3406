import { type ParameterRuntime, parameterRuntime } from "@corvane/page/project/read";
import type { InstrumentPlayer } from "./build/planRouting.ts";

/** The page's one player, as far as plans and controls need it. */
export interface SharedMultiTrackPlayer extends ParameterRuntime, InstrumentPlayer {
  /** Loads the track's instrument. */
  prepareTrack(trackId: string, presetId: string, options?: { readonly notifyLoadFailure?: boolean }): Promise<unknown>;
}

const SLOT = "__ravo_sharedMultiTrackPlayer__";
const slots = globalThis as { [SLOT]?: SharedMultiTrackPlayer | null };

/** Null before the engine is there. */
export const readSharedMultiTrackPlayer = (): SharedMultiTrackPlayer | null => slots[SLOT] ?? null;

/** From now on, the player hears what a hand on a control does. */
export function setSharedMultiTrackPlayer(player: SharedMultiTrackPlayer | null): void {
  slots[SLOT] = player;
  parameterRuntime.reset();
  if (player) parameterRuntime.bind(player);
}

/*
 * Follows the engine's readings of one track's compressor or limiter and gathers them into the
 * state that a display draws. Each look reads the track's diagnostics, replaces what isn't finite
 * and builds the next state from the last. Without a track, or while inactive, there is no step to
 * run and the state stays the initial one.
 */
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { useMemo } from "react";
import { getTrackEngineDiagnostics, hasSignal, NO_SIGNAL_LEVEL_DB } from "../../readings/engineReadings.ts";
import { useFollowedSignal } from "../feed/followSignal.ts";
import {
  advanceDynamicsMeter,
  type DynamicsMeterState,
  type DynamicsReading,
  INITIAL_METER_STATE,
} from "./dynamicsMeter.ts";

type ReadDynamics = (track: SidecarTrackDiagnostics | null | undefined) => DynamicsReading;

const readCompressor: ReadDynamics = (track) => reading(track?.compressorInputDb, track?.gainReductionDb);
const readLimiter: ReadDynamics = (track) => reading(track?.limiterInputDb, track?.limiterGainReductionDb);

/**
 * The compressor's display takes no input history, so none is gathered.
 */
export const useCompressorMeter = (trackId: string | null | undefined, isActive: boolean): DynamicsMeterState =>
  useDynamicsMeter(trackId, isActive, readCompressor, false);

export const useLimiterMeter = (trackId: string | null | undefined, isActive: boolean): DynamicsMeterState =>
  useDynamicsMeter(trackId, isActive, readLimiter, true);

/**
 * `read` must stay the same function from render to render, as the two above do: a new one makes a
 * new `advance`, and the meter begins again with empty histories.
 */
export function useDynamicsMeter(
  trackId: string | null | undefined,
  isActive: boolean,
  read: ReadDynamics,
  keepsInput: boolean,
): DynamicsMeterState {
  const advance = useMemo(() => {
    if (!trackId || !isActive) return null;
    return (state: DynamicsMeterState) => {
      const now = read(getTrackEngineDiagnostics(trackId));
      return advanceDynamicsMeter(state, now, hasSignal(now.inputDb, now.gainReductionDb), keepsInput);
    };
  }, [trackId, isActive, read, keepsInput]);
  return useFollowedSignal(INITIAL_METER_STATE, advance);
}

/**
 * A missing field arrives as undefined, becomes NaN by default and then falls back like any other
 * value that isn't finite. A negative reduction counts as 0.
 */
const reading = (inputDb = Number.NaN, reductionDb = Number.NaN): DynamicsReading => ({
  inputDb: Number.isFinite(inputDb) ? inputDb : NO_SIGNAL_LEVEL_DB,
  gainReductionDb: Number.isFinite(reductionDb) ? Math.max(0, reductionDb) : 0,
});

import { useState } from "react";
import type { EffectAnalyzerState } from "../feed/effectAnalyzer.ts";

/** Something that began to sound, and is still on its way through the effect. */
export interface Burst {
  readonly id: number;
  /** On the display's clock. */
  readonly startSeconds: number;
}

interface BurstState {
  readonly isLive: boolean;
  readonly onsetId: number;
  readonly lastId: number;
  readonly bursts: readonly Burst[];
}

const NO_BURSTS: BurstState = { isLive: false, onsetId: 0, lastId: 0, bursts: [] };

/** The newest bursts, at most `limit`: one for each onset while there is signal. */
export function useBursts(
  analyzer: Pick<EffectAnalyzerState, "live" | "onsetId">,
  seconds: number,
  limit: number,
): readonly Burst[] {
  const [state, setState] = useState(NO_BURSTS);
  const next = advanceBursts(state, analyzer, seconds, limit);
  if (next !== state) setState(next);
  return next.bursts;
}

export function advanceBursts(
  state: BurstState,
  { live, onsetId }: Pick<EffectAnalyzerState, "live" | "onsetId">,
  seconds: number,
  limit: number,
): BurstState {
  if (state.isLive === live && state.onsetId === onsetId) return state;
  if (!live) return { ...state, isLive: false, onsetId, bursts: [] };
  const lastId = state.lastId + 1;
  const bursts = [...state.bursts, { id: lastId, startSeconds: seconds }].slice(-limit);
  return { isLive: true, onsetId, lastId, bursts };
}

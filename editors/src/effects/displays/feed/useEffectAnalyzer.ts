import { useUserSetting } from "@corvane/page/settings";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { useMemo } from "react";
import { advanceEffectAnalyzer, type EffectAnalyzerState, INITIAL_ANALYZER_STATE } from "./effectAnalyzer.ts";
import { readEffectSpectrumBins } from "./effectSpectrum.ts";
import { useFollowedSignal } from "./followSignal.ts";

/** The signal of one effect. A bypassed one keeps its feed: the track still sounds. */
export function useEffectAnalyzer(
  trackId: string | null | undefined,
  _isEnabled: boolean,
  kind: TrackEffectKind = "spectrum",
  isActive = true,
): EffectAnalyzerState {
  const advance = useMemo(() => {
    if (!trackId || !isActive) return null;
    return (state: EffectAnalyzerState) => advanceEffectAnalyzer(state, readEffectSpectrumBins(trackId, kind));
  }, [trackId, kind, isActive]);
  return useFollowedSignal(INITIAL_ANALYZER_STATE, advance);
}

/** The same for a display that needs it for its background alone. `show` is the user's setting. */
export function useEffectSpectrumBackground(
  trackId: string | null | undefined,
  isEnabled: boolean,
  kind: TrackEffectKind,
): EffectAnalyzerState & { readonly show: boolean } {
  const show = useUserSetting("show_effect_spectrum_background");
  return { ...useEffectAnalyzer(trackId, isEnabled, kind, show), show };
}

import { EFFECT_KIND_NUMBERS, type SidecarTrackDiagnostics } from "@corvane/agent/audioEngine";
import type { Track } from "../track/track.ts";

/** With the spectra of its effects when someone looks at the track. */
export function describeTrack(track: Track, isFocused: boolean): SidecarTrackDiagnostics {
  const { id, meter, voiceCost, effectCost } = track;
  const { effects } = track.effects;
  const compressor = effects.find(({ descriptor }) => descriptor.kind === "compressor")?.effect.meter;
  const limiter = effects.find(({ descriptor }) => descriptor.kind === "limiter")?.effect.meter;
  const renderMs = voiceCost.ms + effectCost.ms;
  return {
    trackId: id,
    peak: meter.peak,
    rms: meter.rms,
    active: track.isSounding,
    enabledEffectCount: effects.filter(({ descriptor }) => descriptor.enabled).length,
    effectiveRenderCost: renderMs,
    renderMs,
    voiceRenderMs: voiceCost.ms,
    effectRenderMs: effectCost.ms,
    ...(compressor && { compressorInputDb: compressor.inputDb, gainReductionDb: compressor.gainReductionDb }),
    ...(limiter && { limiterInputDb: limiter.inputDb, limiterGainReductionDb: limiter.gainReductionDb }),
    ...(isFocused && { effectSpectrumDb: spectraOf(track) }),
  };
}

/** One place for each kind of effect, in the order of their numbers. */
function spectraOf({ effects }: Track): (number[] | null)[] {
  const spectra: (number[] | null)[] = Object.keys(EFFECT_KIND_NUMBERS).map(() => null);
  for (const { descriptor, effect } of effects.effects) {
    const spectrum = effect.readSpectrum();
    if (spectrum) spectra[EFFECT_KIND_NUMBERS[descriptor.kind] - 1] = Array.from(spectrum);
  }
  return spectra;
}

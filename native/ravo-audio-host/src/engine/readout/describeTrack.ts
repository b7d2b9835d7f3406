import { EFFECT_KIND_NUMBERS, type SidecarTrackDiagnostics } from "@corvane/agent/audioEngine";
import type { Track } from "../track/track.ts";

/**
 * Rounds down to a millionth. That is exact enough for costs in milliseconds and for levels, as anything below -120 dB
 * is silence, and no level is rounded up to full scale. With all digits, the report on a full song would be half as
 * long again, and it is read fifteen times a second.
 */
const short = (value: number): number => Math.floor(value * 1e6) / 1e6;

/** With the spectra of its effects if the track's details are displayed. */
export function describeTrack(track: Track, isFocused: boolean): SidecarTrackDiagnostics {
  const { id, meter, voiceCost, effectCost } = track;
  const { effects } = track.effects;
  const compressor = effects.find(({ descriptor }) => descriptor.kind === "compressor")?.effect.meter;
  const limiter = effects.find(({ descriptor }) => descriptor.kind === "limiter")?.effect.meter;
  const renderMs = short(voiceCost.ms + effectCost.ms);
  return {
    trackId: id,
    peak: short(meter.peak),
    rms: short(meter.rms),
    active: track.isSounding,
    enabledEffectCount: effects.filter(({ descriptor }) => descriptor.enabled).length,
    effectiveRenderCost: renderMs,
    renderMs,
    voiceRenderMs: short(voiceCost.ms),
    effectRenderMs: short(effectCost.ms),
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

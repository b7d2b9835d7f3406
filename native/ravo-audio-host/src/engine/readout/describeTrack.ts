import { EFFECT_KIND_NUMBERS, type SidecarTrackDiagnostics } from "@corvane/agent/audioEngine";
import type { Track } from "../track/track.ts";

/**
 * Down to the millionth: a tenth of a microsecond for what it costs would do, what is below −120 dB is silence, and nothing
 * counts as full scale that isn't. All digits would make the report of a full song half as long again, which is read fifteen
 * times a second.
 */
const short = (value: number): number => Math.floor(value * 1e6) / 1e6;

/** With the spectra of its effects when someone looks at the track. */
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

import { DEFAULT_LFO } from "../model/lfo.ts";
import { MOD_CUTOFF_OCTAVES } from "../model/modRouteDependencies.ts";
import { defaultSynthOscillatorSource } from "../model/oscillator.ts";
import type { SynthPatch } from "../model/synthPatch.ts";
import { normalizeSynthVoiceParams } from "../model/voiceParams.ts";
import { waveformPositionFromLegacyWaveform } from "../model/waveformPosition.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";

/** The patch that sounds as the older voice does. */
export function synthPatchFromLegacyVoiceParams(params: unknown): SynthPatch {
  const voice = normalizeSynthVoiceParams(params);
  const { amountOctaves, ...filterEnvelope } = voice.filterEnvelope;
  return normalizeSynthPatch({
    oscA: { source: defaultSynthOscillatorSource(waveformPositionFromLegacyWaveform(voice.waveform)), level: 1 },
    filter: {
      enabled: voice.filterEnabled,
      mode: voice.filterMode,
      cutoffHz: voice.filterCutoffHz,
      q: voice.filterQ,
    },
    amp: { envelope: voice.ampEnvelope },
    // The filter had an envelope of its own.
    ...(amountOctaves !== 0 && {
      env2: { envelope: filterEnvelope },
      modMatrix: [{ source: "env2", target: "filterCutoff", depth: amountOctaves / MOD_CUTOFF_OCTAVES }],
    }),
    // Converted voices have always had both LFOs at the same rate.
    lfo2: DEFAULT_LFO,
    masterLevel: voice.gain,
  });
}

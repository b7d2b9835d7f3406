/*
 * Takes a snapshot of a voice for display. It gathers values from the voice's settings,
 * modulation, envelopes and LFOs into new plain objects, and turns logarithmic values back into
 * the units that a reader expects.
 */
import type { SynthEnvelopeDiagnostics, SynthModulationDiagnostics } from "@corvane/agent/audioEngine";
import { SYNTH_MOD_DESTINATION_IDS, SYNTH_MOD_SOURCE_IDS } from "@corvane/sound-catalog";
import type { Envelope } from "./envelope.ts";
import { AT } from "./parameters.ts";
import type { SynthVoice } from "./voice.ts";

/** What moves in a voice right now, for the editor's displays. */
export function describeModulation(voice: SynthVoice, trackId: number): SynthModulationDiagnostics {
  const { settings, modulation } = voice;
  // This comes before the record is built, so the sources are copied after it has run.
  voice.hearSources();
  // Cutoff and Q are held as logarithms to base 2, hence the powers: a stored 3 is shown as 8.
  return {
    trackId,
    voiceId: voice.note.voiceId,
    filterEnabled: !voice.filter.isOff,
    sources: recordOf(SYNTH_MOD_SOURCE_IDS, modulation.sources),
    lfoPhases: [voice.lfo1.phase, voice.lfo2.phase],
    envelopes: {
      amp: describeEnvelope(voice.amp),
      env2: describeEnvelope(voice.env2),
      env3: describeEnvelope(voice.env3),
    },
    destinations: {
      filterCutoffHz: 2 ** voice.cutoff,
      filterQ: 2 ** settings[AT.filterQ],
      oscAPitchCents: voice.oscA.cents,
      oscBPitchCents: voice.oscB.cents,
      oscALevel: settings[AT.oscALevel],
      oscBLevel: settings[AT.oscBLevel],
      subLevel: settings[AT.subLevel],
      noiseLevel: settings[AT.noiseLevel],
      ampLevel: voice.level,
      pan: voice.pan,
      oscAWaveformPosition: settings[AT.oscAWaveformPosition],
      oscBWaveformPosition: settings[AT.oscBWaveformPosition],
    },
    targetAmounts: recordOf(SYNTH_MOD_DESTINATION_IDS, modulation.amounts),
  };
}

function describeEnvelope({ stage, progress, level }: Envelope): SynthEnvelopeDiagnostics {
  return { stage, progress, level };
}

/**
 * Pairs ids and values by position, so both have to be in the catalog's order, by which the
 * modulation indexes its arrays.
 */
function recordOf<Id extends string>(ids: readonly Id[], values: Float64Array): Record<Id, number> {
  return Object.fromEntries(ids.map((id, index) => [id, values[index]])) as Record<Id, number>;
}

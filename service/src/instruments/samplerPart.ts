import type { PlaybackSamplerEvent } from "@corvane/agent/audioEngine";
import type { Part } from "../sounds/offlineRenderer.ts";
import type { ManifestSample } from "./manifestSamples.ts";

interface LoadedSample {
  readonly sample: ManifestSample;
  readonly bufferId: number;
}

const MIN_ATTACK_CENTS = -10_800;

/** One key of a sampled instrument, struck once. */
export function samplerPart(loaded: readonly LoadedSample[], key: number, seconds: number): Part {
  return {
    instrument: {
      kind: "sampler",
      presetId: "Service",
      sampleHandles: loaded.map(({ bufferId }) => ({ assetId: `sample-${bufferId}`, bufferId })),
    },
    events: loaded.map(({ sample, bufferId }, index): PlaybackSamplerEvent => {
      const value = (name: string, usual = 0) => (sample[name] as number | undefined) ?? usual;
      const milliseconds = (name: string, usual = -12_000) => 1000 * 2 ** (value(name, usual) / 1200);
      const semitones =
        ((key - sample.midiNote) * value("scaleTuning", 100)) / 100 + value("coarseTune") + value("fineTune") / 100;
      return {
        kind: "sampler",
        eventId: `layer-${index}`,
        key: `layer-${index}`,
        voiceId: index + 1,
        bufferId,
        pitch: key,
        startBeats: 0,
        durationBeats: seconds,
        velocity: 127,
        playbackRate: 2 ** (semitones / 12),
        // Banks count on players that take only this part of an attenuation, and half of a resonance off the sound.
        gain: 10 ** ((-0.4 * value("initialAttenuation") - 5 * value("filterQDb")) / 200),
        pan: value("pan"),
        envelope: {
          delayMs: 0,
          attackMs: milliseconds("volEnvAttack", MIN_ATTACK_CENTS),
          holdMs: milliseconds("volEnvHold"),
          // The bank's time is that of 100 dB, the engine's ends at the sustain or after 60.
          decayMs: milliseconds("volEnvDecay") * Math.min(0.6, value("volEnvSustain") / 1000),
          sustain: 10 ** (-value("volEnvSustain") / 200),
          releaseMs: 20,
        },
        filter: {
          enabled: sample.filterCutoffHz !== undefined,
          frequencyHz: value("filterCutoffHz", 20_000),
          q: value("filterQDb"),
        },
      };
    }),
  };
}

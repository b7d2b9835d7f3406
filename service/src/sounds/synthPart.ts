/*
 * Turns a catalogue patch and a list of notes into a part for the offline renderer: `synthPart`
 * makes one event per note, while `programOf` rebuilds the patch in its wire shape and sends both
 * main oscillators through `oscillatorOf`.
 */
import type { PlaybackInstrumentProgram, SynthPatchWire } from "@corvane/agent/audioEngine";
import type { SynthPatch } from "@corvane/sound-catalog";
import type { Part } from "./offlineRenderer.ts";

export interface SynthNote {
  readonly pitch: number;
  /**
   * Handed on unchanged as beats, so a beat has to last one second for the notes to keep their
   * time.
   */
  readonly startSeconds: number;
  readonly seconds: number;
  readonly velocity?: number;
}

/** Notes played by the studio's synthesizer. */
export function synthPart(patch: SynthPatch, notes: readonly SynthNote[]): Part {
  return {
    instrument: programOf(patch),
    events: notes.map(({ pitch, startSeconds, seconds, velocity = 100 }, index) => ({
      kind: "synth",
      eventId: `note-${index}`,
      key: `note-${index}`,
      voiceId: index + 1,
      pitch,
      frequencyHz: 440 * 2 ** ((pitch - 69) / 12),
      startBeats: startSeconds,
      durationBeats: seconds,
      velocity,
    })),
  };
}

function programOf(patch: SynthPatch): PlaybackInstrumentProgram {
  const { oscA, oscB, sub, noise, filter, amp, env2, env3, lfo1, lfo2, modMatrix, masterLevel } = patch;
  // A disabled filter is left out altogether, because spreading `false` adds no key.
  const wire: SynthPatchWire = {
    patchVersion: 2,
    gain: 1,
    masterLevel,
    oscA: oscillatorOf(oscA),
    oscB: oscillatorOf(oscB),
    sub,
    noise,
    lfo1,
    lfo2,
    modMatrix,
    ...(filter.enabled && { filter: { ...filter, enabled: true } }),
    ampEnvelope: amp.envelope,
    velocityToAmp: amp.velocityToAmp,
    env2,
    env3,
  };
  return { kind: "synth", presetId: "Service", patch: wire };
}

/** The built-in samples are rendered here, so no oscillator can play one yet. */
function oscillatorOf({ source, ...rest }: SynthPatch["oscA"]): SynthPatchWire["oscA"] {
  // Any other source becomes a silent synth oscillator. `enabled: false` comes after `rest`, so it
  // wins over the patch's own value.
  if (source.mode === "synth") return { ...rest, source };
  return { ...rest, enabled: false, source: { mode: "synth", waveformPosition: 0 } };
}

/*
 * Builds the sampler layers and synth commands with which tests play single notes live on track 1.
 * The caller picks the voice id; the short attack and release let a note come and go within
 * milliseconds.
 */
import type { AudioEngineCommand, SamplerVoiceLayer, VoiceScope } from "@corvane/agent/audioEngine";
import { patchWith } from "../../synth/testing/patches.ts";

/** A sample that is played live, at its own pitch and for as long as the key is held. */
export function sampleOn(voiceId: number, fields: Partial<SamplerVoiceLayer> = {}): SamplerVoiceLayer {
  return {
    trackId: 1,
    voiceId,
    voiceScope: "monitor",
    bufferId: 1,
    pan: 0,
    startFrame: 0,
    gain: 1,
    playbackRate: 1,
    loopStartFrame: null,
    loopEndFrame: null,
    envelope: { delayMs: 0, attackMs: 5, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 20 },
    filter: { enabled: false, frequencyHz: 0, q: 0 },
    ...fields,
  };
}

export function synthOn(voiceId: number, pitchMidi = 57, voiceScope: VoiceScope = "monitor"): AudioEngineCommand {
  const patch = patchWith({ masterLevel: 0.3, amp: { envelope: { attackMs: 5, sustain: 1, releaseMs: 20 } } });
  // Equal temperament around note 69 at 440 Hz: the default 57 lies 12 semitones lower and gives
  // 220 Hz. The note's fields are spread after the patch and win over fields of the same name.
  const frequencyHz = 440 * 2 ** ((pitchMidi - 69) / 12);
  const note = {
    trackId: 1,
    voiceId,
    voiceScope,
    pan: 0,
    frequencyHz,
    pitchMidi,
    velocity: 1,
    waveform: "sine",
  } as const;
  return { type: "synth_note_on", layer: { ...patch, ...note } };
}

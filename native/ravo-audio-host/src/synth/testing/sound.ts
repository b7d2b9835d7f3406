import type { SynthPatchWire } from "@corvane/agent/audioEngine";
import { peakOf } from "../../dsp/testing/levels.ts";
import { BLOCK_FRAMES, type SampleBuffer } from "../../engine/parts.ts";
import { SynthTrack } from "../synthTrack.ts";
import type { SynthNote } from "../voice.ts";
import { SynthVoicePool } from "../voicePool.ts";

export interface Stereo {
  left: Float32Array;
  right: Float32Array;
}

export interface Played extends Partial<SynthNote> {
  seconds: number;
  /** When the note ends; without it, it is held. */
  releaseAt?: number;
  sampleRate?: number;
  samples?: readonly SampleBuffer[];
}

/** One note as it sounds, in blocks as the engine asks for them. */
export function play(
  patch: SynthPatchWire,
  { seconds, releaseAt, sampleRate = 48000, samples, ...note }: Played,
): Stereo {
  const track = new SynthTrack(new SynthVoicePool(1, sampleRate, (id) => samples?.find((sample) => sample.id === id)));
  track.setPatch(patch, 0);
  track.noteOn({ ...noteAt(note.pitchMidi ?? 69), ...note });
  const releaseFrame = releaseAt === undefined ? Number.POSITIVE_INFINITY : Math.round(releaseAt * sampleRate);
  return render(track, Math.round(seconds * sampleRate), (frame) => {
    if (frame >= releaseFrame) track.releaseAll();
  });
}

export function noteAt(pitchMidi: number): SynthNote {
  return { voiceId: 1, frequencyHz: frequencyOf(pitchMidi), pitchMidi, velocity: 1, pan: 0 };
}

export function frequencyOf(pitchMidi: number): number {
  return 440 * 2 ** ((pitchMidi - 69) / 12);
}

/** Renders block by block; `atBlock` hears of the frame that each one begins with. */
export function render(
  source: { render(left: Float32Array, right: Float32Array, from: number, to: number): unknown },
  frames: number,
  atBlock: (frame: number) => void = () => {},
): Stereo {
  const left = new Float32Array(frames);
  const right = new Float32Array(frames);
  for (let frame = 0; frame < frames; frame += BLOCK_FRAMES) {
    atBlock(frame);
    source.render(left, right, frame, Math.min(frame + BLOCK_FRAMES, frames));
  }
  return { left, right };
}

/** Something plucked at middle C, recorded at 44.1 kHz. */
export function recording(id: number, seconds: number): SampleBuffer {
  const frameCount = Math.round(seconds * 44100);
  const channel = Float32Array.from({ length: frameCount }, (_, frame) => {
    const angle = (2 * Math.PI * frequencyOf(60) * frame) / 44100;
    return (0.6 * Math.sin(angle) + 0.3 * Math.sin(2 * angle)) * Math.exp((-3 * frame) / frameCount);
  });
  return { id, channels: [channel], sampleRate: 44100, frameCount };
}

/** The largest distance between two sounds at any moment. */
export function difference(a: Stereo, b: Stereo): number {
  return Math.max(
    peakOf(a.left.map((value, frame) => value - b.left[frame])),
    peakOf(a.right.map((value, frame) => value - b.right[frame])),
  );
}

/** Where a stretch of sound stands, from -1 for left to 1 for right: a way to hear what moves a voice. */
export function placeOf({ left, right }: Stereo, from: number, to: number): number {
  const power = (channel: Float32Array) => channel.subarray(from, to).reduce((sum, value) => sum + value * value, 0);
  return (4 / Math.PI) * Math.atan2(Math.sqrt(power(right)), Math.sqrt(power(left))) - 1;
}

/*
 * Runs an engine in memory and collects what it renders. The plan is prepared for the same rate
 * that the engine is configured with. Nothing plays until a start command is applied, and each
 * call of `listen` goes on where the one before ended.
 */
import type { AudioEngineCommand, AudioEngineConfig, PlaybackPlan } from "@corvane/agent/audioEngine";
import { AudioEngine, type EngineOptions } from "../engine.ts";
import { preparePlan } from "../plan/preparePlan.ts";

// An engine without a sound card: what it plays is kept.

export const RATE = 48_000;

export const CONFIG: AudioEngineConfig = {
  version: 4,
  sampleRate: RATE,
  blockSize: 128,
  maxTracks: 256,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
  maxSynthVoices: 128,
};

export interface Sound {
  left: Float32Array;
  right: Float32Array;
}

export function engineWith(plan: PlaybackPlan | null, options?: EngineOptions): AudioEngine {
  const engine = new AudioEngine(CONFIG, options);
  if (plan) engine.setPlan(preparePlan(plan, RATE));
  return engine;
}

export function start(positionBeats = 0, fields: object = {}): AudioEngineCommand {
  return { type: "set_transport", playing: true, positionBeats, ...fields };
}

/** What is heard in the next seconds, taken in pieces of an odd length as sound cards may. */
export function listen(engine: AudioEngine, seconds: number, pieceFrames = 441): Sound {
  const frames = Math.round(seconds * RATE);
  const sound = { left: new Float32Array(frames), right: new Float32Array(frames) };
  const left = new Float32Array(pieceFrames);
  const right = new Float32Array(pieceFrames);
  // The last piece is cut to fit: 0.1 s is 4800 frames, ten pieces of 441 and one of 390. The two
  // small buffers are used again for each piece, so their content is copied out at once.
  for (let frame = 0; frame < frames; frame += pieceFrames) {
    const count = Math.min(pieceFrames, frames - frame);
    engine.render(left, right, count);
    sound.left.set(left.subarray(0, count), frame);
    sound.right.set(right.subarray(0, count), frame);
  }
  return sound;
}

/*
 * Sample data for tests of generated audio: operations that create two tracks, builders for a
 * one-shot and a loop request, and two finished jobs. Requests and jobs point at the tracks by
 * SYNTH_ID and VOICE_ID, and the caller supplies the project id, so all of it can be tied to one
 * test project.
 */
import type { AudioGenerationInput, OneShotGenerationInput } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { testId } from "../../localProject/testing/projects.ts";
import type { GeneratedAudioReadyJob } from "../generatedAudioJob.ts";

export const SYNTH_ID = testId(1);
export const VOICE_ID = testId(2);

/** A track for each kind of sound. */
export const TRACKS: readonly ProjectOperation[] = [
  { type: "track.create", track: { id: SYNTH_ID, name: "Synth" } },
  { type: "track.create", track: { id: VOICE_ID, name: "Voice", trackKind: "audio" } },
];

export const generationContext = { tempoBpm: 124, meter: { numerator: 7, denominator: 8 }, key: "A minor" } as const;

/**
 * Goes to oscB of the synth track, whereas the finished one-shot in readyJobs goes to oscA.
 */
export function oneShot(projectId: string, invocationId: string): OneShotGenerationInput {
  const request = { version: 1, prompt: "A warm bass", category: "bass", durationMs: 1000 } as const;
  return { projectId, invocationId, trackId: SYNTH_ID, oscillator: "oscB", request };
}

/**
 * Uses the same clip id, testId(3), as the voice job in readyJobs.
 */
export function loop(projectId: string, invocationId: string): AudioGenerationInput {
  const target = { kind: "audioClip", trackId: VOICE_ID, clipId: testId(3), clipName: "Beat", startBeat: 4 };
  const request = { kind: "loop", version: 1, prompt: "A calm pad", bars: 2, generationContext };
  // Without "as const" the kinds widen to string, which the cast makes up for; the compiler
  // therefore checks little of these fields.
  return { projectId, invocationId, target, request } as AudioGenerationInput;
}

/** A second of a tone, as if it had been generated for each track. */
export function readyJobs(projectId: string): GeneratedAudioReadyJob[] {
  const origin = { version: 1, projectId, sessionId: "renderer-1", createdAt: "2026-01-01T00:00:00Z" } as const;
  const made = { ...origin, provider: "provider", model: "model" };
  // The numbers have to agree: 48,000 frames at 48,000 per second make the one second of output,
  // with nothing trimmed from the one second of source.
  const normalization = {
    profileVersion: "1",
    sourceMediaType: "audio/wav",
    sourceChannels: 1,
    sourceSampleRate: 48_000,
    sourceDurationSeconds: 1,
    outputChannels: 1,
    outputSampleRate: 48_000,
    outputFrameCount: 48_000,
    outputDurationSeconds: 1,
    trimStartFrames: 0,
    trimEndFrames: 0,
    gainDb: 0,
    peakDbfs: -6,
  } as const;
  // Both jobs share origin and normalization; the profile id is added to match the kind of sound.
  return [
    {
      ...made,
      jobId: testId(11),
      invocationId: "bass",
      generationKind: "one_shot",
      target: { kind: "synthOscillator", trackId: SYNTH_ID, oscillator: "oscA" },
      request: { version: 1, prompt: "A warm bass", category: "bass", durationMs: 1000 },
      normalization: { ...normalization, profileId: "ravo.generated-one-shot.v1" },
    },
    {
      ...made,
      jobId: testId(12),
      invocationId: "voice",
      generationKind: "sample",
      target: { kind: "audioClip", trackId: VOICE_ID, clipId: testId(3), clipName: "Tone", startBeat: 1.5 },
      request: { kind: "sample", version: 1, prompt: "A tone", durationSeconds: 1, generationContext },
      normalization: { ...normalization, profileId: "ravo.generated-sample.v1" },
    },
  ];
}

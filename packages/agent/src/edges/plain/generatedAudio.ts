/*
 * Describes how a sound is generated and then taken into a project, as two separate calls.
 * `generate` or `generateAudio` answers with a job id, and `promote` takes that id and answers
 * with the new asset and the result of the edit. Until then the invocation id is what `cancel`
 * goes by, since the page has it before any answer.
 */
import type { AudioClipGeneratedAudioTarget, SynthOscillatorGeneratedAudioTarget } from "@corvane/agent-contracts";
import type {
  AudioTrackGenerationRequest,
  OneShotGenerationRequest,
  SoundGenerationError,
} from "@corvane/sound-catalog";
import type { LocalMutationResult } from "../localProject/mutations.ts";
import { plainChannel } from "./plainEdge.ts";

interface GenerationInput {
  projectId: string;
  /** Chosen by the page, which cancels with it. */
  invocationId: string;
}

/**
 * Takes the two target fields into the input itself, whereas `AudioGenerationInput` keeps its
 * target as a nested record.
 */
export interface OneShotGenerationInput
  extends GenerationInput,
    Pick<SynthOscillatorGeneratedAudioTarget, "trackId" | "oscillator"> {
  request: OneShotGenerationRequest;
}

export interface AudioGenerationInput extends GenerationInput {
  target: AudioClipGeneratedAudioTarget;
  request: AudioTrackGenerationRequest;
}

/** What was generated waits, unheard, until the job is promoted. */
export type GeneratedAudioJobResult =
  | { ok: true; data: { jobId: string; generationKind: "one_shot" | "sample" | "loop"; heardAudio: false } }
  | { ok: false; error: SoundGenerationError };

export interface GeneratedAudioPromotion {
  projectId: string;
  /**
   * Comes from a successful `GeneratedAudioJobResult`; the invocation id doesn't serve here.
   */
  jobId: string;
  /** The agent's step that the edit belongs to. */
  runBinding?: { runId: string; stepId: string };
}

/**
 * Leaves the `state` out of what crosses to the page.
 */
type Mutation = Omit<LocalMutationResult, "state">;

/**
 * The two successes share `ok: true` and have no tag, so a reader tells them apart by whether
 * `data` has `oscillator` or `clipId`.
 */
export type GeneratedAudioPromotionOutcome =
  | { ok: true; data: { assetId: string; oscillator: "oscA" | "oscB"; result: Mutation } }
  | { ok: true; data: { assetId: string; clipId: string; result: Mutation } }
  | { ok: false; outcome: "definitely_not_committed" | "unknown_retryable" };

export const generatedAudioEdge = {
  generate: plainChannel<(input: OneShotGenerationInput) => GeneratedAudioJobResult>("generated-audio/generate", 1),
  generateAudio: plainChannel<(input: AudioGenerationInput) => GeneratedAudioJobResult>(
    "generated-audio/generate-audio",
    1,
  ),
  promote: plainChannel<(input: GeneratedAudioPromotion) => GeneratedAudioPromotionOutcome>(
    "generated-audio/promote",
    1,
  ),
  cancel: plainChannel<(input: { invocationId: string }) => { canceled: true }>("generated-audio/cancel", 1),
};

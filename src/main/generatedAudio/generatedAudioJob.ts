import {
  audioClipGeneratedAudioTargetSchema,
  synthOscillatorGeneratedAudioTargetSchema,
} from "@corvane/agent-contracts";
import {
  loopGenerationRequestSchema,
  loopTrustedGeneratedNormalizationSchema,
  oneShotGenerationRequestSchema,
  oneShotTrustedGeneratedNormalizationSchema,
  sampleGenerationRequestSchema,
  sampleTrustedGeneratedNormalizationSchema,
  textLength,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { generatedAudioInvocationIdSchema } from "./generatedAudioIds.ts";

// A sound that was generated and waits to be put into the project.

export const jobIdSchema = z
  .string()
  .regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i);

/** A text that can be the name of a folder. */
export const pathSegmentSchema = (maxLength: number) =>
  z
    .string()
    .check(...textLength(1, maxLength))
    .regex(/^[A-Za-z0-9._-]+$/)
    .refine((segment) => segment !== "." && segment !== "..");

const origin = {
  jobId: jobIdSchema,
  invocationId: generatedAudioInvocationIdSchema,
  projectId: pathSegmentSchema(256),
  /** The page that asked for it. */
  sessionId: pathSegmentSchema(256),
  createdAt: z.iso.datetime(),
  provider: z.string().check(...textLength(1, 128)),
  model: z.string().check(...textLength(1, 256)),
  seed: z.int().optional(),
};

const oneShot = {
  generationKind: z.literal("one_shot"),
  target: synthOscillatorGeneratedAudioTargetSchema,
  request: oneShotGenerationRequestSchema,
  normalization: oneShotTrustedGeneratedNormalizationSchema,
};
const sample = {
  generationKind: z.literal("sample"),
  target: audioClipGeneratedAudioTargetSchema,
  request: sampleGenerationRequestSchema,
  normalization: sampleTrustedGeneratedNormalizationSchema,
};
const loop = {
  generationKind: z.literal("loop"),
  target: audioClipGeneratedAudioTargetSchema,
  request: loopGenerationRequestSchema,
  normalization: loopTrustedGeneratedNormalizationSchema,
};

const ready = { version: z.literal(1), ...origin };

export const generatedAudioReadyJobSchema = z.discriminatedUnion("generationKind", [
  z.strictObject({ ...ready, ...oneShot }),
  z.strictObject({ ...ready, ...sample }),
  z.strictObject({ ...ready, ...loop }),
]);

/** Known in memory only: it ends with the process. */
export type GeneratedAudioReadyJob = z.infer<typeof generatedAudioReadyJobSchema>;

const assigning = {
  version: z.literal(1),
  state: z.literal("assigning"),
  ...origin,
  /** Settled before the project is touched, so that every attempt brings the same asset. */
  assignment: z.strictObject({
    assetId: z.string().check(...textLength(1, 128)),
    contentHash: z.string().regex(/^[0-9a-f]{64}$/),
  }),
};

const assigningManifestSchema = z.discriminatedUnion("generationKind", [
  z.strictObject({ ...assigning, ...oneShot }),
  z.strictObject({ ...assigning, ...sample }),
  z.strictObject({ ...assigning, ...loop }),
]);

/** Lies beside the sound from the moment that it may be in the project, until it is known whether it is. */
export type GeneratedAudioAssigningJobManifest = z.infer<typeof assigningManifestSchema>;

export type GeneratedAudioJob = GeneratedAudioReadyJob | GeneratedAudioAssigningJobManifest;

export function parseGeneratedAudioAssigningJobManifest(value: unknown): GeneratedAudioAssigningJobManifest {
  return assigningManifestSchema.parse(value);
}

type OrderOf<Job> = Job extends unknown
  ? Pick<Job, Extract<keyof Job, "projectId" | "sessionId" | "invocationId" | "generationKind" | "target" | "request">>
  : never;

/** What is to be generated, for whom and for which place. */
export type GeneratedAudioOrder = OrderOf<GeneratedAudioReadyJob>;

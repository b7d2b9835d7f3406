/*
 * Describes the telemetry event for one step of a sound generation. The event wraps metadata that
 * is told apart twice, first by workflow and then by action, and the action decides whether a
 * stage and an error code belong to it. One factory builds the actions for both workflows, so the
 * two can't drift apart.
 */
import { soundGenerationKindSchema } from "@corvane/sound-catalog";
import { z } from "zod";

// What telemetry learns of the course of a generation.

export const soundAuthoringWorkflowSchema = z.enum(["synth", "audio_track"]);

type SoundAuthoringWorkflow = z.infer<typeof soundAuthoringWorkflowSchema>;

export const soundAuthoringGenerationKindSchema = soundGenerationKindSchema;

const generatedAudioStageSchema = z.enum(["generation", "normalization", "promotion"]);

/** A cancellation is no failure: it has an action of its own. */
const generatedAudioFailureCodeSchema = z.enum([
  "AUTH_REQUIRED",
  "PROJECT_FORBIDDEN",
  "RATE_LIMITED",
  "PROVIDER_QUOTA_EXCEEDED",
  "PROVIDER_UNCONFIGURED",
  "CONTENT_REJECTED",
  "PROVIDER_TIMEOUT",
  "PROVIDER_UNAVAILABLE",
  "INVALID_PROVIDER_OUTPUT",
  "REVISION_CONFLICT",
  "INTERNAL",
]);

/**
 * The const type parameter keeps the workflow as a literal type, so the inferred metadata can be
 * narrowed by it.
 */
export function generatedAudioLifecycleWorkflowSchema<
  const Workflow extends SoundAuthoringWorkflow,
  GenerationKind extends z.ZodType,
>(workflow: Workflow, generationKind: GenerationKind) {
  const generation = { workflow: z.literal(workflow), generationKind };
  const stage = generatedAudioStageSchema;
  // Strict variants make the extra fields exact: a stage is required for canceled and failed and
  // refused for the other two, and an error code goes with failed alone.
  return z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("requested"), ...generation }),
    z.strictObject({ action: z.literal("committed"), ...generation }),
    z.strictObject({ action: z.literal("canceled"), ...generation, stage }),
    z.strictObject({ action: z.literal("failed"), ...generation, stage, errorCode: generatedAudioFailureCodeSchema }),
  ]);
}

/**
 * The two kind lists complete each other: synth takes one_shot and audio_track takes the rest. A
 * kind added to the catalog's enum would thus count as an audio_track kind without a change here.
 */
export const generatedAudioLifecycleMetadataSchema = z.discriminatedUnion("workflow", [
  generatedAudioLifecycleWorkflowSchema("synth", soundAuthoringGenerationKindSchema.extract(["one_shot"])),
  generatedAudioLifecycleWorkflowSchema("audio_track", soundAuthoringGenerationKindSchema.exclude(["one_shot"])),
]);

export type GeneratedAudioLifecycleMetadata = z.infer<typeof generatedAudioLifecycleMetadataSchema>;

export const generatedAudioLifecycleEventSchema = z.strictObject({
  eventType: z.literal("generated_audio_lifecycle"),
  projectId: z.guid().nullable().optional(),
  /** Drawn by the telemetry client when it starts; no chat's id. */
  sessionId: z.guid().nullable().optional(),
  metadata: generatedAudioLifecycleMetadataSchema,
  timestamp: z.iso.datetime().optional(),
});

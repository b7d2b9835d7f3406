/*
 * Says where a generated sound ends up, an oscillator of a synth track or a clip on a track, told
 * apart by `kind`. Clip name and start beat are required here, although an agent may leave both
 * out of its request in `generateAudioInputSchema`.
 */
import { stableIdSchema, textLength } from "@corvane/sound-catalog";
import { z } from "zod";

/** Where a one-shot goes. */
export const synthOscillatorGeneratedAudioTargetSchema = z.strictObject({
  kind: z.literal("synthOscillator"),
  trackId: stableIdSchema,
  oscillator: z.enum(["oscA", "oscB"]),
});

/** The clip that a sample or a loop becomes. */
export const audioClipGeneratedAudioTargetSchema = z.strictObject({
  kind: z.literal("audioClip"),
  trackId: stableIdSchema,
  clipId: stableIdSchema,
  clipName: z
    .string()
    .trim()
    .check(...textLength(1, 256)),
  startBeat: z.number().min(0),
});

/**
 * Both members are strict, so a target can't mix them: an oscillator with a startBeat is refused.
 */
export const generatedAudioTargetSchema = z.discriminatedUnion("kind", [
  synthOscillatorGeneratedAudioTargetSchema,
  audioClipGeneratedAudioTargetSchema,
]);

export type SynthOscillatorGeneratedAudioTarget = z.infer<typeof synthOscillatorGeneratedAudioTargetSchema>;
export type AudioClipGeneratedAudioTarget = z.infer<typeof audioClipGeneratedAudioTargetSchema>;
export type GeneratedAudioTarget = z.infer<typeof generatedAudioTargetSchema>;

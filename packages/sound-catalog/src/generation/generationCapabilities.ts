/*
 * Checks the report on the two generation capabilities, one for one-shots and one for audio
 * tracks. Both carry the same facts, and the literal id keeps either from standing in the other's
 * place.
 */
import { z } from "zod";
import { SOUND_GENERATION_CAPABILITY_IDS } from "./generationKinds.ts";

export const soundGenerationCapabilityModeSchema = z.enum(["fixture", "stability", "disabled"]);

/**
 * The provider may be null, but not an empty name.
 */
const facts = {
  enabled: z.boolean(),
  provider: z.string().min(1).nullable(),
  mode: soundGenerationCapabilityModeSchema,
};

export const soundGenerationCapabilitySchema = z.strictObject({
  id: z.literal(SOUND_GENERATION_CAPABILITY_IDS.oneShot),
  ...facts,
});

export const audioTrackSoundGenerationCapabilitySchema = z.strictObject({
  id: z.literal(SOUND_GENERATION_CAPABILITY_IDS.audioTrack),
  ...facts,
});

export const soundGenerationCapabilitiesSchema = z.strictObject({
  oneShot: soundGenerationCapabilitySchema,
  audioTrack: audioTrackSoundGenerationCapabilitySchema,
});

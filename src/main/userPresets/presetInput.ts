/*
 * Turns an untyped value from a page into a UserPresetInput. The strict schema settles name,
 * category and lineage and refuses unknown keys; the patch passes it unchecked and is left to
 * `requirePatch`.
 */
import {
  INCOMPLETE_PATCH_MESSAGE,
  isCanonicalSynthPatch,
  normalizeSynthPatch,
  SYNTH_FACTORY_PRESET_CATEGORY_ORDER,
  type SynthPatch,
  UserPresetError,
} from "@corvane/sound-catalog";
import { z } from "zod";
import type { UserPresetInput } from "./userPresetRepository.ts";

export const saveInputSchema = z.strictObject({
  name: z.string(),
  category: z.enum(SYNTH_FACTORY_PRESET_CATEGORY_ORDER).optional(),
  patch: z.unknown().optional(),
  lineage: z
    .strictObject({ factoryPresetId: z.string().min(1).optional(), copiedFromUserPresetId: z.string().optional() })
    .optional(),
});

/** What a page sends of a sound that is to be saved. */
export function readPresetInput(value: unknown): UserPresetInput {
  const input = saveInputSchema.parse(value);
  return { ...input, patch: requirePatch(input.patch) };
}

export function requirePatch(value: unknown): SynthPatch {
  // Checked before normalizing, which would fill the gaps: a patch whose `oscA` is undefined is
  // refused here, not completed.
  if (!isCanonicalSynthPatch(value)) throw new UserPresetError("INVALID_PATCH", INCOMPLETE_PATCH_MESSAGE);
  return normalizeSynthPatch(value);
}

import { z } from "zod";

/** How clips, samplers, drum pads and oscillators name an audio file of the project. */
export const projectAssetReferenceSchema = z.strictObject({
  // guid, not uuid: asset ids may carry any version digit.
  assetId: z.guid(),
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
  byteLength: z.number().int().positive(),
  mediaType: z.string().min(1).optional(),
  durationSeconds: z.number().nonnegative().optional(),
  channels: z.number().int().positive().optional(),
  sampleRate: z.number().int().positive().optional(),
});

export type ProjectAssetReference = Readonly<z.infer<typeof projectAssetReferenceSchema>>;

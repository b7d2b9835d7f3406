// What an operation may say about a track or a clip.
import { projectAssetReferenceSchema, trackEffectsSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { audioClipStateV1Schema } from "./audioClipState.ts";
import { wholeFromZero, wholeNumber } from "./fields.ts";
import {
  automationRecordingModeSchema,
  deviceKindSchema,
  entityVersionSchema,
  trackKindSchema,
  uuidSchema,
} from "./identifiers.ts";
import { trackInstrumentSourceSchema } from "./instrumentSourceForm.ts";

export const projectTrackCreateSchema = z.strictObject({
  id: uuidSchema.optional(),
  name: z.string().min(1),
  /** The notes of the track's first clip. */
  ravoscript: z.string().optional(),
  instrumentId: z.string().min(1).optional(),
  presetId: z.string().min(1).optional(),
  deviceKind: deviceKindSchema.optional(),
  trackKind: trackKindSchema.optional(),
  colorIndex: wholeFromZero.optional(),
  effects: trackEffectsSchema.optional(),
  instrumentSource: trackInstrumentSourceSchema.optional(),
  automationMode: automationRecordingModeSchema.optional(),
  orderIndex: wholeFromZero.optional(),
  recordArmed: z.boolean().optional(),
  monitorEnabled: z.boolean().optional(),
  initialClipId: uuidSchema.optional(),
  initialClipLengthBars: wholeNumber.positive().optional(),
});

export const projectTrackUpdateSchema = z
  .strictObject({
    name: z.string().min(1),
    /** The version that the caller expects, not one to write. */
    version: entityVersionSchema,
    presetId: z.string().min(1).nullable(),
    instrumentId: z.string().min(1).nullable(),
    deviceKind: deviceKindSchema,
    trackKind: trackKindSchema,
    colorIndex: wholeFromZero,
    volume: z.number(),
    pan: z.number().min(-1).max(1),
    muted: z.boolean(),
    solo: z.boolean(),
    effects: trackEffectsSchema,
    instrumentSource: trackInstrumentSourceSchema,
    automationMode: automationRecordingModeSchema,
    orderIndex: wholeFromZero,
    recordArmed: z.boolean(),
    monitorEnabled: z.boolean(),
  })
  .partial();

export const projectClipPatchSchema = z
  .strictObject({
    name: z.string().min(1),
    ravoscript: z.string(),
    expectedVersion: entityVersionSchema,
    startBeat: z.number().nonnegative(),
    lengthBeats: z.number().positive(),
    trackId: uuidSchema,
    contentOffsetBeats: z.number().nonnegative(),
    asset: projectAssetReferenceSchema.nullable(),
    audioState: audioClipStateV1Schema.nullable(),
  })
  .partial();

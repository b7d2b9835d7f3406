import {
  FILTER_MODES,
  isVersionedSynthPatch,
  normalizeSynthPatch,
  projectAssetReferenceSchema,
  synthPatchUpdateSchema,
  type TrackDrumPad,
  type TrackSynthPatch,
  trackPatchHasEmbeddedSampleRef,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { wholeNumber } from "./fields.ts";
import type { TrackInstrumentSettings } from "./records.ts";

/** The MIDI notes 0 to 127, without leading zeros. */
export const MIDI_NOTE_KEY_PATTERN = /^(?:\d|[1-9]\d|1[01]\d|12[0-7])$/;

export const instrumentSampleLabelSchema = z.string().trim().min(1).max(255);

export const trackDrumPadSchema = z.strictObject({
  asset: projectAssetReferenceSchema,
  label: instrumentSampleLabelSchema,
});

export const trackDrumPadsSchema = z.record(z.string().regex(MIDI_NOTE_KEY_PATTERN), trackDrumPadSchema.nullable(), {
  error: ({ code }) => (code === "invalid_key" ? "Drum pad keys must be MIDI notes 0-127" : undefined),
});

export const trackSamplerSampleSchema = z.strictObject({
  asset: projectAssetReferenceSchema,
  rootMidiNote: wholeNumber.min(0).max(127),
  label: instrumentSampleLabelSchema,
});

const fraction = z.number().min(0).max(1);
const genericEnvelope = {
  attackMs: z.number().min(0).max(5000),
  decayMs: z.number().min(0).max(10000),
  sustain: fraction,
  releaseMs: z.number().min(0).max(10000),
};

export const synthFilterEnvelopeSchema = z
  .strictObject({ amountOctaves: z.number().min(-6).max(6), ...genericEnvelope })
  .partial();

export const synthVoiceParamsUpdateSchema = z
  .strictObject({
    waveform: z.enum(["sine", "saw", "square", "triangle"]),
    filterEnabled: z.boolean(),
    filterMode: z.enum(FILTER_MODES),
    filterCutoffHz: z.number().min(20).max(18000),
    filterQ: z.number().min(0.1).max(24),
    gain: fraction,
    ampEnvelope: z.strictObject({ delayMs: z.number().min(0).max(5000), ...genericEnvelope }).partial(),
    filterEnvelope: synthFilterEnvelopeSchema,
  })
  .partial();

/** A whole patch, a change laid over the preset's patch, or null for neither. */
export const trackInstrumentSynthPatchSchema = z.unknown().transform((value, context): TrackSynthPatch | null => {
  if (value === null) return null;
  if (!isVersionedSynthPatch(value)) {
    const update = synthPatchUpdateSchema.safeParse(value);
    if (update.success) return update.data;
    for (const issue of update.error.issues) context.addIssue({ ...issue, input: value } as z.core.$ZodRawIssue);
    return z.NEVER;
  }
  const patch = normalizeSynthPatch(value);
  if (trackPatchHasEmbeddedSampleRef(patch)) {
    context.addIssue({
      code: "custom",
      path: ["oscA", "source", "sampleRef"],
      message: "Tracks cannot persist user-library sample blobs; apply the preset so samples become project assets.",
    });
  }
  return patch;
});

/** What a track is to play through. Nothing in the result is null: what was null is left out. */
export const trackInstrumentSourceSchema = z
  .strictObject({
    levelDb: z.number().min(-24).max(24),
    tone: fraction,
    attack: fraction,
    release: fraction,
    dynamics: fraction,
    synthVoice: synthVoiceParamsUpdateSchema,
    synthPatch: trackInstrumentSynthPatchSchema,
    drumPads: trackDrumPadsSchema,
    samplerSample: trackSamplerSampleSchema.nullable(),
  })
  .partial()
  .transform(({ synthPatch, samplerSample, drumPads, ...source }): TrackInstrumentSettings => {
    const pads = Object.entries(drumPads ?? {}).filter(([, pad]) => pad !== null);
    return {
      ...source,
      ...(synthPatch && { synthPatch }),
      ...(samplerSample && { samplerSample }),
      ...(pads.length > 0 && { drumPads: Object.fromEntries(pads) as Record<string, TrackDrumPad> }),
    };
  });

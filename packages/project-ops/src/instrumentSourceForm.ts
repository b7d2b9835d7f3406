/*
 * Parses the settings that make up a track's sound. The object schemas declared here are strict,
 * so an unknown key is a fault and isn't silently dropped. The schema for the whole source joins
 * the parts, makes each optional, and in a last step leaves out the nulls that some parts accept.
 */
import {
  fieldSchemas,
  INSTRUMENT_MACRO_FIELDS,
  isVersionedSynthPatch,
  normalizeSynthPatch,
  projectAssetReferenceSchema,
  STORED_FILTER_Q,
  SYNTH_AMP_ENVELOPE_FIELDS,
  SYNTH_FILTER_ENVELOPE_FIELDS,
  SYNTH_VOICE_FIELDS,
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

/**
 * Trimming comes before the length check: "  Kick " is kept as "Kick", and a label of blanks alone
 * is refused as too short.
 */
export const instrumentSampleLabelSchema = z.string().trim().min(1).max(255);

export const trackDrumPadSchema = z.strictObject({
  asset: projectAssetReferenceSchema,
  label: instrumentSampleLabelSchema,
});

export const trackDrumPadsSchema = z.record(z.string().regex(MIDI_NOTE_KEY_PATTERN), trackDrumPadSchema.nullable(), {
  // Undefined leaves the wording of any other fault to zod.
  error: ({ code }) => (code === "invalid_key" ? "Drum pad keys must be MIDI notes 0-127" : undefined),
});

export const trackSamplerSampleSchema = z.strictObject({
  asset: projectAssetReferenceSchema,
  rootMidiNote: wholeNumber.min(0).max(127),
  label: instrumentSampleLabelSchema,
});

export const synthFilterEnvelopeSchema = z.strictObject(fieldSchemas(SYNTH_FILTER_ENVELOPE_FIELDS)).partial();

/**
 * `partial()` reaches only one level down, so each envelope needs its own for a change to a single
 * envelope value to pass.
 */
export const synthVoiceParamsUpdateSchema = z
  .strictObject({
    ...fieldSchemas({ ...SYNTH_VOICE_FIELDS, filterQ: STORED_FILTER_Q }),
    ampEnvelope: z.strictObject(fieldSchemas(SYNTH_AMP_ENVELOPE_FIELDS)).partial(),
    filterEnvelope: synthFilterEnvelopeSchema,
  })
  .partial();

/** A whole patch, a change laid over the preset's patch, or null for neither. */
export const trackInstrumentSynthPatchSchema = z.unknown().transform((value, context): TrackSynthPatch | null => {
  if (value === null) return null;
  // A versioned patch is taken as whole and has its gaps filled: `{ version: 2 }` becomes the full
  // default patch. Anything else is a change and stays as sparse as it came, so `{ filter: { q: 1
  // } }` gains no other fields.
  if (!isVersionedSynthPatch(value)) {
    const update = synthPatchUpdateSchema.safeParse(value);
    if (update.success) return update.data;
    // Each fault keeps its path within the patch, and zod puts the outer key before it: a `q` of
    // 99 is reported at `synthPatch.filter.q`.
    for (const issue of update.error.issues) context.addIssue({ ...issue, input: value } as z.core.$ZodRawIssue);
    // What makes the parse fail is the issues added above; this value only satisfies the return
    // type.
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
    ...fieldSchemas(INSTRUMENT_MACRO_FIELDS),
    synthVoice: synthVoiceParamsUpdateSchema,
    synthPatch: trackInstrumentSynthPatchSchema,
    drumPads: trackDrumPadsSchema,
    samplerSample: trackSamplerSampleSchema.nullable(),
  })
  .partial()
  .transform(({ synthPatch, samplerSample, drumPads, ...source }): TrackInstrumentSettings => {
    // With pads `{ 36: pad, 38: null }` only 36 is left; with none left, the key is omitted below.
    const pads = Object.entries(drumPads ?? {}).filter(([, pad]) => pad !== null);
    return {
      ...source,
      ...(synthPatch && { synthPatch }),
      ...(samplerSample && { samplerSample }),
      ...(pads.length > 0 && { drumPads: Object.fromEntries(pads) as Record<string, TrackDrumPad> }),
    };
  });

/*
 * Derives from a finished job what a project needs to know of its sound. musicalPlaceOf gives its
 * note or its length in beats, and buildGeneratedProvenance gathers the record of how it was made.
 * Both branch on the generation kind, and loops take their timing from one shared derivation, so
 * the length and the frame count agree.
 */
import {
  DEFAULT_ROOT_MIDI_NOTE,
  deriveLoopGenerationTiming,
  type GeneratedAssetProvenance,
  generatedAssetProvenanceSchema,
} from "@corvane/sound-catalog";
import type { GeneratedAudioJob } from "./generatedAudioJob.ts";

/** How the sound fits into the music: the note of a one-shot, the length of a clip. */
export function musicalPlaceOf(job: GeneratedAudioJob): { rootMidiNote: number } | { lengthBeats: number } {
  switch (job.generationKind) {
    case "one_shot":
      // Note 0 is kept, since only a missing note falls back to the default.
      return { rootMidiNote: job.request.rootMidiNote ?? DEFAULT_ROOT_MIDI_NOTE };
    case "sample":
      // Uses the length that came out, not the one asked for: 8 seconds at 120 beats a minute are
      // 8 × 120 / 60 = 16 beats.
      return { lengthBeats: (job.normalization.outputDurationSeconds * job.request.generationContext.tempoBpm) / 60 };
    case "loop":
      return { lengthBeats: timingOf(job.request).quarterNoteBeatsPerBar * job.request.bars };
  }
}

/** Kept with the asset for good. Throws for a sound that isn't what its job says. */
export function buildGeneratedProvenance(job: GeneratedAudioJob): GeneratedAssetProvenance {
  const { generationKind, createdAt, request, provider, model, seed, normalization } = job;
  return generatedAssetProvenanceSchema.parse({
    version: 2,
    origin: "generated",
    generationKind,
    generatedAt: createdAt,
    prompt: request.prompt,
    provider,
    model,
    ...(seed !== undefined && { seed }),
    normalization,
    ...provenanceOfKind(job),
  });
}

function provenanceOfKind(job: GeneratedAudioJob): object {
  if (job.generationKind === "one_shot") return musicalPlaceOf(job);
  const { tempoBpm, meter, key } = job.request.generationContext;
  // The key is left out altogether when the request has none.
  const context = { generationTempoBpm: tempoBpm, generationMeter: meter, ...(key && { generationKey: key }) };
  if (job.generationKind === "sample") return { requestedDurationSeconds: job.request.durationSeconds, ...context };
  const { targetFrameCount } = timingOf(job.request);
  return { bars: job.request.bars, targetFrameCount, ...context };
}

type LoopRequest = Extract<GeneratedAudioJob, { generationKind: "loop" }>["request"];

const timingOf = ({ bars, generationContext: context }: LoopRequest) => deriveLoopGenerationTiming({ bars, context });

import {
  beginSoundChoice,
  discardImportedSamples,
  type ImportedSample,
  type ImportFile,
  importSampleFiles,
  type SampleLoadOutcome,
} from "../../media/index.ts";

/** Brings files from the file browser into a track's instrument, unless the track has got another sound meanwhile. */
export async function importForSound(input: {
  readonly trackId: string;
  /** The part of the instrument that they are for. */
  readonly slot: string;
  readonly files: readonly ImportFile[];
  readonly assign: (samples: readonly ImportedSample[]) => Promise<unknown>;
  readonly failure: string;
  readonly warnings: readonly string[];
}): Promise<SampleLoadOutcome> {
  const choice = beginSoundChoice(input.trackId, input.slot);
  const outcome = await importSampleFiles(input.files.map(({ source }) => source));
  if (outcome.status !== "imported" || outcome.samples.length === 0) {
    choice.withdraw();
    return outcome.status === "imported" ? { status: "cancelled" } : outcome;
  }
  const { samples } = outcome;
  if (!choice.settle()) {
    discardImportedSamples(samples);
    return { status: "cancelled" };
  }
  try {
    await input.assign(samples);
  } catch {
    discardImportedSamples(samples);
    return { status: "failed", message: input.failure };
  }
  return { status: "loaded", warnings: input.warnings };
}

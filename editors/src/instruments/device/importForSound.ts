import { type HistoryGesture, inHistoryPlace } from "@corvane/page/project/core";
import {
  beginSoundChoice,
  discardImportedSamples,
  type ImportedSample,
  type ImportFile,
  importSampleFiles,
  type SampleLoadOutcome,
} from "../../media/index.ts";

/** Brings files from the file browser into a track's instrument, unless the track has got another sound meanwhile. */
export const importForSound = (input: SoundFiles): Promise<SampleLoadOutcome> =>
  inHistoryPlace("device", (gesture) => importInPlace(input, gesture));

/** For who opens a file in the file browser, and may have another view than the instrument's before him. */
export function replacedSoundNotice(trackName: string, [first, ...more]: readonly string[]): readonly string[] {
  if (first === undefined) return [];
  return more.length === 0
    ? [`“${first}” was replaced in the instrument of “${trackName}”. Undo brings it back.`]
    : [`${more.length + 1} sounds were replaced in the instrument of “${trackName}”. Undo brings them back.`];
}

interface SoundFiles {
  readonly trackId: string;
  /** The part of the instrument that they are for. */
  readonly slot: string;
  readonly files: readonly ImportFile[];
  readonly assign: (samples: readonly ImportedSample[], gesture: HistoryGesture) => Promise<unknown>;
  readonly failure: string;
  readonly warnings: readonly string[];
}

async function importInPlace(input: SoundFiles, gesture: HistoryGesture): Promise<SampleLoadOutcome> {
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
    await input.assign(samples, gesture);
  } catch {
    discardImportedSamples(samples);
    return { status: "failed", message: input.failure };
  }
  return { status: "loaded", warnings: [...input.warnings, ...outcome.warnings] };
}

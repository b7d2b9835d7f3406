/*
 * Puts an imported file into the sampler's single slot. loadSampleOntoSampler serves files that
 * arrive from outside the card, and the smaller helpers are shared with useSamplerSample, so both
 * ways store the same shape and use the same words for skipped files.
 */
import { getProjectView } from "@corvane/page/project/read";
import type { TrackSamplerSample } from "@corvane/sound-catalog";
import type { ImportedSample, ImportFile, SampleLoadOutcome } from "../../media/index.ts";
import { importForSound, replacedSoundNotice } from "../device/importForSound.ts";
import { persistDeviceEdit } from "../device/persistDeviceEdit.ts";
import { sampleLabel } from "../device/sampleLabel.ts";
import { presetLabel } from "../library/selector/shownSelection.ts";

const LABEL_MAX_LENGTH = 255;
const MIDDLE_C = 60;

/** The one slot of the instrument. */
export const SAMPLER_SLOT = "sampler";

/**
 * The root note starts at 60 whatever pitch was recorded; the user corrects it later through
 * setRootNote.
 */
export const samplerSampleOf = ({ asset, name }: ImportedSample): TrackSamplerSample => ({
  asset: { ...asset },
  rootMidiNote: MIDDLE_C,
  label: sampleLabel(name, LABEL_MAX_LENGTH),
});

/**
 * Expects only the files that are left out, not the one that is used. One name is quoted, two give
 * "2 other files were", and none gives null, so that no warning appears.
 */
export function skippedSamplerFilesMessage(names: readonly string[]): string | null {
  if (names.length === 0) return null;
  const skipped = names.length === 1 ? `“${names[0]}” was` : `${names.length} other files were`;
  return `The sampler holds one sample, so ${skipped} skipped.`;
}

/** Lets the track play the first of the files. */
export async function loadSampleOntoSampler(trackId: string, files: readonly ImportFile[]): Promise<SampleLoadOutcome> {
  if (files.length === 0) return { status: "cancelled" };
  const warning = skippedSamplerFilesMessage(files.slice(1).map(({ name }) => name));
  // Read before the import, because afterwards the track would already carry the label of the new
  // sample.
  const track = getProjectView().tracks.get(trackId);
  // A sample of the user's own is named before the preset, as it is what was heard. Without either
  // there is nothing to report as replaced. A name found here also proves that the track exists,
  // which the later track!.name relies on.
  const former = track?.instrumentSource?.samplerSample?.label ?? (track?.presetId && presetLabel(track.presetId));
  return importForSound({
    trackId,
    slot: SAMPLER_SLOT,
    files: files.slice(0, 1),
    assign: ([sample], gesture) =>
      persistDeviceEdit(trackId, { instrumentSource: { samplerSample: samplerSampleOf(sample!) } }, gesture),
    failure: "The sample couldn't be added.",
    warnings: [...(warning ? [warning] : []), ...(former ? replacedSoundNotice(track!.name, [former]) : [])],
  });
}

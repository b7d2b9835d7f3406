/*
 * Loads files onto the pads of a track from outside the drum editor, and words the notices about
 * replaced and skipped ones. `loadSamplesOntoDrumPads` picks the first pad, cuts the files down to
 * the pads there are and leaves the import to `importForSound`, which calls back to place the
 * samples. The drum editor uses the same notices for its own drops.
 */
import { getProjectView } from "@corvane/page/project/read";
import { drumPadsOfTrack } from "@corvane/playback/library";
import type { ImportFile, SampleLoadOutcome } from "../../media/index.ts";
import { importForSound, replacedSoundNotice } from "../device/importForSound.ts";
import { persistDeviceEdit } from "../device/persistDeviceEdit.ts";
import { drumPadGridPlace, drumPadGridStore } from "./drumPadGridSlice.ts";
import { windowNotes } from "./drumPadWindow.ts";
import { padCountFrom, placeSamplesOnDrumPads } from "./placeSamplesOnDrumPads.ts";

/** Puts files on the selected pad and those above it, or on the first free one in view. */
export async function loadSamplesOntoDrumPads(
  trackId: string,
  files: readonly ImportFile[],
): Promise<SampleLoadOutcome> {
  const track = getProjectView().tracks.get(trackId);
  if (!track) return { status: "failed", message: "The selected track is no longer in the project." };
  const pads = drumPadsOfTrack(track);
  const occupied = new Set(pads.map(({ midiNote }) => midiNote));
  const { windowStart, selectedNote } = drumPadGridPlace(drumPadGridStore.getState(), trackId);
  // A selected pad is taken even if it is occupied. Only without a selection is a free one looked
  // for, from the lowest note in view upwards, and pads out of view aren't tried.
  const target = selectedNote ?? windowNotes(windowStart).find((note) => !occupied.has(note));
  if (target === undefined) {
    return { status: "failed", message: "Every pad in view holds a sample. Select a pad to replace it." };
  }
  // Files are cut from the end: of five with room for two, the last three are skipped and reported
  // in a warning.
  const count = padCountFrom(target);
  const skipped = files.slice(count).map(({ name }) => name);
  return importForSound({
    trackId,
    slot: String(target),
    files: files.slice(0, count),
    // Runs only once the files are imported. The gesture is passed on because `persistDeviceEdit`
    // would otherwise begin one of its own.
    assign: (samples, gesture) =>
      placeSamplesOnDrumPads(trackId, target, samples, (edit) => persistDeviceEdit(trackId, edit, gesture)),
    failure: "The samples couldn't be loaded onto the pads.",
    warnings: [
      ...(skipped.length === 0 ? [] : [`Drum pads end at note 127, so ${skippedFiles(skipped)} skipped.`]),
      ...replacedPadsNotice(trackId, target, files.length),
    ],
  });
}

/** Asked before the samples are there. */
export function replacedPadsNotice(trackId: string, firstNote: number, count: number): readonly string[] {
  const track = getProjectView().tracks.get(trackId);
  if (!track) return [];
  // The end is exclusive: 36 with a count of 3 covers 36 to 38, and a count of 0 covers nothing.
  const replaced = drumPadsOfTrack(track).filter(
    ({ midiNote }) => midiNote >= firstNote && midiNote < firstNote + count,
  );
  return replacedSoundNotice(
    track.name,
    replaced.map(({ label }) => label),
  );
}

/** What a drop on a pad leaves out. */
export const skippedPadFilesMessage = (names: readonly string[]): string | null =>
  names.length === 0 ? null : `${skippedFiles(names)} skipped. Pads take audio files, up to note 127.`;

/**
 * Includes the verb, which depends on the number: “a.wav” was, 3 files were. Both callers rule out
 * an empty list first.
 */
const skippedFiles = (names: readonly string[]): string =>
  names.length === 1 ? `“${names[0]}” was` : `${names.length} files were`;

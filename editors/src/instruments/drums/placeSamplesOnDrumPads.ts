/*
 * Lays imported samples on consecutive drum pads from a target note upwards, saves them as one
 * edit of the track's instrument source, and then selects the target pad. Samples that would land
 * past the highest MIDI note are released and handed back to the caller.
 */
import { MIDI_NOTE_MAX } from "@corvane/page/project/read";
import type { TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";
import { discardImportedSamples, type ImportedSample, lastPathSegment } from "../../media/index.ts";
import { sampleLabel } from "../device/sampleLabel.ts";
import { drumPadGridStore } from "./drumPadGridSlice.ts";

const LABEL_MAX_LENGTH = 64;

type PersistPads = (edit: { readonly instrumentSource: TrackInstrumentSourceUpdate }) => Promise<unknown>;

/** How many samples fit, one a pad, from the note upwards. */
export const padCountFrom = (note: number): number =>
  note >= 0 && note <= MIDI_NOTE_MAX ? MIDI_NOTE_MAX + 1 - note : 0;

/** Answers the samples that didn't fit. They are released again. */
export async function placeSamplesOnDrumPads(
  trackId: string,
  targetNote: number,
  samples: readonly ImportedSample[],
  persist: PersistPads,
): Promise<readonly ImportedSample[]> {
  // A target of MIDI_NOTE_MAX - 1 leaves room for 2, so of three samples the third is skipped. A
  // target outside the range gives 0: everything is skipped and nothing is persisted.
  const count = padCountFrom(targetNote);
  const placed = samples.slice(0, count);
  const skipped = samples.slice(count);
  if (placed.length > 0) {
    const pads = placed.map(({ asset, name }, index) => {
      const label = sampleLabel(lastPathSegment(name), LABEL_MAX_LENGTH);
      return [targetNote + index, { asset: { ...asset }, label }] as const;
    });
    // The selection waits for the save, so a rejected save leaves the selected pad as it was.
    await persist({ instrumentSource: { drumPads: Object.fromEntries(pads) } });
    drumPadGridStore.getState().selectDrumPad(trackId, targetNote);
  }
  discardImportedSamples(skipped);
  return skipped;
}

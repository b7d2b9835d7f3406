/*
 * Connects the sampler card to file import, dropping and root note edits for the one sample the
 * track may have. Dropped and chosen files both go through useSampleImport into SAMPLER_SLOT and
 * are stored by its assign callback, while the root note is changed through useSoundEdit.
 */
import type { TrackInstrumentSource } from "@corvane/sound-catalog";
import { useSampleDrop, useSampleImport } from "../../media/index.ts";
import type { ChangeSound } from "../device/chosenSound.ts";
import { useSoundEdit } from "../device/useSoundEdit.ts";
import { useIsAssetMissing } from "../previews/useProjectAssetRecord.ts";
import { SAMPLER_SLOT, samplerSampleOf, skippedSamplerFilesMessage } from "./samplerSample.ts";

/** The user's own sample, which the sampler plays in place of an instrument of the library. */
export function useSamplerSample(input: {
  readonly trackId: string;
  readonly instrumentSource: Pick<TrackInstrumentSource, "samplerSample">;
  readonly onSoundChange: ChangeSound;
  /** Files can be dropped. */
  readonly enabled: boolean;
}) {
  const { trackId, onSoundChange, enabled } = input;
  const sample = input.instrumentSource.samplerSample;
  const edit = useSoundEdit(onSoundChange);
  const samples = useSampleImport<string>({
    trackId,
    // The gesture of the import is passed on with the change, which is why this calls
    // onSoundChange itself and not edit.
    assign: (_, [imported], gesture) =>
      onSoundChange({ instrumentSource: { samplerSample: samplerSampleOf(imported!) } }, gesture),
    // Names the current source by asset and content. It changes when another file is loaded, but
    // not when only the root note moves.
    sampleKey: () => (sample ? `${sample.asset.assetId}:${sample.asset.contentHash}` : "catalog"),
    skippedMessage: skippedSamplerFilesMessage,
  });
  const drop = useSampleDrop({ enabled, onSamples: (dropped) => void samples.dropSamples(SAMPLER_SLOT, dropped) });
  const isMissing = useIsAssetMissing(sample?.asset.assetId);
  // An import error takes precedence over the message about a missing file.
  return {
    sample,
    error: samples.errors.get(SAMPLER_SLOT) ?? (isMissing ? "Sample file is missing" : null),
    dropState: drop.state,
    dropProps: drop.dropProps,
    chooseFile: () => void samples.chooseFile(SAMPLER_SLOT),
    setRootNote(value: number) {
      // Whole notes from 0 to 127 only: 60.4 becomes 60 and 130 becomes 127. If that is the note
      // already stored, no edit is made.
      const rootMidiNote = Math.min(127, Math.max(0, Math.round(value)));
      if (sample && rootMidiNote !== sample.rootMidiNote) {
        // The whole sample is written again, so the asset and the label stay with the new note.
        edit({ instrumentSource: { samplerSample: { ...sample, rootMidiNote } } });
      }
    },
  };
}

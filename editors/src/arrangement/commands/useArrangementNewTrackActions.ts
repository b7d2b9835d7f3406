import { createAudioTrack, createMidiTrack, useMidiUpload } from "@corvane/page/project/edit";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { useAudioImport } from "../../media/index.ts";
import { useWarning } from "../useWarning.ts";
import { pickMidiFile } from "./pickMidiFile.ts";

export type NewTrackActions = ReturnType<typeof useArrangementNewTrackActions>;

/** The ways in which tracks come into a project. The toolbar, the menus and the empty project share them. */
export function useArrangementNewTrackActions() {
  const warn = useWarning();
  const settings = useOptionalUserSettings();
  const upload = useMidiUpload({
    destinationPreference: settings?.settings.midi_import_destination,
    splitPreference: settings?.settings.midi_import_split,
    onRemember: (answer) => settings?.updateUserSettings(answer),
  });
  const audio = useAudioImport({ onError: (error) => warn(error, "Audio import failed") });
  return {
    isUploading: upload.isUploading,
    uploadError: upload.error,
    importDialog: upload.importDialog,
    isAudioImporting: audio.isImporting,
    audioImportError: audio.error,
    audioImportWarning: audio.warning,
    createMidiTrack() {
      upload.clearError();
      createMidiTrack().catch((error) => warn(error, "Failed to create track"));
    },
    createAudioTrack() {
      createAudioTrack().catch((error) => warn(error, "Failed to create audio track"));
    },
    async importMidi() {
      upload.clearError();
      await upload.uploadMidi(await pickMidiFile());
    },
    importAudio() {
      audio.clearError();
      audio.clearWarning();
      void audio.createAudioTrackAndImport();
    },
  };
}

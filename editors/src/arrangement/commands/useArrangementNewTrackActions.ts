import { shellStore } from "@corvane/page/appState";
import { createAudioTrack, createMidiTrack, useMidiUpload } from "@corvane/page/project/edit";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { useLatest, usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useMemo, useRef } from "react";
import { chooseDevicesAndTell, useAudioImport } from "../../media/index.ts";
import { isTakeInProject } from "../../recording/recordingSlice.ts";
import { notePlaceInSong } from "../../transport/commands/placeInSong.ts";
import { focusChosen } from "../focusChosen.ts";
import { takeKeys } from "../takeKeys.ts";
import { useWarning } from "../useWarning.ts";
import { pickMidiFile } from "./pickMidiFile.ts";

export type NewTrackActions = ReturnType<typeof useArrangementNewTrackActions>;

/**
 * The ways in which tracks come into a project. The toolbar, the menus and the empty project share them. What comes in is
 * chosen, and the next keys mean it.
 */
export function useArrangementNewTrackActions() {
  const warn = useWarning();
  const adapter = usePlatformAdapter();
  const settings = useOptionalUserSettings();
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  /** While it is there, it shows them under itself. It goes with the arrangement, also when another project is opened. */
  const isToldByToolbar = () => isShown.current && shellStore.getState().tracksPanelVisible;
  const upload = useMidiUpload({
    destinationPreference: settings?.settings.midi_import_destination,
    splitPreference: settings?.settings.midi_import_split,
    chooseDevices: (parts) => chooseDevicesAndTell(parts, (text) => adapter.notify("warn", text)),
    notePlace: notePlaceInSong,
    isTakeInProject,
    // The selected track may have taken it, and then no new one leads the focus on.
    onSuccess: focusChosen,
    onNotice: (text) => adapter.notify("info", text),
    onError: (error) => !isToldByToolbar() && warn(error, error.message),
    onRemember: (answer) => settings?.updateUserSettings(answer),
  });
  const audio = useAudioImport({
    onError: (error) => !isToldByToolbar() && warn(error, error.message),
    onWarning: (text) => !isToldByToolbar() && adapter.notify("warn", text),
  });
  const { isUploading, error: uploadError, importDialog } = upload;
  const { isImporting: isAudioImporting, error: audioImportError, warning: audioImportWarning } = audio;
  const latest = useLatest({
    warn,
    upload,
    audio,
    /** The toolbar has room for one message: what it still says of an earlier import would hide the next one's. */
    clearMessages() {
      upload.clearError();
      audio.clearError();
      audio.clearWarning();
    },
  });
  // The same while nothing changes: the arrangement renders with each step of a zoom, and its toolbar needn't.
  return useMemo(
    () => ({
      isUploading,
      uploadError,
      importDialog,
      isAudioImporting,
      audioImportError,
      audioImportWarning,
      async createMidiTrack() {
        takeKeys("tracks");
        latest.current.clearMessages();
        return createMidiTrack().catch((error) => latest.current.warn(error, "Failed to create track"));
      },
      async createAudioTrack() {
        takeKeys("tracks");
        latest.current.clearMessages();
        return createAudioTrack().catch((error) => latest.current.warn(error, "Failed to create audio track"));
      },
      async importMidi() {
        takeKeys("arrangement");
        latest.current.clearMessages();
        await latest.current.upload.uploadMidi(await pickMidiFile());
      },
      importAudio() {
        takeKeys("arrangement");
        latest.current.clearMessages();
        void latest.current.audio.createAudioTrackAndImport();
      },
    }),
    [latest, isUploading, uploadError, importDialog, isAudioImporting, audioImportError, audioImportWarning],
  );
}

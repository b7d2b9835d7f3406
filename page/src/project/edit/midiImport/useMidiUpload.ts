/*
 * Brings a picked MIDI file into the open project as tracks, and gives the view an error text, a
 * busy flag and a dialog to show. A file passes from the checks in `uploadMidi` to the parsing in
 * `readAndImport`, then to `importIntoProject`, which settles destination, timing and split, asks
 * for devices and hands one request to `importMidiParts`. The project's id is noted before the
 * file is read and compared again after each wait up to that request, as another project may be
 * open by then. Failures on this path end in `report`, while a cancelled question ends silently as
 * null.
 */
import { MIDI_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import {
  importMidiFileToRavoScript,
  type MidiFileImport,
  type MidiPartSound,
  resolveMeter,
} from "@corvane/midi-shared";
import { isAudioTrack } from "@corvane/project-ops";
import { type ReactNode, useEffect, useState } from "react";
import { clampTempoBpm } from "../../../api/tempo.ts";
import { getAppView } from "../../../appState/appView.ts";
import { holdWindow } from "../../../desktop/index.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { messageOf } from "../../../log/messageOf.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { inHistoryPlace } from "../../core/history/reserveHistoryPlace.ts";
import { importedTrackBaseName } from "../../read/midiFiles/fileNames.ts";
import { midiImportLayout, midiImportTrackParts } from "../../read/midiFiles/importLayout.ts";
import { mergedPartsNotice, midiImportNotices, playsOtherSound } from "../../read/midiFiles/importNotices.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import type { InstrumentAssignment } from "../../read/parameters/instrumentChange.ts";
import { endedCrossfadesNotice, recordingsNotice } from "../../read/recordingsNotice.ts";
import { projectHasContent } from "../../read/selectors/projectMembership.ts";
import { importMidiParts } from "../importing/runImportPlan.ts";
import { isStillOpen } from "../openEntities.ts";
import { noteUserPlace, type UserPlace } from "../userPlace.ts";
import {
  decideMidiImportPrompt,
  decideMidiImportTiming,
  type MidiImportDestinationPreference,
  type MidiImportSplitPreference,
  trackHasContent,
} from "./decideMidiImport.ts";
import { leftTooEarly } from "./leftTooEarly.ts";
import { type MidiImportDecisionOptions, useMidiImportDecision } from "./useMidiImportDecision.tsx";

interface MidiUploadOptions extends MidiImportDecisionOptions {
  readonly destinationPreference?: MidiImportDestinationPreference;
  readonly splitPreference?: MidiImportSplitPreference;
  /** For each part what plays it; the default instrument where it answers nothing. */
  readonly chooseDevices?: (parts: readonly MidiPartSound[]) => Promise<readonly (InstrumentAssignment | undefined)[]>;
  /** What was imported is opened only for a user who is still there when it has come. */
  readonly notePlace?: () => UserPlace;
  /** Whether something that has no clip yet belongs to the song's tempo. */
  readonly isTakeInProject?: () => boolean;
  /**
   * Called before the notices, with the id of the track that the import has returned. A cancelled
   * import calls neither this nor `onError`.
   */
  readonly onSuccess?: (trackId: string) => void;
  readonly onError?: (error: Error) => void;
  /** For the user, after an import that couldn't keep everything. */
  readonly onNotice?: (text: string) => void;
}

interface MidiUpload {
  /**
   * Resolves after a refused file, a failed import or a cancelled question too, so that it has
   * resolved doesn't mean that anything was imported.
   */
  readonly uploadMidi: (file: File | null | undefined) => Promise<void>;
  /**
   * True only once the question is settled, until the import has ended: not while the file is read
   * or the dialog is open.
   */
  readonly isUploading: boolean;
  readonly error: string | null;
  readonly clearError: () => void;
  /** For the view to show. */
  readonly importDialog: ReactNode;
}

interface ImportedMidi {
  readonly trackId: string;
  readonly trackName: string;
  /** The former name of a track whose clips were replaced without a question, as the user has once chosen for all imports. */
  readonly refilledTrack: string | null;
  /** Whether the first part plays with what its track had, where that isn't what the user has chosen it for. */
  readonly keepsOtherSound: boolean;
}

const replacedClipsText = (trackName: string): string =>
  `The import has replaced all clips on “${trackName}”. Undo brings them back. To be asked before, open Settings, Editor.`;

const keptSoundText = (trackName: string): string =>
  `“${trackName}” plays with the sound that its track already had, not with the file's. For another, open the track's list of sounds.`;

const ERROR_SHOWN_MS = 5000;
const FAILED = "Failed to upload MIDI file.";

/** Imports a MIDI file that the user has picked into the open project. */
export function useMidiUpload({
  destinationPreference = "ask",
  splitPreference = "ask",
  onRemember,
  chooseDevices,
  notePlace = noteUserPlace,
  isTakeInProject,
  onSuccess,
  onError,
  onNotice,
}: MidiUploadOptions): MidiUpload {
  // The import waits inside `decide` until the dialog is answered, so a view that doesn't render
  // it would leave the import hanging.
  const { decide, dialog } = useMidiImportDecision({ onRemember });
  const [isUploading, setIsUploading] = useState(false);
  const [error, setError] = useState<Error | null>(null);
  // Depends on the error object, not on its text. `report` makes a new one each time, so the same
  // failure twice in a row clears the old timer and is shown for the full five seconds again.
  useEffect(() => {
    if (!error) return;
    const timer = setTimeout(() => setError(null), ERROR_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [error]);

  function report(text: string) {
    const reported = new Error(text);
    setError(reported);
    onError?.(reported);
  }

  // A picker that was emptied gives no file: nothing happens, and an earlier error stays. The type
  // and size are checked before a place in the history is taken, so a refused file takes none.
  async function uploadMidi(file: File | null | undefined): Promise<void> {
    if (!file) return;
    if (!isMidiFile(file)) {
      pageLogger.warn("[useMidiUpload] Invalid file type:", file.type);
      return report("Please upload a .mid file.");
    }
    // A file of exactly the limit still passes.
    if (file.size > MIDI_FILE_MAX_BYTES) {
      pageLogger.warn("[useMidiUpload] File too large:", file.size);
      return report("MIDI file is too large (max 10MB).");
    }
    setError(null);
    // Also an undo that is pressed while the file is read is meant for it.
    await inHistoryPlace("arrangement", (gesture) => readAndImport(file, gesture));
  }

  // Parsing and importing fail apart from each other: an unreadable file gets one of two fixed
  // texts, while an error from the import is shown with its own message where it has one.
  async function readAndImport(file: File, gesture: HistoryGesture): Promise<void> {
    // Another one may be open once the file is read.
    const { projectId } = getAppView();
    if (!projectId) return report("No project selected.");
    let midi: MidiFileImport;
    try {
      midi = await importMidiFileToRavoScript(file);
    } catch (error) {
      pageLogger.error("[useMidiUpload] Failed to parse MIDI file:", error);
      return report(/bad midi file/i.test(errorMessageOf(error, "")) ? "Error: Bad MIDI File" : FAILED);
    }
    // Taken after the parsing, so that what the user has edited while the file was read isn't put
    // down to the import when the notices compare before and after.
    const before = getAppView();
    try {
      const imported = await importIntoProject(projectId, file.name, midi, gesture);
      if (!imported) return;
      const { trackId, trackName, refilledTrack, keepsOtherSound } = imported;
      onSuccess?.(trackId);
      // Read after the import, so it is the tempo the project has now. If the file's 90 has
      // replaced the project's 120, the notices are worked out with 90.
      const { tempo } = getAppView().activeCompositionSettings;
      const notices = [
        ...(refilledTrack === null ? [] : [replacedClipsText(refilledTrack)]),
        ...(keepsOtherSound ? [keptSoundText(trackName)] : []),
        ...(splitPreference === "merge" ? mergedPartsNotice([{ name: file.name, midi }]) : []),
        ...recordingsNotice(before, tempo),
        ...endedCrossfadesNotice(before, getAppView()),
        ...midiImportNotices(tempo, file.name, midi),
      ];
      for (const notice of notices) onNotice?.(notice);
    } catch (error) {
      pageLogger.error("[useMidiUpload] Failed to upload MIDI file:", error);
      // The store says so where only the user can help, such as when the disk is full.
      report(messageOf(error, FAILED));
    }
  }

  /** Null when the user cancels. */
  async function importIntoProject(
    projectId: string,
    fileName: string,
    midi: MidiFileImport,
    gesture: HistoryGesture,
  ): Promise<ImportedMidi | null> {
    const baseName = importedTrackBaseName(fileName);
    // Throws instead of returning, so that the text reaches the user through the `catch` in
    // `readAndImport`.
    const requireOpen = () => {
      if (!isStillOpen(projectId)) throw new Error(leftTooEarly([{ name: baseName }]));
    };
    requireOpen();
    // Stays as it was before the question. Whatever may change while the user thinks, such as
    // whether the selected track still exists, has to be read from `getAppView` again.
    const view = getAppView();
    const selectedTrack = view.entities.tracks.get(view.trackId);
    const hasContent = selectedTrack !== undefined && trackHasContent(view, selectedTrack.id);
    const partCount = midi.tracks.length;
    // Clamped once here, so that the comparison, the question and the import all work with the
    // same tempo.
    const fileTiming = { tempo: clampTempoBpm(midi.tempo), timeSignature: midi.timeSignature };
    const projectTiming = {
      tempo: view.activeCompositionSettings.tempo,
      timeSignature: getActiveTimeSignature(view),
    };
    const prompt = decideMidiImportPrompt({
      selectedTrack: selectedTrack ? { id: selectedTrack.id, isAudio: isAudioTrack(selectedTrack), hasContent } : null,
      preference: destinationPreference,
      splitPreference,
      partCount,
      timing: decideMidiImportTiming({
        fileTiming,
        projectTiming,
        projectHasContent: projectHasContent(view) || (isTakeInProject?.() ?? false),
      }),
    });
    // Comes back at once with the prompt's own values when nothing is to be asked, or when the
    // view has gone while the file was read.
    const decision = await decide(prompt, {
      ...prompt,
      fileName: baseName,
      selectedTrackName: selectedTrack?.name ?? null,
      partCount,
      fileTiming,
      projectTiming,
    });
    // Also null when the view goes while the dialog is open, or when another import's question
    // takes its place.
    if (!decision) return null;
    requireOpen();

    // Noted only after the answer, so that moving about before it doesn't count as having left.
    const isStillThere = notePlace();
    // Held from here on, because the waits above may end in a return or a throw that never reaches
    // the `finally`.
    const releaseWindow = holdWindow("file");
    setIsUploading(true);
    try {
      const parts = midiImportTrackParts(midiImportLayout(midi, decision.split), baseName);
      const devices = await chooseDevices?.(parts);
      // The devices may have taken long to come. This is the last check before the project is
      // changed.
      requireOpen();
      // An overwrite needs its track to be there still. If it was deleted during the question or
      // the wait for devices, the parts go to a new track, although the decision says "overwrite".
      // Without `chooseDevices`, each part's device is undefined.
      const request = {
        parts: parts.map((part, index) => ({ ...part, device: devices?.[index] })),
        encodedMeter: resolveMeter(midi.timeSignature),
        destination:
          decision.destination === "overwrite" && selectedTrack && getAppView().entities.tracks.has(selectedTrack.id)
            ? ({ kind: "overwrite", trackId: selectedTrack.id } as const)
            : ({ kind: "new-track", belowTrackId: selectedTrack?.id ?? null } as const),
        timing: decision.applyFileTiming ? fileTiming : null,
      };
      const { trackId, trackIds } = await importMidiParts(request, { isStillThere, gesture });
      // The track can be missing from the view, for instance when another project was opened
      // during the import. Then the file's base name stands in, and nothing is said about its
      // sound.
      const track = getAppView().entities.tracks.get(trackId);
      const trackName = track?.name ?? baseName;
      pageLogger.info("[useMidiUpload] Successfully imported MIDI file:", trackName);
      const lines = parts.flatMap(({ ravoscript }) => ravoscript.split("\n"));
      // Counts the lines that aren't blank, over all parts: a part with the text "a\n\nb\n" splits
      // into four pieces, of which two count.
      const noteCount = lines.filter((line) => line.trim() !== "").length;
      telemetryTracker.track("midi_import", projectId, { trackId, noteCount, fileName, trackCount: trackIds.length });
      // The question says that the track keeps its instrument.
      const isUnasked = request.destination.kind === "overwrite" && !prompt.askDestination;
      const [first] = request.parts;
      // `refilledTrack` has the name from before the import and `trackName` the one after it. A
      // track that was empty before has lost nothing, so it isn't named as refilled even when
      // nobody was asked.
      return {
        trackId,
        trackName,
        refilledTrack: isUnasked && hasContent && selectedTrack ? selectedTrack.name : null,
        keepsOtherSound: isUnasked && !!first && !!track && playsOtherSound(first, track, parts.length > 1),
      };
    } finally {
      // Runs after a failure as well: otherwise the window would stay held and the view busy.
      releaseWindow();
      setIsUploading(false);
    }
  }

  return {
    uploadMidi,
    isUploading,
    error: error?.message ?? null,
    clearError: () => setError(null),
    importDialog: dialog,
  };
}

const MIDI_TYPES = ["audio/midi", "audio/mid"];

/**
 * Either sign is enough: "song.MID" passes without a type, and a file without the extension passes
 * as "audio/midi". "song.mid.zip" needs the type, as the extension must come last.
 */
const isMidiFile = ({ name, type }: File): boolean => /\.midi?$/i.test(name) || MIDI_TYPES.includes(type);

import type { MidiFileImport } from "@corvane/midi-shared";
import { clampTempoBpm } from "@corvane/page/api";
import { getAppView } from "@corvane/page/appState";
import {
  decideMidiImportPrompt,
  decideMidiImportTiming,
  type ImportTiming,
  type MidiImportSplitPreference,
  type useMidiImportDecision,
} from "@corvane/page/project/edit";
import { getActiveTimeSignature, importedTrackBaseName, projectHasContent } from "@corvane/page/project/read";
import { isTakeInProject } from "../../recording/recordingSlice.ts";

export interface ReadMidiFile {
  readonly name: string;
  readonly midi: MidiFileImport;
}

export interface MidiImportQuestions {
  readonly decideMidi: ReturnType<typeof useMidiImportDecision>["decide"];
  readonly splitPreference: MidiImportSplitPreference;
}

export interface MidiImportOptions {
  /** Each part of a file becomes a track. */
  readonly split: boolean;
  /** What the project takes over. */
  readonly timing: ImportTiming | null;
}

/** Asks once for all MIDI files of an import what has to be asked. Null when the user cancels. */
export async function decideMidiImportOptions(
  files: readonly ReadMidiFile[],
  { decideMidi, splitPreference }: MidiImportQuestions,
): Promise<MidiImportOptions | null> {
  const first = files[0];
  if (!first) return { split: false, timing: null };
  const withParts = files.find(({ midi }) => midi.tracks.length > 1);
  const partCount = withParts?.midi.tracks.length ?? 1;
  const fileTiming = { tempo: clampTempoBpm(first.midi.tempo), timeSignature: first.midi.timeSignature };
  const view = getAppView();
  const projectTiming = { tempo: view.activeCompositionSettings.tempo, timeSignature: getActiveTimeSignature(view) };
  const prompt = decideMidiImportPrompt({
    // Where the files go is settled by the drop or by the selection.
    selectedTrack: null,
    preference: "new-track",
    splitPreference,
    partCount,
    timing: decideMidiImportTiming({
      fileTiming,
      projectTiming,
      projectHasContent: projectHasContent(view) || isTakeInProject(),
    }),
  });
  const decision = await decideMidi(prompt, {
    ...prompt,
    fileName: importedTrackBaseName((withParts ?? first).name),
    selectedTrackName: null,
    partCount,
    fileTiming,
    projectTiming,
  });
  return decision && { split: decision.split, timing: decision.applyFileTiming ? fileTiming : null };
}

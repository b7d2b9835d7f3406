/*
 * Writes the notes of a project or of one track as MIDI files and hands them to wherever the app
 * runs. With a desktop bridge the files go into a folder, and the answer says how many and where.
 * In a browser a project becomes one zip to download, while a single track is offered to the file
 * picker first and downloaded if that doesn't save it. Both ways answer null there, as they do
 * when the user cancels on the desktop. Telemetry comes last, so a cancelled or failed export
 * isn't counted.
 */
import { diskFailureMessage, type MidiFile } from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { exportMidiTracksZip } from "@corvane/page/project/edit";
import {
  getActiveTimeSignature,
  listProjectTrackIds,
  notesToMidiFile,
  type ProjectedNote,
  sanitizeFileBaseName,
  selectNotesByTrack,
  trackDeviceKind,
} from "@corvane/page/project/read";
import { telemetryTracker } from "@corvane/page/telemetry";
import { lastPathSegment } from "../drops/browserFileDrag.ts";

export const MIDI_EXPORT_FAILED_MESSAGE = "MIDI export failed.";
const MIDI_TYPE = "audio/midi";

interface MidiTrack {
  readonly name: string;
  /** The name as far as a file can have it. */
  readonly fileBaseName: string;
  /**
   * Never empty in what `collectProjectMidiTracks` returns, as tracks without notes are filtered
   * out there.
   */
  readonly notes: readonly ProjectedNote[];
  readonly percussion: boolean;
}

export interface SavedMidiFiles {
  readonly count: number;
  readonly folderName: string;
  readonly exportId: string;
}

/**
 * Writes a MIDI file for each track that has notes. Fails with a text for the user; answers nothing when no file was
 * saved, or a browser has saved it and says so itself.
 */
export async function exportProjectMidi(view: AppView): Promise<SavedMidiFiles | null> {
  const tracks = collectProjectMidiTracks(view);
  // Checked before anything is built or asked, so that the user isn't led to a folder for nothing.
  if (tracks.length === 0) throw new Error("There are no notes to export.");
  const { tempo } = view.activeCompositionSettings;
  const timeSignature = getActiveTimeSignature(view);
  const projectName = view.projectName || "Corvane Project";
  let saved: SavedMidiFiles | null = null;
  if (desktopBridge()) {
    saved = await saveIntoFolder(buildMidiExportFiles(tracks, tempo, timeSignature), view, "MIDI files");
    // Null from the folder means cancelled, and leaving here skips the telemetry. In the browser
    // null is the usual answer and the code goes on.
    if (!saved) return null;
  } else {
    try {
      const { blob, fileName } = exportMidiTracksZip(tracks, tempo, projectName, timeSignature)!;
      downloadFile(blob, fileName);
    } catch (error) {
      throw midiExportFailure("MIDI zip", error);
    }
  }
  telemetryTracker.track("midi_export_project", view.projectId, { trackCount: tracks.length, projectName });
  return saved;
}

/** In the order of the project. A track without a name is called by its place there. */
export function collectProjectMidiTracks(view: AppView): readonly MidiTrack[] {
  const notesByTrack = selectNotesByTrack(view);
  return listProjectTrackIds(view)
    .map((id, index) => {
      // Counted before the tracks without notes are dropped. If the second of three is empty, an
      // unnamed third is still "Track 3".
      const place = `Track ${index + 1}`;
      const name = view.entities.tracks.get(id)?.name || place;
      return {
        name,
        fileBaseName: sanitizeFileBaseName(name, place),
        notes: notesByTrack[id] ?? [],
        percussion: playsDrums(view, id),
      };
    })
    .filter(({ notes }) => notes.length > 0);
}

function playsDrums({ entities }: AppView, trackId: string): boolean {
  const track = entities.tracks.get(trackId);
  return track !== undefined && trackDeviceKind(track) === "drums";
}

/** Some systems take "Bass.mid" and "bass.mid" for the same file. */
function buildMidiExportFiles(tracks: readonly MidiTrack[], tempo: number, timeSignature: string): MidiFile[] {
  // Holds the names in lower case, while the files keep their own spelling. "Bass" and "bass"
  // become "Bass.mid" and "bass (2).mid".
  const taken = new Set<string>();
  return tracks.map(({ name, fileBaseName, notes, percussion }) => {
    let free = fileBaseName;
    // Goes on until a name is free, since a track may itself be called "Bass (2)". Each numbered
    // name is built from the base name, so the numbers don't pile up.
    for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${fileBaseName} (${number})`;
    taken.add(free.toLowerCase());
    return { fileName: `${free}.mid`, bytes: notesToMidiFile(notes, tempo, { name, timeSignature, percussion }) };
  });
}

interface TrackMidiExport {
  readonly state: AppView;
  readonly trackId: string;
  readonly trackName?: string;
}

/** Writes one track as a MIDI file, as `exportProjectMidi` does for all. */
export async function exportTrackMidi({ state, trackId, trackName }: TrackMidiExport): Promise<SavedMidiFiles | null> {
  const notes = selectNotesByTrack(state)[trackId] ?? [];
  if (notes.length === 0) throw new Error("There are no notes to export.");
  // An empty name counts as none, and the next one is tried. The result is also the name inside
  // the file, whereas the file name is made fit for a disk first.
  const name = trackName || state.entities.tracks.get(trackId)?.name || "Track";
  const facts = { name, timeSignature: getActiveTimeSignature(state), percussion: playsDrums(state, trackId) };
  const bytes = notesToMidiFile(notes, state.activeCompositionSettings.tempo, facts);
  const file = { fileName: `${sanitizeFileBaseName(name, "Track")}.mid`, bytes };
  let saved: SavedMidiFiles | null = null;
  if (desktopBridge()) {
    saved = await saveIntoFolder([file], state, "MIDI");
    if (!saved) return null;
  } else if (!(await saveWithPicker(file))) {
    downloadFile(new Blob([file.bytes], { type: MIDI_TYPE }), file.fileName);
  }
  telemetryTracker.track("midi_export_track", state.projectId, { trackId, trackName: trackName ?? file.fileName });
  return saved;
}

/** Answers nothing when the user has thought better of it. */
async function saveIntoFolder(
  files: MidiFile[],
  { projectName }: AppView,
  what: string,
): Promise<SavedMidiFiles | null> {
  // A rejected call is turned into the same shape as an answer without success, so both end in the
  // one failure below.
  const answer = await desktopBridge()!
    .exportMidiFiles(files, { defaultFolderName: projectName || "Corvane MIDI" })
    .catch((error) => ({ success: false as const, cancelled: false, error }));
  if (answer.success) {
    const { count, destination, exportId } = answer;
    return { count, folderName: lastPathSegment(destination), exportId };
  }
  if (answer.cancelled) return null;
  throw midiExportFailure(what, answer.error);
}

function midiExportFailure(what: string, cause: unknown): Error {
  pageLogger.error(`[midiExport] Failed to export ${what}:`, cause);
  // The system's messages begin with its code.
  const [code] = errorMessageOf(cause, "").split(":", 1);
  return new Error(diskFailureMessage(code) ?? MIDI_EXPORT_FAILED_MESSAGE, { cause });
}

/** Not every browser has it. */
interface SaveFilePicker {
  showSaveFilePicker?(options: object): Promise<FileSystemFileHandle>;
}

async function saveWithPicker({ fileName, bytes }: { fileName: string; bytes: Uint8Array<ArrayBuffer> }) {
  const page = window as SaveFilePicker;
  // False tells the caller that nothing was saved this way and that it has to download the file
  // instead.
  if (!page.showSaveFilePicker) return false;
  try {
    const types = [{ description: "MIDI file", accept: { [MIDI_TYPE]: [".mid"] } }];
    const file = await (await page.showSaveFilePicker({ suggestedName: fileName, types })).createWritable();
    await file.write(bytes);
    // What was written reaches the chosen file only on closing, so success can't be reported
    // before.
    await file.close();
    return true;
  } catch (error) {
    pageLogger.warn("[midiExport] File picker failed; falling back to download", error);
    return false;
  }
}

/**
 * The address has to outlive the click, because the browser may begin to read the file only
 * afterwards. Without revoking it, the bytes would stay in memory as long as the page is open.
 */
const ADDRESS_KEPT_MS = 1000;

/** Lets the browser save a file. */
function downloadFile(file: Blob, fileName: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(file);
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(link.href), ADDRESS_KEPT_MS);
}

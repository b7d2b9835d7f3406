/*
 * Takes chosen files to clips in the arrangement and reports how it went as an outcome. Sizes are
 * checked first, then MIDI is read and its questions are put, then audio is copied, and only then
 * does one edit make the tracks and clips. Two maps keyed by the file object carry what was read
 * between these steps, so the last one can go through the files in their given order. The waits
 * before the edit are followed by a check that the project is still open, and the finally block
 * cleans up for success, failure and cancelling alike.
 */
import type { AudioImportResult } from "@corvane/agent";
import type { MidiFileImport } from "@corvane/midi-shared";
import { getAppView } from "@corvane/page/appState";
import { reserveHistoryPlace } from "@corvane/page/project/core";
import { type ImportedClips, importTracksAndClips, leftTooEarly } from "@corvane/page/project/edit";
import {
  endedCrossfadesNotice,
  mergedPartsNotice,
  midiImportNotices,
  otherTemposNotice,
  recordingsNotice,
} from "@corvane/page/project/read";
import { notePlaceInSong } from "../../transport/commands/placeInSong.ts";
import { discardImportedAssets } from "../bridge/audioImportClient.ts";
import { buildImportPlan, midiContentsOf, type ReadImportFile } from "./buildImportPlan.ts";
import { decideMidiImportOptions, type MidiImportQuestions } from "./decideMidiImportOptions.ts";
import { describeFailedImport, describeTooLarge } from "./importFailures.ts";
import {
  type FileImportClient,
  type ImportFile,
  importAudioFile,
  readEach,
  readMidiImportFile,
} from "./importFiles.ts";
import { currentImportSession, isImportSessionCurrent } from "./importSession.ts";
import type { ImportLayout, ImportTarget } from "./planImportPlacements.ts";
import { sharedSoundNotice, soundNotices, standInNotice } from "./soundNotices.ts";

type ImportOutcome =
  | { readonly status: "imported"; readonly result: ImportedClips; readonly warnings: readonly string[] }
  /** The message is for the user. */
  | { readonly status: "failed"; readonly message: string }
  | { readonly status: "cancelled" };

export interface ImportContext extends MidiImportQuestions {
  readonly client: FileImportClient;
  /** Called when audio begins to be copied. What it answers is called at the import's end. */
  readonly onCopying?: (files: readonly ImportFile[]) => () => void;
}

/**
 * Gives up to two sentences, one for clips replaced whole and one for those cut. The first name is
 * split off, so three cut clips leave two in `more` and read “parts of 3 clips”.
 */
function replacedNotices({ replaced, cut }: ImportedClips): readonly string[] {
  const tell = ([first, ...more]: readonly string[], [one, many]: readonly [string, string]) => {
    if (first === undefined) return [];
    if (more.length === 0) return [`The import has replaced ${one}“${first}”. Undo brings it back.`];
    return [`The import has replaced ${many}${more.length + 1} clips. Undo brings them back.`];
  };
  return [...tell(replaced, ["", ""]), ...tell(cut, ["a part of ", "parts of "])];
}

/**
 * Makes tracks and clips of files, all of them or none, but for those that are too large; one undo takes them back. Audio
 * is copied into the project only once the questions about MIDI are answered, and released again when the import comes to
 * nothing.
 */
export async function importFilesIntoArrangement(
  wanted: readonly ImportFile[],
  target: ImportTarget,
  { client, onCopying, ...questions }: ImportContext,
  layout: ImportLayout = {},
): Promise<ImportOutcome> {
  if (wanted.length === 0) return { status: "cancelled" };
  // Taken once, and what later steps compare with. It is also null while another project is just
  // being opened.
  const session = currentImportSession();
  if (!session) return { status: "failed", message: "No project selected." };
  const { projectId } = session;
  const midiFiles = new Map<ImportFile, MidiFileImport>();
  const assets = new Map<ImportFile, AudioImportResult>();
  const isObsolete = () => !isImportSessionCurrent(session);
  // Throws rather than returns, so that it also ends the work from inside the `readEach` callbacks
  // and leads to the catch and finally blocks.
  const requireOpen = () => {
    if (isObsolete()) throw new Error("The project was left");
  };

  let result: ImportedClips | null = null;
  // Reserved before the first wait and released in the finally block; its gesture goes along with
  // the edit.
  const place = reserveHistoryPlace("arrangement");
  let endCopying: (() => void) | undefined;
  try {
    // Copying takes long. Nobody should wait for that only to hear that the last file is too large.
    const areTooLarge = await client.areTooLarge(wanted.map(({ source }) => source));
    requireOpen();
    // The answers are matched by index, so they have to come in the order of `wanted`: [false,
    // true] keeps the first file and names the second.
    const files = wanted.filter((_, index) => !areTooLarge[index]);
    const tooLarge = wanted.filter((_, index) => areTooLarge[index]).map(({ name }) => name);
    if (files.length === 0) return { status: "failed", message: describeTooLarge(tooLarge) };
    const readMidiFile = async (file: ImportFile) => {
      midiFiles.set(file, await readMidiImportFile(file, client));
      requireOpen();
    };
    await readEach(
      files.filter(({ kind }) => kind === "midi"),
      readMidiFile,
    );
    const readMidi = Array.from(midiFiles, ([{ name }, midi]) => ({ name, midi }));
    const options = await decideMidiImportOptions(readMidi, questions);
    // No audio has been copied yet, so cancelling here leaves `assets` empty.
    if (!options) return { status: "cancelled" };
    requireOpen();
    const isStillThere = notePlaceInSong();
    const audioFiles = files.filter(({ kind }) => kind === "audio");
    // Without audio, or without `onCopying`, this stays undefined and the finally block has
    // nothing to end.
    if (audioFiles.length > 0) endCopying = onCopying?.(audioFiles);
    await readEach(audioFiles, async (file) => {
      // Entered before the check: if the project was left during the copy, the asset is already in
      // the map and gets discarded.
      assets.set(file, await importAudioFile(file, projectId, client));
      requireOpen();
    });
    const read: ReadImportFile[] = [];
    // A set, so that a sound missing for several parts is named once.
    const lacking = new Set<string>();
    const onStandIn = (sound: string) => lacking.add(sound);
    // Follows the given order, not the order of reading, in which MIDI came first. What isn't in
    // `midiFiles` is audio, and its asset is there because the step before has finished.
    for (const file of files) {
      const midi = midiFiles.get(file);
      if (midi) {
        read.push({ kind: "midi", parts: await midiContentsOf({ name: file.name, midi }, options.split, onStandIn) });
      } else read.push({ kind: "audio", asset: assets.get(file)! });
    }
    requireOpen();
    // Kept from before the edit, because the notices on recordings and ended crossfades need that
    // state.
    const before = getAppView();
    result = await importTracksAndClips((basis) => buildImportPlan(basis, read, target, options, layout), {
      isStillThere,
      gesture: place.gesture,
    });
    const { activeCompositionSettings, entities } = getAppView();
    const { tempo } = activeCompositionSettings;
    // False when the clips landed on another track than the one pointed at; the notice then gets
    // no joined track.
    const isJoined = target.kind === "track" && target.trackKind === "midi" && target.trackId === result.trackId;
    const warnings = [
      ...replacedNotices(result),
      ...(tooLarge.length > 0 ? [describeTooLarge(tooLarge)] : []),
      ...recordingsNotice(before, tempo),
      ...endedCrossfadesNotice(before, getAppView()),
      ...sharedSoundNotice(read, layout, isJoined ? entities.tracks.get(result.trackId) : undefined),
      ...(questions.splitPreference === "merge" ? mergedPartsNotice(readMidi) : []),
      ...standInNotice(lacking),
      ...otherTemposNotice(tempo, readMidi),
      ...readMidi.flatMap(({ name, midi }) => midiImportNotices(tempo, name, midi)),
      ...soundNotices([...assets.values()]),
    ];
    return { status: "imported", result, warnings };
  } catch (error) {
    // In another project, only that they are missing counts.
    return {
      status: "failed",
      message: isObsolete() ? leftTooEarly(wanted) : describeFailedImport(error, wanted.length),
    };
  } finally {
    endCopying?.();
    place.release();
    // The result decides, not the outcome: once clips are made, they need their audio.
    if (!result) discardImportedAssets(projectId, [...assets.values()]);
  }
}

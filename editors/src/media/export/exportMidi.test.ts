// Over the real store; only the folder is played.
import type { MidiFile } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { writeClipScript } from "@corvane/page/project/edit";
import { composeStoreSlices } from "@corvane/page/store";
import { sleep } from "@corvane/page/time";
import { transportSlice } from "@corvane/playback/host";
import { parseMidi } from "midi-file";
import { expect, onTestFinished, test } from "vitest";
import { keepPending } from "../../recording/finishRecording.ts";
import { recordingCommands } from "../../recording/recordingCommands.ts";
import { recordingSlice, recordingStore } from "../../recording/recordingSlice.ts";
import { countImport } from "../import/importSession.ts";
import { exportAndTell } from "./exportAndTell.ts";
import { exportProjectMidi, exportTrackMidi } from "./exportMidi.ts";

// Three kinds of unfinished writing, one after the other: an edit still on its way to the store, a
// running import, and a recording that has yet to stop. Each writes a different note, so the
// number in the file tells whether the export has waited for it.
test("a MIDI file has what was written or recorded right before, also while the store is still at it", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice, recordingSlice).bind());
  const clip = testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" });
  await openProject(testProject(testId(760_001), [testTrack(1)], [clip]));
  const files = collectSavedFiles();
  const { promise: isFree, resolve: proceed } = Promise.withResolvers<void>();
  // Keeps back all that the page sends until `proceed` is called. The edit is therefore still
  // under way when the export begins.
  page.intercept((_, __, send) => isFree.then(send));
  const edited = writeClipScript(clip.id, "N: D4 @1:1 → 1");
  const notices: string[] = [];
  const exported = exportAndTell("midi", {} as never, (_, message) => notices.push(message));
  proceed();
  await Promise.all([edited, exported]);
  expect(notices).toEqual(["MIDI file exported to “songs”"]);
  // Takes the newest file out of the list, so each expectation reads the file of the export right
  // before it.
  const writtenNotes = () =>
    parseMidi(files.pop()!.bytes)
      .tracks.flat()
      .flatMap((event) => (event.type === "noteOn" ? event.noteNumber : []));
  // D4 is 62. The C4 that the clip began with would be 60.
  expect(writtenNotes()).toEqual([62]);

  // The import writes its note only after 50 ms, well after the export has been asked for. E4 is
  // 64.
  const imported = countImport(sleep(50).then(() => writeClipScript(clip.id, "N: E4 @1:1 → 1")));
  await Promise.all([imported, exportAndTell("midi", {} as never, () => {})]);
  expect(writtenNotes()).toEqual([64]);

  const { setRecordingStatus } = recordingStore.getState();
  // The status is idle at once, but the note comes 50 ms later through `keepPending`. An export
  // that looked at the status alone would still find E4, 64, instead of F4, 65.
  const stopRecording = () => {
    setRecordingStatus("idle");
    keepPending(sleep(50).then(() => writeClipScript(clip.id, "N: F4 @1:1 → 1")));
  };
  onTestFinished(recordingCommands.bind({ stopRecording, startRecording() {}, toggleRecording() {} }));
  setRecordingStatus("recording");
  await exportAndTell("midi", {} as never, () => {});
  expect(writtenNotes()).toEqual([65]);
});

test("a track goes by its own name in its MIDI file, also where the file can't", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  // Has a colon and a full stop at the end, which the file name loses. The track name inside the
  // file must keep both.
  const name = "Piano: R.H.";
  const clip = testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" });
  await openProject(testProject(testId(760_002), [testTrack(1, { name })], [clip]));
  const files = collectSavedFiles();
  const state = getAppView();
  await exportProjectMidi(state);
  // Gives no `trackName`, so the name has to come from the project.
  await exportTrackMidi({ state, trackId: clip.trackId });
  const namesOf = ({ fileName, bytes }: MidiFile) => [
    fileName,
    ...parseMidi(bytes).tracks.flatMap((events) =>
      events.flatMap((event) => (event.type === "trackName" ? event.text : [])),
    ),
  ];
  expect(files.map(namesOf)).toEqual([
    ["Piano R.H.mid", name],
    ["Piano R.H.mid", name],
  ]);
});

/**
 * Takes the place of the folder on the desktop bridge. The bridge has to exist already, so this
 * comes after `openStudioPage`. The list returned is filled later, as exports arrive.
 */
function collectSavedFiles(): MidiFile[] {
  const files: MidiFile[] = [];
  Object.assign(globalThis.corvaneDesktop!, {
    exportMidiFiles: async (given: readonly MidiFile[]) => {
      files.push(...given);
      return { success: true, count: given.length, destination: "songs", exportId: "midi" };
    },
  });
  return files;
}

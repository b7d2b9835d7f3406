/*
 * Runs MIDI imports in a real page, from picking a file to the track list, and calls the prompt
 * decisions and the zip export directly. The page tests share one page, steer it through its
 * global probe, and begin by opening a project of their own. What a test changes in the page
 * outlives it, so settings that would disturb the next one are put back at its end.
 */
import { importMidiFileToRavoScript } from "@corvane/midi-shared";
import { unzipSync } from "fflate";
import { type MidiEvent, writeMidi } from "midi-file";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { decideMidiImportPrompt, decideMidiImportTiming, type MidiImportFacts } from "./decideMidiImport.ts";
import { exportMidiTracksZip } from "./exportMidiTracksZip.ts";
import { type MidiImportPage, openMidiImportPage } from "./testing/openMidiImportPage.ts";

/**
 * Opened once for all tests. It is still undefined at the end if opening failed, hence the
 * optional call in afterAll.
 */
let studio: MidiImportPage;
beforeAll(async () => {
  studio = await openMidiImportPage();
});
afterAll(() => studio?.close());

/**
 * Makes a file with one track for each name, every one holding a single note. The note lasts 480
 * ticks, one beat at 480 ticks per beat, and 500,000 microseconds per beat are 120 BPM. An empty
 * name stands for a part that has none.
 */
function midiFile(name: string, ...trackNames: string[]) {
  const track = (text: string): MidiEvent[] => [
    { deltaTime: 0, type: "trackName", text, meta: true },
    { deltaTime: 0, type: "setTempo", microsecondsPerBeat: 500_000, meta: true },
    { deltaTime: 0, type: "noteOn", channel: 0, noteNumber: 60, velocity: 100 },
    { deltaTime: 480, type: "noteOff", channel: 0, noteNumber: 60, velocity: 0 },
    { deltaTime: 0, type: "endOfTrack", meta: true },
  ];
  const header = { format: 1, numTracks: trackNames.length, ticksPerBeat: 480 } as const;
  const buffer = Buffer.from(writeMidi({ header, tracks: trackNames.map(track) }));
  return { name, mimeType: "", buffer };
}

// One long chain: each step starts from the tracks that the step before has left, so steps can't
// be moved or dropped on their own.
it("asks what is open about a file, remembers it, and imports", async () => {
  const { page } = studio;
  const inPage = (expression: string) => page.evaluate(expression);
  // The tempo of 90 differs from the 120 of the files, so the timing is asked about. Bass has a
  // clip and Keys has none, which decides whether the destination is asked too.
  const snapshot = testProject(
    testId(730_001),
    [testTrack(1, { name: "Bass", orderIndex: 0 }), testTrack(2, { name: "Keys", orderIndex: 1 })],
    [testClip(11, 1, { name: "Verse", ravoscript: "N: C4 @1:1 → 1" })],
    { tempo: 90 },
  );
  await inPage(`probe.open(${JSON.stringify(snapshot)})`);
  const pick = (file: ReturnType<typeof midiFile>) => page.getByLabel("MIDI file").setInputFiles(file);
  // Polls, because the import goes on after the dialog has closed. An item reads "track: clip", or
  // just the track's name when it is empty.
  const shows = (...tracks: string[]) =>
    vi.waitFor(async () => expect(await page.getByRole("listitem").allTextContents()).toEqual(tracks));
  const dialog = page.getByRole("dialog", { name: "Import MIDI" });

  // This one has proper MIDI bytes under a wrong name and type; the next has the right name and
  // bytes that can't be read. They fail at different stages, with different messages.
  await pick({ ...midiFile("a.txt", "A"), mimeType: "application/octet-stream" });
  await page.getByText("Please upload a .mid file.").waitFor();
  await pick({ name: "b.mid", mimeType: "", buffer: Buffer.from("no midi") });
  await page.getByText(/Bad MIDI File|Failed to upload/).waitFor();

  await inPage(`probe.selectTrack("${testId(1)}")`);
  await pick(midiFile("My song.mid", "Lead", ""));
  await dialog.getByText("“Bass” already has clips. Put “My song” on a new track").waitFor();
  await dialog.getByText("120 BPM, 4/4").waitFor();
  // Who starts or stops the song just then hasn't answered.
  await page.keyboard.press("Space");
  // Escape then cancels, and the list must be as it was.
  expect(await dialog.count()).toBe(1);
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await shows("Bass: Verse", "Keys");

  // Merged, the two parts become one track that takes the file's name. It goes below the selected
  // Bass, not to the end.
  await pick(midiFile("My song 2.mid", "Lead", ""));
  await dialog.getByText("Keep as one track").click();
  await dialog.getByText("Remember my selection").click();
  // The box has the focus, and doesn't take the key.
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  await shows("Bass: Verse", "My song 2: My song 2", "Keys");
  // The probe notes what was to be remembered, but the steps below are asked again as before.
  expect(await inPage("probe.remembered")).toEqual([
    { midi_import_destination: "new-track", midi_import_split: "merge" },
  ]);

  // Keys is empty, so it is filled without a question about the destination. It takes the name of
  // the first part; the second has no name, gets one from the file, and goes to a new track below.
  await inPage(`probe.selectTrack("${testId(2)}")`);
  await pick(midiFile("Duo.MIDI", "Lead", ""));
  await dialog.getByText("uses a different tempo or time signature").waitFor();
  await dialog.getByRole("button", { name: "Import" }).click();
  await shows("Bass: Verse", "My song 2: My song 2", "Lead: Lead", "Duo – Part 2: Duo – Part 2");

  // Brings Keys back, empty, for the next two files.
  await inPage("probe.undo()");
  // Also pressed before there is anything of the file, an undo is meant for it.
  await pick(midiFile("Trio.mid", "Trio"));
  await dialog.getByText("uses a different tempo or time signature").waitFor();
  // Not awaited until Enter is pressed: the undo is for an import that is still waiting for its
  // answer. Afterwards nothing of Trio may be left.
  const undone = inPage("probe.undo()");
  await page.keyboard.press("Enter");
  await undone;
  await shows("Bass: Verse", "My song 2: My song 2", "Keys");

  // The track that was to be filled is deleted while the dialog asks.
  await inPage(`probe.selectTrack("${testId(2)}")`);
  await pick(midiFile("Solo.mid", "Solo"));
  await dialog.getByText("uses a different tempo or time signature").waitFor();
  // The import must notice that its destination is gone and make a new track instead of failing.
  await inPage(`probe.deleteTrack("${testId(2)}")`);
  await dialog.getByRole("button", { name: "Import" }).click();
  await shows("Bass: Verse", "My song 2: My song 2", "Solo: Solo");

  // Makes the store refuse whatever mentions "Late" and passes on the rest. The replacement stays
  // in the page, so later tests must not use that word in their names.
  await page.evaluate(() => {
    const { invokeStore } = globalThis;
    globalThis.invokeStore = async (channel, ...request) => {
      if (JSON.stringify(request).includes("Late")) throw new Error("Your disk is full.");
      return invokeStore(channel, ...request);
    };
  });
  await pick(midiFile("Late.mid", "Late"));
  await dialog.getByRole("button", { name: "Create new track" }).click();
  // The store's own message has to reach the user.
  await page.getByText("Your disk is full.").waitFor();
});

// No dialog is answered here: the preference settles the destination, and a single part leaves
// nothing to split. The message is then the user's only notice that clips were replaced.
it("says which track's clips it has replaced when the user is no longer asked about that", async () => {
  const { page } = studio;
  const snapshot = testProject(
    testId(730_030),
    [testTrack(1, { name: "Bass" })],
    [testClip(11, 1, { name: "Verse", ravoscript: "N: C4 @1:1 → 1" })],
  );
  await page.evaluate(`probe.preferences.destinationPreference = "overwrite"; probe.open(${JSON.stringify(snapshot)})`);
  await page.evaluate(`probe.selectTrack("${testId(1)}")`);
  await page.getByLabel("MIDI file").setInputFiles(midiFile("Solo.mid", "Solo"));
  await page.getByText("The import has replaced all clips on “Bass”. Undo brings them back.").waitFor();
  expect(await page.getByRole("listitem").allTextContents()).toEqual(["Solo: Solo"]);
  // The page is shared, and the next tests count on the usual preference.
  await page.evaluate("delete probe.preferences.destinationPreference");
});

// An empty track is filled without asking and keeps its instrument, here a drum kit, though the
// file's part would have come with a piano.
it("says that the first part plays with the sound of the empty track that was chosen", async () => {
  const { page } = studio;
  const kit = { instrumentId: "StandardKit1", presetId: "StandardKit1:default" };
  const piano = { instrumentId: "GrandPiano", presetId: "GrandPiano:default", deviceKind: "sampler" };
  const snapshot = testProject(testId(730_040), [testTrack(1, { name: "Beat", ...kit })], []);
  // One device for each of the two parts.
  await page.evaluate(
    `probe.sounds.devices = ${JSON.stringify([piano, piano])}; probe.open(${JSON.stringify(snapshot)})`,
  );
  await page.evaluate(`probe.selectTrack("${testId(1)}")`);
  await page.getByLabel("MIDI file").setInputFiles(midiFile("Duo.mid", "Lead", "Chords"));
  const dialog = page.getByRole("dialog", { name: "Import MIDI" });
  await dialog.getByText("this file has 2 parts").waitFor();
  await dialog.getByRole("button", { name: "Import" }).press("Enter");
  await page.getByText("“Lead” plays with the sound that its track already had, not with the file's.").waitFor();
  expect(await page.getByRole("listitem").allTextContents()).toEqual(["Lead: Lead", "Chords: Chords"]);
  await page.evaluate("probe.sounds.devices = []");
});

// Holds the sounds back with a promise, so that the project can be changed at a known point in the
// middle of an import.
it("says that nothing was imported when the project was left while sounds were fetched", async () => {
  const { page } = studio;
  const open = (number: number) =>
    page.evaluate(`probe.open(${JSON.stringify(testProject(testId(730_010 + number), [testTrack(1)], []))})`);
  await open(1);
  // The braces keep promise and resolve local to this script; bringSounds is what the test calls
  // later.
  await page.evaluate(
    "{ const { promise, resolve } = Promise.withResolvers(); probe.sounds.coming = promise; globalThis.bringSounds = resolve }",
  );
  await page.getByLabel("MIDI file").setInputFiles(midiFile("Left.mid", "Lead"));
  // Shows that the import is under way. Opening the second project sooner could leave the first
  // before the wait for sounds.
  await vi.waitFor(async () => expect(await page.evaluate("probe.isWindowHeld()")).toBe(true));
  await open(2);
  await page.evaluate("bringSounds()");
  await page.getByText("“Left” wasn't imported: its project was left before that was done.").waitFor();
  // The hold must be released after an abandoned import as well.
  expect(await page.evaluate("probe.isWindowHeld()")).toBe(false);
});

// Like the test before, but the project changes at an earlier point, while the file's bytes are
// still being read.
it("says that nothing was imported when another project was opened while the file was read", async () => {
  const { page } = studio;
  const open = (number: number) =>
    page.evaluate(`probe.open(${JSON.stringify(testProject(testId(730_020 + number), [testTrack(1)], []))})`);
  await open(1);
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const { arrayBuffer } = File.prototype;
    // Holds up one read only: the first call puts the original method back before it waits. It is
    // a plain function because it needs the File as this.
    File.prototype.arrayBuffer = async function () {
      File.prototype.arrayBuffer = arrayBuffer;
      await promise;
      return arrayBuffer.call(this);
    };
    Object.assign(globalThis, { readOn: resolve });
  });
  await page.getByLabel("MIDI file").setInputFiles(midiFile("Slow.mid", "Lead"));
  await open(2);
  await page.evaluate("readOn()");
  await page.getByText("“Slow” wasn't imported: its project was left before that was done.").waitFor();
  // The second project still has just its own track, so nothing landed in the wrong place.
  expect(await page.getByRole("listitem").count()).toBe(1);
});

// Starts from a MIDI track with clips, one part and "ask" for both preferences; each case changes
// just what it names.
it("asks only what isn't clear", () => {
  const track = { id: "a", isAudio: false, hasContent: true };
  const facts: MidiImportFacts = {
    selectedTrack: track,
    preference: "ask",
    splitPreference: "ask",
    partCount: 1,
    timing: { ask: false, apply: false },
  };
  // The order in the results is destination, split, askDestination, askSplit.
  const decide = (changes: Partial<MidiImportFacts>) => {
    const { destination, split, askDestination, askSplit } = decideMidiImportPrompt({ ...facts, ...changes });
    return [destination, split, askDestination, askSplit];
  };
  // While the destination is being asked, the decision itself holds the harmless "new-track".
  expect(decide({})).toEqual(["new-track", false, true, false]);
  expect(decide({ preference: "overwrite" })).toEqual(["overwrite", false, false, false]);
  // An empty track has nothing to lose, so it is filled even though the preference is "ask".
  expect(decide({ selectedTrack: { ...track, hasContent: false } })).toEqual(["overwrite", false, false, false]);
  const audio = { ...track, isAudio: true };
  // An audio track counts as no track at all, so even "overwrite" leads to a new one.
  expect(decide({ selectedTrack: audio, preference: "overwrite", partCount: 2 })).toEqual([
    "new-track",
    true,
    false,
    true,
  ]);
  expect(decide({ partCount: 2, splitPreference: "merge" })).toEqual(["new-track", false, true, false]);

  const [fileTiming, projectTiming] = [120, 90].map((tempo) => ({ tempo, timeSignature: "4/4" }));
  const timing = (projectHasContent: boolean, file = fileTiming!) =>
    decideMidiImportTiming({ fileTiming: file, projectTiming: projectTiming!, projectHasContent });
  // In order: different tempo with music in the project, different tempo in an empty one, and
  // equal timing, where nothing is asked or applied.
  expect([timing(true), timing(false), timing(true, projectTiming)]).toEqual([
    { ask: true, apply: false },
    { ask: false, apply: true },
    { ask: false, apply: false },
  ]);
});

// Four names cover a plain one, one that differs only in case, one with characters that are
// removed, and a blank one.
it("packs each track into a file of its own", async () => {
  expect(exportMidiTracksZip([], 120, "Song")).toBeNull();
  const notes = [{ pitch: 60, startBeats: 1, durationBeats: 1 }];
  const tracks = ["Bass", "bass", "A/B?", " "].map((name) => ({ name, notes }));
  const { blob, fileName } = exportMidiTracksZip(tracks, 90, "Song: 1.")!;
  const files = unzipSync(new Uint8Array(await blob.arrayBuffer()));
  expect([fileName, ...Object.keys(files)]).toEqual([
    "Song 1.zip",
    ...["Bass.mid", "bass (2).mid", "AB.mid", "Track 4.mid"],
  ]);
  expect(await importMidiFileToRavoScript(files["Bass.mid"]!)).toMatchObject({
    tempo: expect.closeTo(90, 3),
    merged: { ravoscript: "N: C4 @1:2 → 1 ~127" },
  });
});

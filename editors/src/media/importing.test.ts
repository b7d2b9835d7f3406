/*
 * Drives a real page in a browser to test how dropped, browsed and picked audio and MIDI files
 * become clips, tracks or samples. Actions go in through an object in the page named probe, or
 * through Playwright's mouse and keyboard, while results are read back as lane text, notices and
 * the recorded calls. One page and one folder of files serve the whole run, whereas each test
 * opens a project of its own and starts with emptied lists. Imports run asynchronously, so most
 * checks poll, and a held call lets a test act in the middle of an import. Some tests use files
 * that earlier ones wrote, so their order matters.
 */
import { truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DriverDrop } from "@corvane/agent";
import { entityVersion, type TrackRecord } from "@corvane/project-ops";
import { type MidiEvent, parseMidi, writeMidi } from "midi-file";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { tone } from "../fileBrowser/testing/files.ts";
import { type MediaPage, openMediaPage } from "./testing/openMediaPage.ts";

const IMPORT_AUDIO = "filebrowser/import-audio";
const ARE_TOO_LARGE = "filebrowser/are-too-large";
const RELEASE = "audio-import/schedule-unreferenced-asset-gc";

let studio: MediaPage;
let projectNumber = 0;
/**
 * Pads the number to the twelve digits of the last group, so 1 gives an id ending in 000000000001.
 * The fixed 4 and 8 keep the form of a version 4 UUID.
 */
const testId = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const [KEYS, VOICE] = [1, 2].map(testId);

beforeAll(async () => {
  studio = await openMediaPage();
  // At the project's 90 BPM a second is 1.5 beats, so tone.wav (1 s) shows as 1.5 beats and
  // long.wav (3 s) as 4.5. Most of the lengths expected below follow from this.
  for (const name of ["tone.wav", "long.wav"])
    writeFileSync(join(studio.folder, name), tone(name === "tone.wav" ? 1 : 3));
  // The name passes as audio while the content doesn't, so the import fails at reading and not at
  // the check of the file name.
  writeFileSync(join(studio.folder, "words.wav"), "These are words, and no sound.");
  // Two tracks, so that an import can be split. They appear below as “Lead” and “Duo – Part 2”.
  writeFileSync(join(studio.folder, "Duo.mid"), midiFile("Lead", ""));
  // The files above are written before the folder is added, and the wait for tone.wav makes sure
  // that the list is filled before a test reaches for a row.
  await studio.page.getByRole("button", { name: "Add folder" }).click();
  await studio.page.getByRole("treeitem", { name: "tone.wav" }).waitFor();
});
// If the page failed to open, studio is still undefined, and the optional call keeps that first
// error from being followed by another.
afterAll(() => studio?.close());
// The lists are cleared last, so that whatever opening and selecting leave in them doesn't count
// for the test. Selecting the Keys track also gives isStored a change to wait for.
beforeEach(async () => {
  await openProject();
  await probe(`selectTrack("${KEYS}")`);
  studio.calls.length = 0;
  await probe("notices.length = probe.assigned.length = 0");
});

/**
 * The expression is run as source text in the page. Strings put into it therefore need quotes of
 * their own or JSON.stringify, and the result has to be serializable.
 */
const probe = (expression: string) => studio.page.evaluate(`probe.${expression}`);
const notices = () => probe("notices");

/**
 * Can be called again within a test to leave the current project in mid-import. It clears neither
 * the notices nor the calls, so such tests have to count on from what is already there.
 */
async function openProject({ isEmpty = false } = {}) {
  // A new id each time makes every opening a different project, although the track ids stay the
  // same. An import that is still running can thus be told from one that belongs to the new
  // project.
  projectNumber += 1;
  const projectId = testId(740_000 + projectNumber);
  const track = (id: string, name: string, orderIndex: number, trackKind: "midi" | "audio"): TrackRecord => {
    const version = entityVersion(1);
    return { id, name, ravoscript: "", version, orderIndex, trackKind, recordArmed: false, monitorEnabled: false };
  };
  const clip = { id: testId(11), trackId: KEYS, name: "Verse", ravoscript: "N: C4 @1:1 → 1", version: 1 };
  const snapshot = {
    projectId,
    revision: 5,
    project: { id: projectId, name: "Song", revision: 5, tempo: 90, timeSignature: "4/4" },
    tracks: [track(KEYS!, "Keys", 0, "midi"), track(VOICE!, "Voice", 1, "audio")],
    clips: isEmpty ? [] : [{ ...clip, startBeat: 0, lengthBeats: 4, contentOffsetBeats: 0 }],
  };
  await probe(`open(${JSON.stringify(snapshot)})`);
}

/** The lanes are 64 px high, and a beat is 40 px wide. */
const onLane = (lane: number, beat = 0) => ({ kind: "point", x: beat * 40 + 2, y: lane * 64 + 32 }) as const;
/**
 * Paths are made absolute within the test folder, whether or not the file exists there. The fields
 * of the last argument are spread last, so they can turn on mod or add hover.
 */
const drop = (names: string[], target: DriverDrop["target"], more: Partial<DriverDrop> = {}) =>
  probe(
    `drop(${JSON.stringify({ paths: names.map((name) => join(studio.folder, name)), target, mod: false, ...more })})`,
  );
/**
 * Compares the text of all lanes from top to bottom, as “track | clip start+length” in beats. The
 * order of tracks and clips counts, and an extra lane fails the check. It polls, because clips
 * appear some time after the drop.
 */
const shows = (...lanes: string[]) =>
  vi.waitFor(async () => expect(await studio.page.getByRole("article").allTextContents()).toEqual(lanes));
/** Clips are shown before the store has them; only then is their track selected. */
const isStored = () => vi.waitFor(async () => expect(await probe("selectedTrack()")).toBe(VOICE));
/**
 * What openProject shows by itself: one clip of four beats on Keys, and an empty Voice.
 */
const UNTOUCHED = ["Keys | Verse 0+4", "Voice"];

it("makes clips of dropped files where they were dropped, in one step", async () => {
  // Gives the focus to a text field first. That the body has it after the drop shows that the drop
  // took it away from there.
  await studio.page.evaluate("document.body.appendChild(document.createElement('textarea')).focus()");
  await drop(["long.wav", "notes.txt", "tone.wav"], onLane(1, 8));
  expect(await studio.page.evaluate("document.activeElement.tagName")).toBe("BODY");
  await studio.page.evaluate("document.querySelector('textarea').remove()");
  // Files on one track follow each other: long.wav begins at beat 8 and lasts 4.5, so tone.wav
  // begins at 12.5. The text file between them takes no room.
  await shows("Keys | Verse 0+4", "Voice | long 8+4.5 | tone 12.5+1.5");
  expect(await notices()).toEqual(["“notes.txt” can't be imported here, so it was skipped."]);
  await isStored();
  // A single undo has to remove both clips, which is what makes the import one step.
  await probe("undo()");
  await shows(...UNTOUCHED);
  // Lane 3 lies below both tracks, and with mod each file gets a track of its own. Both clips then
  // begin at beat 2 and not one after the other.
  await drop(["long.wav", "tone.wav"], onLane(3, 2), { mod: true });
  await shows(...UNTOUCHED, "long | long 2+4.5", "tone | tone 2+1.5");
});

it("names the clip that a dropped file takes away", async () => {
  await drop(["tone.wav"], onLane(1));
  // The second drop has to wait until the first import is through, as one that arrives during an
  // import is refused.
  await isStored();
  await drop(["long.wav"], onLane(1));
  await shows("Keys | Verse 0+4", "Voice | long 0+4.5");
  await vi.waitFor(async () =>
    expect(await notices()).toEqual(["The import has replaced “tone”. Undo brings it back."]),
  );
  // The new clip covers beats 1 to 2.5 of a clip that reaches from 0 to 4.5. What is left is 0+1
  // before it and 2.5+2 after it, the latter as a clip with a name of its own.
  await drop(["tone.wav"], onLane(1, 1));
  await shows("Keys | Verse 0+4", "Voice | long 0+1 | tone 1+1.5 | long 2 2.5+2");
  // The notice about “tone” from the first replacement is still in the list, hence toContain and
  // not toEqual.
  await vi.waitFor(async () =>
    expect(await notices()).toContain("The import has replaced a part of “long”. Undo brings it back."),
  );
});

it.each([
  ["a clip", onLane(1)],
  ["a sample", { kind: "testid", testid: "slot" } as const],
])("says that a file of many channels plays as one stereo mix: %s", async (_, target) => {
  const file = tone(1);
  // Byte 22 of a WAV header holds the number of channels, and byte 32 the size of one frame over
  // all channels. The two must agree: 8 channels of 2 bytes each make 16.
  file.writeUInt16LE(8, 22);
  file.writeUInt16LE(16, 32);
  writeFileSync(join(studio.folder, "mics.wav"), file);
  await drop(["mics.wav"], target);
  await vi.waitFor(async () => {
    expect(await notices()).toEqual([expect.stringMatching(/^“mics” has 8 channels, which play as one stereo mix\./)]);
  });
});

it("says that MIDI files for different instruments share a track's sound when they are dropped together", async () => {
  const drums = parseMidi(midiFile("Beat"));
  // Channels count from 0 here, so 9 is the tenth, which General MIDI keeps for percussion. Only
  // channel events carry the field; meta events are passed over.
  for (const event of drums.tracks[0]!) if ("channel" in event) event.channel = 9;
  writeFileSync(join(studio.folder, "Beat.mid"), Buffer.from(writeMidi(drums)));
  writeFileSync(join(studio.folder, "Lead.mid"), midiFile("Lead"));
  await drop(["Lead.mid", "Beat.mid"], onLane(0, 4));
  await studio.page.getByRole("dialog", { name: "Import MIDI" }).getByRole("button", { name: "Import" }).click();
  // Each file holds a note of one beat but fills a whole 4/4 bar. Lead therefore takes beats 4 to
  // 8, and Beat follows at 8.
  await shows("Keys | Verse 0+4 | Lead 4+4 | Beat 8+4", "Voice");
  const shared =
    "The MIDI files follow each other on one track, and all play with its sound. To give each a track and an instrument of its own, undo this, then hold Ctrl while you drop them on a new track.";
  await vi.waitFor(async () => expect(await notices()).toEqual([shared]));
});

it("says that the first of several MIDI files plays with the sound of the track below the pointer, where each was to have its own", async () => {
  // Both files were written by the test before this one and are still in the folder.
  await drop(["Beat.mid", "Lead.mid"], onLane(0, 4), { mod: true });
  // By key: a click in the place of the last test's could count as the second half of a double click.
  await studio.page.getByRole("dialog", { name: "Import MIDI" }).getByRole("button", { name: "Import" }).press("Enter");
  // The first file lands on the track under the pointer, and only the second gets a new track,
  // directly below it. Both begin at beat 4.
  await shows("Keys | Verse 0+4 | Beat 4+4", "Lead | Lead 4+4", "Voice");
  const joined =
    "“Beat” has come onto “Keys”, and plays with its sound. To give it its own, undo this, then import onto a new track.";
  await vi.waitFor(async () => expect(await notices()).toEqual([joined]));
});

it("shows what a drop would do", async () => {
  const { page } = studio;
  const overlay = page.getByTestId("arrangement-drop-overlay");
  await drop(["long.wav", "tone.wav"], onLane(1, 2), { hover: true });
  await overlay.getByText("Hold Ctrl for a track each").waitFor();
  await drop(["long.wav", "tone.wav"], onLane(1, 2), { hover: true, mod: true });
  await overlay.getByText("Drop to import 2 files").waitFor();
  await overlay.getByText("Stacked").waitFor();
  // Tracks that others add would bring another one under the pointer, and the song another bar.
  await vi.waitFor(async () => expect(await probe("isViewHeld()")).toBe(true));
  const ghosts = await page.getByTestId("arrangement-drop-ghost").all();
  // Two beats of 40 px give x = 80, and the width of 160 stands for four beats, whatever the
  // length of the files. Lanes begin at y = 64 and 128, and a ghost keeps 2 px free above and
  // below: 66 and 130, each 60 high.
  expect(await Promise.all(ghosts.map((ghost) => ghost.boundingBox()))).toEqual([
    { x: 80, y: 66, width: 160, height: 60 },
    { x: 80, y: 130, width: 160, height: 60 },
  ]);
  // With more tracks than there is room for, or a longer name, the message is still seen.
  const size = page.viewportSize()!;
  // Smaller than the lanes and the message would like, so the message has to fit by itself. The
  // old size is restored afterwards because later tests share the page and aim by pixels.
  await page.setViewportSize({ width: 160, height: 200 });
  const message = (await page.getByTestId("arrangement-drop-message").boundingBox())!;
  expect(message.y).toBeLessThan(200);
  expect([message.x > 0, message.x + message.width < 160]).toEqual([true, true]);
  await page.setViewportSize(size);
  await page.keyboard.press("Escape");
  await overlay.waitFor({ state: "detached" });
  await vi.waitFor(async () => expect(await probe("isViewHeld()")).toBe(false));
  await drop(["tone.wav"], { kind: "testid", testid: "nowhere" });
  // The empty list of calls also covers the hovering above: showing a preview must not import
  // anything.
  expect([await notices(), studio.calls]).toEqual([["Driver drop target not found."], []]);
});

it("leaves out what is too large before it copies the others", async () => {
  const large = join(studio.folder, "concert.wav");
  writeFileSync(large, "");
  // Brings the file to 268,435,457 bytes, one more than 256 MiB, without having to build such a
  // buffer. The file is created first, since truncateSync fails on a missing one.
  truncateSync(large, 256 * 1024 * 1024 + 1);
  await drop(["tone.wav", "concert.wav"], onLane(1, 8));
  await shows("Keys | Verse 0+4", "Voice | tone 8+1.5");
  await vi.waitFor(async () =>
    expect(await notices()).toEqual([expect.stringContaining("“concert.wav” is too large")]),
  );
  // A single import call means that the large file was turned away before any copying, and not
  // after a failed attempt.
  expect(studio.calls).toEqual([IMPORT_AUDIO]);
});

it("asks about MIDI before it copies any audio", async () => {
  const dialog = studio.page.getByRole("dialog", { name: "Import MIDI" });
  await drop(["tone.wav", "Duo.mid"], onLane(1, 4));
  await dialog.getByText("Split into 2 tracks").waitFor();
  await studio.page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  // Only the MIDI file was read when the dialog was dismissed. Since no audio had been copied by
  // then, there is nothing to release either.
  expect(studio.calls).toEqual(["filebrowser/read-midi"]);
  await drop(["tone.wav", "Duo.mid"], onLane(1, 4));
  await dialog.getByRole("button", { name: "Import" }).click();
  // The audio goes onto the track it was dropped on, and the two MIDI parts get new tracks below
  // it. All begin at beat 4, because audio and MIDI don't queue behind each other.
  await shows("Keys | Verse 0+4", "Voice | tone 4+1.5", "Lead | Lead 4+4", "Duo – Part 2 | Duo – Part 2 4+4");
});

it("imports MIDI without a question when the user has gone elsewhere before it could be asked", async () => {
  const proceed = studio.hold("filebrowser/read-midi");
  await drop(["Duo.mid"], onLane(1, 4));
  // The call has to be under way before the editors are opened anew, or the import would not be
  // caught between reading the file and asking.
  await vi.waitFor(() => expect(studio.calls).toEqual(["filebrowser/read-midi"]));
  await probe("openEditorsAnew()");
  proceed();
  await shows(...UNTOUCHED, "Lead | Lead 4+4", "Duo – Part 2 | Duo – Part 2 4+4");
});

it("begins at a bar also when the project takes over the file's meter", async () => {
  const waltz = { deltaTime: 0, type: "timeSignature", numerator: 3, denominator: 4, meta: true } as const;
  const header = { format: 1, numTracks: 2, ticksPerBeat: 480 } as const;
  const [notes] = parseMidi(midiFile("Waltz")).tracks;
  const end = { deltaTime: 0, type: "endOfTrack", meta: true } as const;
  const file = writeMidi({ header, tracks: [[{ ...waltz, metronome: 24, thirtyseconds: 8 }, end], notes!] });
  writeFileSync(join(studio.folder, "Waltz.mid"), Buffer.from(file));
  await openProject({ isEmpty: true });
  await drop(["Waltz.mid"], onLane(0, 8));
  // Beat 8 begins a bar in 4/4 but not in 3/4, where bars begin at 0, 3, 6 and 9. The clip
  // therefore moves back to 6 and fills one bar of 3 beats. The empty project takes the meter over
  // without a dialog.
  await shows("Keys | Waltz 6+3", "Voice");

  await openProject();
  await drop(["Waltz.mid"], onLane(0, 4));
  await studio.page.getByRole("radio", { name: /^Use the file’s tempo/ }).click();
  await studio.page.getByRole("button", { name: "Import", exact: true }).click();
  // In 3/4, the bar that holds beat 4 begins at 3, which is still inside Verse (0 to 4). The clip
  // goes to the next bar, at 6, and leaves Verse whole.
  await shows("Keys | Verse 0+4 | Waltz 6+3", "Voice");
});

it("puts a file without notes where there is room, and not in a clip's place", async () => {
  const end = { deltaTime: 0, type: "endOfTrack", meta: true } as const;
  const file = writeMidi({ header: { format: 0, numTracks: 1, ticksPerBeat: 480 }, tracks: [[end]] });
  writeFileSync(join(studio.folder, "Blank.mid"), Buffer.from(file));
  await drop(["Blank.mid"], onLane(0));
  await studio.page.getByRole("radio", { name: /^Keep project tempo/ }).click();
  await studio.page.getByRole("button", { name: "Import", exact: true }).click();
  // Dropped at beat 0, where Verse lies. The blank clip takes a full bar after it instead of
  // replacing it.
  await shows("Keys | Verse 0+4 | Blank 4+4", "Voice");
});

it("leaves nothing behind of an import that fails, or whose project is gone", async () => {
  writeFileSync(join(studio.folder, "scrap.wav"), "more words");
  // The readable file stands between two unreadable ones. All three are tried, so that one message
  // can name every failure, yet the good one isn't kept.
  await drop(["words.wav", "tone.wav", "scrap.wav"], onLane(1));
  const refusal =
    "“words.wav” couldn't be read as audio. If it plays elsewhere, convert it to WAV, then import that. “scrap.wav” couldn't be imported either. None of the 3 files was imported.";
  await vi.waitFor(async () => expect(await notices()).toEqual([refusal]));
  await vi.waitFor(() => expect(studio.calls).toEqual([IMPORT_AUDIO, IMPORT_AUDIO, IMPORT_AUDIO, RELEASE]));

  const proceed = studio.hold(IMPORT_AUDIO);
  await drop(["tone.wav", "long.wav"], onLane(1));
  // The first half of the test left four calls, three imports and a release, so the new ones begin
  // at index 4.
  await vi.waitFor(() => expect(studio.calls.slice(4)).toEqual([IMPORT_AUDIO]));
  await openProject();
  proceed();
  // After the project has changed, long.wav is no longer copied: only the release follows the one
  // import that was already running.
  await vi.waitFor(() => expect(studio.calls.slice(4)).toEqual([IMPORT_AUDIO, RELEASE]));
  await shows(...UNTOUCHED);
  const left = "None of the 2 files was imported: their project was left before that was done.";
  expect(await notices()).toEqual([refusal, left]);
});

it("says which file is imported when that takes long, and refuses others that are dropped meanwhile", async () => {
  const proceed = studio.hold(IMPORT_AUDIO);
  await drop(["tone.wav"], onLane(1));
  await vi.waitFor(async () => expect(await probe("news()")).toContain("Importing “tone.wav”…"));
  await drop(["long.wav"], onLane(1, 8));
  const message = "Another import is still running. Drop these files again when it is done.";
  await vi.waitFor(async () => expect(await notices()).toEqual([message]));
  // The refused drop must neither add a second progress message nor replace the one about the
  // running import.
  expect(await probe("news()")).toHaveLength(1);
  proceed();
  await shows("Keys | Verse 0+4", "Voice | tone 0+1.5");
  await vi.waitFor(async () => expect(await probe("news()")).toEqual([]));
});

it("takes files from the file browser, dragged or activated", async () => {
  const { page } = studio;
  const file = page.getByRole("treeitem", { name: "tone.wav" });
  // The same point as onLane(1, 4): 4 × 40 + 2 = 162 and 64 + 32 = 96.
  await file.dragTo(page.getByTestId("lanes"), { targetPosition: { x: 162, y: 96 } });
  await shows("Keys | Verse 0+4", "Voice | tone 4+1.5");
  // A finished import selects its track. Waiting for that keeps it from overriding the selection
  // made on the next line.
  await isStored();
  await probe(`selectTrack("${KEYS}")`);
  await file.dblclick();
  // The selected Keys track is for MIDI, so the audio file gets a new track right below it and
  // begins at beat 0.
  await shows("Keys | Verse 0+4", "tone | tone 0+1.5", "Voice | tone 4+1.5");
  // The browser's row would keep Delete and the arrow keys to itself.
  await expect.poll(() => page.getByTestId("lanes").evaluate((lanes) => lanes === document.activeElement)).toBe(true);
});

it("adds the track of a file below those that came with others", async () => {
  for (const added of [["tone | tone 0+1.5"], ["tone | tone 0+1.5", "tone 2 | tone 0+1.5"]]) {
    await probe(`selectTrack("${KEYS}")`);
    await studio.page.getByRole("treeitem", { name: "tone.wav" }).dblclick();
    await shows("Keys | Verse 0+4", ...added, "Voice");
    // The clip is shown before its import has ended, and an activation in between would be
    // refused.
    await probe("waitForImports()");
  }
});

it("leaves the clips on the selected track whole when a file of the browser is activated", async () => {
  const file = studio.page.getByRole("treeitem", { name: "tone.wav" });
  await probe(`selectTrack("${VOICE}")`);
  await file.dblclick();
  await shows("Keys | Verse 0+4", "Voice | tone 0+1.5");
  await probe("waitForImports()");
  await file.dblclick();
  // The second activation doesn't replace the first clip but goes to its end at beat 1.5, under a
  // new name.
  await shows("Keys | Verse 0+4", "Voice | tone 0+1.5 | tone 2 1.5+1.5");
});

it("says so when another file of the browser is activated while one is still imported", async () => {
  const proceed = studio.hold(IMPORT_AUDIO);
  await studio.page.getByRole("treeitem", { name: "tone.wav" }).dblclick();
  await vi.waitFor(() => expect(studio.calls).toEqual([IMPORT_AUDIO]));
  // Two more activations during the held import, of the same file and of another, are expected to
  // leave one notice between them.
  await studio.page.getByRole("treeitem", { name: "tone.wav" }).dblclick();
  await studio.page.getByRole("treeitem", { name: "long.wav" }).dblclick();
  const message = "Another import is still running. Choose these files again when it is done.";
  await vi.waitFor(async () => expect(await notices()).toEqual([message]));
  proceed();
  await shows("Keys | Verse 0+4", "tone | tone 0+1.5", "Voice");
});

it("finds a free place for each file that is picked", async () => {
  await probe(`selectTrack("${VOICE}")`);
  for (const name of ["tone.wav", "long.wav"]) {
    await studio.pick(name);
    await probe("importAudio()");
  }
  // No file was picked for this call, so the lanes must stay as the two imports before it left
  // them.
  await probe("importAudio()");
  await shows("Keys | Verse 0+4", "Voice | tone 0+1.5 | long 1.5+4.5");
  await studio.pick("tone.wav");
  await studio.page.getByRole("button", { name: "Import onto the first track" }).click();
  await studio.page.getByText("Select an audio track before committing an audio clip").waitFor();
  // The first track is for MIDI and can't take the audio clip. The reason is shown on the page and
  // not as a notice, and the file that was already copied is released.
  expect([await notices(), studio.calls.at(-1)]).toEqual([[], RELEASE]);
});

it("makes a track for a picked file where none fits, and takes both back with one undo", async () => {
  await studio.pick("tone.wav");
  await probe("importAudio()");
  // Keys is selected and takes no audio, so a track is added at the end. A picked file gets “Audio
  // 1” as its track's name, while a dropped one gives the track its own name.
  await shows("Keys | Verse 0+4", "Voice", "Audio 1 | tone 0+1.5");
  await probe("undo()");
  await shows(...UNTOUCHED);
});

it("says where MIDI is imported to whoever picks it for a sound", async () => {
  await studio.pick("Duo.mid");
  await probe("importAudio()");
  expect(await notices()).toEqual([expect.stringContaining("For MIDI, choose New track")]);
});

it("says that a picked file wasn't imported when its project was left meanwhile", async () => {
  await studio.pick("tone.wav");
  const { isDone, proceed } = studio.holdAnswer("audio-import/pick-and-import");
  const picked = probe("importAudio()");
  // The project is changed after the host has done its work but before its answer arrives. The
  // copied file then belongs to no open project, which is why a release is expected as the last
  // call.
  await isDone;
  await openProject();
  proceed();
  await picked;
  const message = "“tone” wasn't imported: its project was left before that was done.";
  expect([await notices(), studio.calls.at(-1)]).toEqual([[message], RELEASE]);
  await shows(...UNTOUCHED);
});

it("asks before an empty project takes over a file's tempo while somebody sings to its own", async () => {
  await openProject({ isEmpty: true });
  // Without a recording, an empty project takes over the file's tempo unasked, as the waltz test
  // relies on. Recording is what makes the question necessary.
  await probe("record()");
  await drop(["Duo.mid"], onLane(0));
  await studio.page.getByText("Keep project tempo and time signature").waitFor();
  await studio.page.keyboard.press("Escape");
});

it("says that recordings keep their speed when an import brings another tempo", async () => {
  await drop(["tone.wav"], onLane(1));
  await isStored();
  await drop(["Duo.mid"], onLane(2, 8));
  await studio.page.getByRole("radio", { name: /^Use the file’s tempo/ }).click();
  await studio.page.getByRole("button", { name: "Import", exact: true }).click();
  await vi.waitFor(async () =>
    expect(await notices()).toEqual([
      "Recordings keep their own speed. At 120 BPM, they may overlap, drift apart or no longer fit the beat.",
    ]),
  );
});

it("takes back the file that is still imported when that is undone, and not the edit before it", async () => {
  const first = ["Keys | Verse 0+4", "Voice | tone 0+1.5"];
  await drop(["tone.wav"], onLane(1));
  await isStored();
  // From its first moment on, when only its size is asked.
  const { isDone: isAsked, proceed } = studio.holdAnswer(ARE_TOO_LARGE);
  await drop(["long.wav"], onLane(1, 8));
  await isAsked;
  // Not awaited yet: the undo has to begin while the answer is still held, and is awaited only
  // after that has been let go.
  const undone = probe("undo()");
  proceed();
  await undone;
  // The earlier clip of tone.wav must survive. An undo that passed over the running import would
  // take that clip away instead.
  await shows(...first);

  await studio.pick("long.wav");
  const { isDone, proceed: answer } = studio.holdAnswer("audio-import/pick-and-import");
  const picked = probe("importAudio()");
  await isDone;
  const undoneToo = probe("undo()");
  answer();
  await Promise.all([picked, undoneToo]);
  await shows(...first);
});

it("imports onto a new track when the file's own was deleted meanwhile", async () => {
  await probe(`selectTrack("${VOICE}")`);
  await studio.pick("tone.wav");
  const { isDone, proceed } = studio.holdAnswer("audio-import/pick-and-import");
  const picked = probe("importAudio()");
  await isDone;
  await probe(`deleteTrack("${VOICE}")`);
  proceed();
  await picked;
  // The picked file's track is gone by the time the answer comes, so the clip goes onto a new one
  // rather than being lost.
  await shows("Keys | Verse 0+4", "Audio 1 | tone 0+1.5");

  // Brings back the deleted Voice track, as each opening starts from the same snapshot.
  await openProject();
  const read = studio.hold(IMPORT_AUDIO);
  await drop(["tone.wav"], onLane(1, 4));
  await vi.waitFor(() => expect(studio.calls.at(-1)).toBe(IMPORT_AUDIO));
  await probe(`deleteTrack("${VOICE}")`);
  read();
  // The dropped file keeps its beat, 4, even though its track has gone, and the new track bears
  // the file's name. No notice is expected, since nothing was lost.
  await shows("Keys | Verse 0+4", "tone | tone 4+1.5");
  expect(await notices()).toEqual([]);
});

it("gives a slot the sample that was dropped on it, unless something newer was chosen", async () => {
  const slot = { kind: "testid", testid: "slot" } as const;
  await drop(["Duo.mid"], slot, { hover: true });
  await studio.page.locator('[data-state="reject"]').waitFor();
  await studio.page.getByRole("treeitem", { name: "tone.wav" }).focus();
  // A slot holds one sample: the first audio file is taken although a MIDI file comes before it,
  // and the rest are named as left out.
  await drop(["Duo.mid", "tone.wav", "long.wav"], slot);
  await vi.waitFor(async () => expect(await probe("assigned")).toEqual(["pad: tone"]));
  expect(await studio.page.evaluate("document.activeElement.tagName")).toBe("BODY");
  await studio.page.getByRole("treeitem", { name: "Duo.mid" }).dragTo(studio.page.getByTestId("slot"));
  const toTracks = "“Duo.mid” holds notes and no sound. Drop it on the tracks to import the notes.";
  await vi.waitFor(async () => expect(await notices()).toEqual(["Left out: long.wav, Duo.mid", toTracks]));

  const proceed = studio.hold(IMPORT_AUDIO);
  await drop(["long.wav"], slot);
  await vi.waitFor(() => expect(studio.calls).toEqual([IMPORT_AUDIO, IMPORT_AUDIO]));
  // Choosing a preset during the import is the newer choice. The late sample must not overwrite
  // it, so “assigned” stays as it was and the copied file is released.
  await probe(`choosePreset("${KEYS}")`);
  proceed();
  await vi.waitFor(() => expect(studio.calls).toEqual([IMPORT_AUDIO, IMPORT_AUDIO, RELEASE]));
  await drop(["words.wav"], slot);
  const refusal = studio.page.getByTestId("slot").getByText("“words.wav” couldn't be read as audio.");
  await refusal.waitFor();
  // Four calls in all: two imports, one release and the failed import. The failure is told inside
  // the slot and changes no assignment.
  expect([await probe("assigned"), studio.calls.length]).toEqual([["pad: tone"], 4]);
  await studio.page.keyboard.press("Escape");
  await refusal.waitFor({ state: "detached" });

  const proceedLate = studio.hold(IMPORT_AUDIO);
  await drop(["tone.wav"], slot);
  await vi.waitFor(() => expect(studio.calls).toHaveLength(5));
  await openProject();
  proceedLate();
  const left = "“tone.wav” wasn't imported: its project was left before that was done.";
  await vi.waitFor(async () => expect(((await notices()) as string[]).at(-1)).toBe(left));
});

it("imports to where it was dropped also when the window has lost the focus while a browser handed the file over", async () => {
  const dragOverLanes = (type: "dragover" | "drop") =>
    studio.page.evaluate((onLanes) => {
      const place = { clientX: 2, clientY: 96, bubbles: true, cancelable: true, dataTransfer: new DataTransfer() };
      // Dispatched by hand because the test needs to act between dragover and drop. The point (2,
      // 96) is beat 0 on lane 1, which is Voice while Keys is still there.
      document.querySelector("[role=treeitem]")!.dispatchEvent(new DragEvent("dragstart", place));
      document.querySelector("[data-testid=lanes]")!.dispatchEvent(new DragEvent(onLanes, place));
    }, type);
  await dragOverLanes("dragover");
  await studio.page.evaluate("dispatchEvent(new Event('blur'))");
  // Moves Voice up to lane 0, so that the same point now lies below it. The clip still has to land
  // on Voice, the place that was found before the window lost the focus.
  await probe(`deleteTrack("${KEYS}")`);
  await dragOverLanes("drop");
  await shows("Voice | tone 0+1.5");
});

it("shows no drop any more whose place has gone while the file was handed over, and names the file", async () => {
  const overlay = studio.page.getByTestId("arrangement-drop-overlay");
  await drop(["tone.wav"], onLane(1), { hover: true });
  await overlay.waitFor();
  await studio.page.evaluate(() => {
    const fromDesktop = new DataTransfer();
    fromDesktop.items.add(new File([], "tone.wav"));
    const fromBrowser = new DataTransfer();
    const file = { rootId: "root", relPath: "loops/beat.wav", kind: "audio" };
    fromBrowser.setData("application/x-corvane-browser-file", JSON.stringify([file]));
    for (const dataTransfer of [fromDesktop, fromBrowser]) {
      // Dispatched on the document and so on no lane, once as a file from the desktop and once as
      // an entry of the file browser.
      document.dispatchEvent(new DragEvent("drop", { dataTransfer, cancelable: true }));
    }
  });
  for (const name of ["tone.wav", "beat.wav"]) {
    // stringMatching turns a string into a regular expression, so “.*” stands for any text in
    // between. For loops/beat.wav, only the last part of the path is expected as its name.
    const told = expect.stringMatching(`“${name}” wasn't imported.* Drop it once more`);
    await vi.waitFor(async () => expect(await probe("news()")).toContainEqual(told));
  }
  await overlay.waitFor({ state: "detached" });
});

/**
 * Gives each name a track with one note of 480 ticks, which is one beat at 480 ticks per beat. No
 * tempo or meter is set, so tests that need a meter add a track for it.
 */
function midiFile(...trackNames: string[]) {
  const track = (text: string): MidiEvent[] => [
    { deltaTime: 0, type: "trackName", text, meta: true },
    { deltaTime: 0, type: "noteOn", channel: 0, noteNumber: 60, velocity: 100 },
    { deltaTime: 480, type: "noteOff", channel: 0, noteNumber: 60, velocity: 0 },
    { deltaTime: 0, type: "endOfTrack", meta: true },
  ];
  const header = { format: 1, numTracks: trackNames.length, ticksPerBeat: 480 } as const;
  return Buffer.from(writeMidi({ header, tracks: trackNames.map(track) }));
}

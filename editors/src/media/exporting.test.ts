/*
 * Exports from a page that the tests share, and checks the notices it shows and the files it
 * writes. beforeAll opens a project with two MIDI tracks and an audio track; the tests then act
 * through the page's buttons or through probe. Notices and folder are emptied before each test,
 * but the project and the playback state are not, so a test has to put back what would disturb
 * those after it.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { entityVersion, type TrackRecord } from "@corvane/project-ops";
import { parseMidi } from "midi-file";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { tone } from "../fileBrowser/testing/files.ts";
import { type MediaPage, openMediaPage } from "./testing/openMediaPage.ts";

const PROJECT = testId(750_001);
const [LEAD, BASS, VOICE] = [testId(1), testId(2), testId(3)];
let studio: MediaPage;

/**
 * Fills the last group of a UUID with the number: testId(11) ends in 000000000011.
 */
function testId(number: number) {
  return `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
}
/**
 * The expression is evaluated as source text in the page, so ids have to be written into it with
 * their quotes, and objects as JSON.
 */
const probe = (expression: string) => studio.page.evaluate(`probe.${expression}`);
const button = (name: string) => studio.page.getByRole("button", { name });

beforeAll(async () => {
  studio = await openMediaPage("exportPage");
  writeFileSync(join(studio.folder, "voice.wav"), tone(1));
  const track = (id: string, name: string, orderIndex: number, more: Partial<TrackRecord> = {}) => ({
    id,
    name,
    orderIndex,
    ravoscript: "",
    version: entityVersion(1),
    trackKind: "midi",
    presetId: "Sine Wave",
    recordArmed: false,
    monitorEnabled: false,
    ...more,
  });
  const clip = (number: number, trackId: string, ravoscript: string) => ({
    id: testId(number),
    trackId,
    name: "Verse",
    ravoscript,
    version: 1,
    startBeat: 0,
    lengthBeats: 4,
    contentOffsetBeats: 0,
  });
  // Two track names differ only in case, so their files would collide on a disk that ignores case.
  // The tests below expect “ (2)” in the name of the second.
  const snapshot = {
    projectId: PROJECT,
    revision: 1,
    project: { id: PROJECT, name: "Harbour", revision: 1, tempo: 120, timeSignature: "4/4" },
    tracks: [
      track(LEAD, "Part", 0),
      track(BASS, "part", 1),
      track(VOICE, "Voice", 2, { trackKind: "audio", presetId: undefined }),
    ],
    clips: [clip(11, LEAD, "N: C4 @1:1 → 1"), clip(12, BASS, "N: C2 @1:3 → 1")],
  };
  await probe(`open(${JSON.stringify(snapshot)})`);
  await studio.pick("voice.wav");
  await probe(`importAudio("${VOICE}")`);
  rmSync(join(studio.folder, "voice.wav"));
  // An export waits while playback isn't ready, so the tests start only after that.
  await vi.waitFor(async () => expect(await probe("transport().playbackReadiness")).toBe("ready"));
});
afterAll(() => studio?.close());

const written = () => readdirSync(studio.folder).sort();
const read = (name: string) => readFileSync(join(studio.folder, name));
/**
 * Tries again until the notices are exactly these, in this order: one too many fails as well as
 * one that is missing.
 */
const isNoticed = (...texts: string[]) => vi.waitFor(async () => expect(await probe("notices")).toEqual(texts));
beforeEach(async () => {
  await probe("notices.splice(0)");
  // Removing the path as a whole also clears away the plain file that the MIDI test leaves in
  // place of the folder.
  rmSync(studio.folder, { recursive: true });
  mkdirSync(studio.folder);
});

async function exportAs(...choices: string[]) {
  await button("Export").click();
  for (const name of choices) await studio.page.getByRole("radio", { name, exact: true }).click();
  // The button is found without a name, which works only while the dialog has a single one.
  await studio.page.getByRole("dialog").getByRole("button").click();
}

/** Of both sides, one after the other. */
function samplesOf(name: string): Float32Array {
  const file = read(name);
  // The search begins behind the 12 bytes of the RIFF header. The chunk's name and its size take 4
  // bytes each, so the samples start 8 bytes after the match.
  const data = file.indexOf("data", 12, "latin1");
  // The inner Uint8Array copies the bytes into a buffer of their own. A Node buffer can be a
  // window into a larger one, at an offset that a Float32Array can't start from.
  return new Float32Array(new Uint8Array(file.subarray(data + 8, data + 8 + file.readUInt32LE(data + 4))).buffer);
}

it("exports the mix, and stems that add up to it, from a song that plays and records", async () => {
  await probe(`setAutomationMode("${LEAD}", "latch")`);
  await probe("play()");
  await exportAs("WAV", "32-bit float");
  await studio.page.getByText("Exporting…").waitFor();
  await isNoticed(`info: Mix exported to Harbour.wav in “${basename(studio.folder)}”`);
  // An export that goes ahead stops the playback; one that is refused, as in the next test, leaves
  // it running.
  expect(await probe("transport().isPlaying")).toBe(false);
  const mix = samplesOf("Harbour.wav");

  await exportAs("Stems");
  await isNoticed(
    `info: Mix exported to Harbour.wav in “${basename(studio.folder)}”`,
    expect.stringMatching(/^info: Stems exported to /),
  );
  const stems = ["Part.wav", "part (2).wav", "Voice.wav"];
  expect(written()).toEqual(["Harbour.wav", ...stems].sort());
  const parts = stems.map(samplesOf);
  const peak = (samples: Float32Array) => samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  // The sum below would also come out right if a track were silent in both the mix and its stem,
  // so each stem has to be heard.
  for (const part of parts) expect(peak(part)).toBeGreaterThan(0.01);
  // Takes every stem away from the mix, sample by sample, and counts a stem that has ended as
  // silence. What is left may be no more than rounding.
  const rest = mix.map((sample, index) => parts.reduce((left, part) => left - (part[index] ?? 0), sample));
  expect(peak(rest)).toBeLessThan(1e-4);
});

it("says at once that a song is too long, and lets it play on", async () => {
  // At 120 beats per minute, 1300 beats alone last 650 seconds, or 10:50, which is over the limit
  // of 10:00.
  await probe(`createClip("${LEAD}", 1300)`);
  await probe("play()");
  await exportAs("WAV");
  await isNoticed(expect.stringMatching(/^error: This song lasts 10:58, and an export can last 10:00/));
  expect(await probe("transport().isPlaying")).toBe(true);
  // Without this, the clip would make the exports of the later tests too long as well.
  await probe("undo()");
});

// At 192 kbps a second takes 24,000 bytes, so the file's size gives its length. The clips last 4
// beats, which are 2 seconds at 120 beats per minute, and the check allows less than half a second
// either way.
it("exports in the format that was chosen here or asked for elsewhere", async () => {
  const { page } = studio;
  await probe("requestFormat()");
  const dialog = page.getByRole("dialog", { name: "Export format" });
  for (const name of ["MP3", "192 kbps", "44.1 kHz"]) await dialog.getByRole("radio", { name }).click();
  // MP3 has no sample rate above 48 kHz, so choosing it has to rule out these two.
  expect(await dialog.getByRole("radio", { disabled: true }).allTextContents()).toEqual(["88.2 kHz", "96 kHz"]);
  await dialog.getByText("MP3, 192 kbps, 44.1 kHz").waitFor();
  await dialog.getByRole("button", { name: "Done" }).click();
  await probe("run('export.mix')");
  await probe(`bounce("${LEAD}")`);
  expect(await probe("notices")).toEqual([
    `info: Mix exported to Harbour.mp3 in “${basename(studio.folder)}”`,
    `info: Bounce exported to Part.mp3 in “${basename(studio.folder)}”`,
  ]);
  // As long as the clips, and a frame or two.
  expect(read("Harbour.mp3").length / (192_000 / 8)).toBeCloseTo(2, 0);
});

it("exports the song as it is by then when an edit has come between", async () => {
  const channel = "media-export/run-with-chooser";
  const proceed = studio.hold(channel);
  // Earlier tests have used this channel, too: without clearing the list, the wait below could end
  // before this export has made its call.
  studio.calls.length = 0;
  const exported = probe("run('export.mix')");
  await vi.waitFor(() => expect(studio.calls).toContain(channel));
  await studio.page.getByText("Exporting…").waitFor();
  // The call is still held here, so the edit falls between the start of the export and its run.
  await probe("createMidiTrack()");
  proceed();
  await exported;
  expect(await probe("notices")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);
  await probe("takeOffer()");
  await vi.waitFor(() => expect(written()).toContain("opened"));
});

it("says once that an export writes no file because of an edit", async () => {
  for (const exported of ["run('export.mix')", `bounce("${LEAD}")`]) {
    // beforeEach runs once for the whole test, so the second round would still find the notice of
    // the first.
    await probe("notices.splice(0)");
    await probe("changeDuringExport()");
    await probe(exported);
    expect(await probe("notices")).toEqual([
      expect.stringMatching(/^error: The project was changed during its export/),
    ]);
  }
});

it("waits for the sound of a project that is only being opened", async () => {
  await probe("transport().setPlaybackReadiness('idle')");
  const exported = probe("run('export.mix')");
  // Long enough for an export that doesn't wait to end and leave its notice before playback is
  // ready.
  await studio.page.waitForTimeout(1500);
  await probe("transport().setPlaybackReadiness('ready')");
  await exported;
  expect(await probe("notices")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);
});

it("goes on where the song couldn't be played: the engine that exports it says itself whether it is there", async () => {
  await probe("transport().setPlaybackReadiness('error')");
  await probe("run('export.mix')");
  expect(await probe("notices")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);
  // beforeEach doesn't reset the readiness.
  await probe("transport().setPlaybackReadiness('ready')");
});

it("waits for a sound that is still being imported, but not for a dialog in which none is picked yet", async () => {
  const pick = studio.hold("audio-import/pick-and-import");
  const imported = probe(`importAudio("${VOICE}", 6)`);
  await probe("run('export.mix')");
  // splice returns the notices and empties the list, so the check at the end sees only those of
  // the second export.
  expect(await probe("notices.splice(0)")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);

  writeFileSync(join(studio.folder, "voice.wav"), tone(1));
  await studio.pick("voice.wav");
  // From here on the import may run, but its answer is held back: when isDone resolves, the page
  // still takes the import to be under way.
  const { isDone, proceed } = studio.holdAnswer("audio-import/pick-and-import");
  pick();
  await isDone;
  // The first export of this test has called the same channel, which would fail the check below.
  studio.calls.length = 0;
  const exported = probe("run('export.mix')");
  await studio.page.waitForTimeout(1500);
  expect(studio.calls).not.toContain("media-export/run-with-chooser");
  proceed();
  await Promise.all([imported, exported]);
  expect(await probe("notices")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);
});

it("exports a MIDI file for each track with notes, and opens their folder", async () => {
  await exportAs("MIDI");
  await isNoticed(`info: 2 MIDI files exported to “${basename(studio.folder)}”`);
  // The note starts on the third beat of the bar, so two beats of 480 ticks come before it, 960 in
  // all, and it lasts one beat. A tempo of 120 gives 60,000,000 / 120 = 500,000 microseconds per
  // beat. The track inside keeps its name “part”, without the number that its file has.
  expect(parseMidi(read("part (2).mid")).tracks[0]).toMatchObject([
    { type: "trackName", text: "part" },
    { type: "timeSignature", numerator: 4, denominator: 4 },
    { type: "setTempo", microsecondsPerBeat: 500_000 },
    { type: "noteOn", deltaTime: 960, noteNumber: 36 },
    { type: "noteOff", deltaTime: 480 },
    { type: "endOfTrack" },
  ]);
  expect(written()).toEqual(["Part.mid", "part (2).mid"]);
  await probe("takeOffer()");
  await vi.waitFor(() => expect(written()).toContain("opened"));
  await probe("notices.splice(0)");
  // Dismissing the chooser is no failure, so neither command may leave a notice.
  for (const command of ["export.midi", "export.mix"]) {
    await studio.dismiss();
    await probe(`run("${command}")`);
  }
  expect(await probe("notices")).toEqual([]);

  // With a plain file at the folder's path, nothing can be written into it, and both exports have
  // to say so.
  rmSync(studio.folder, { recursive: true });
  writeFileSync(studio.folder, "This is no folder.");
  await probe("run('export.midi')");
  await probe("run('export.mix')");
  await isNoticed("error: MIDI export failed.", "error: The export could not be written.");
});

it("writes the file, and speaks of no change, when another project is opened meanwhile", async () => {
  await probe("leaveDuringExport()");
  await probe("run('export.mix')");
  expect(await probe("notices")).toEqual([expect.stringMatching(/^info: Mix exported to /)]);
});

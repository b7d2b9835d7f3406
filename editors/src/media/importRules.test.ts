/*
 * Checks the rules for bringing files, sounds and recordings into a project: where clips land,
 * which instrument plays a part, and what the user is told when something fails or is left out.
 * Most cases hand plain data to a function and compare the whole answer, so a changed wording or
 * order shows up here. Where the desktop, the network or the clock would take part, they are
 * stubbed within the test. The small builders below and the target `onVoice` are shared by the
 * tests on placement and on the drop preview.
 */
import { type AudioImportResult, EdgeError } from "@corvane/agent";
import { audioImportDurationWarning } from "@corvane/agent-contracts";
import type { MidiPartSound } from "@corvane/midi-shared";
import { onHistoryNotice } from "@corvane/page/project/core";
import type { InstrumentAssignment } from "@corvane/page/project/read";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { instrumentInstallService } from "@corvane/playback/library";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { skippedFilesMessage } from "./drops/draggedFiles.ts";
import { planDropPreview } from "./drops/planDropPreview.ts";
import { describeFailedImport, describeImportFailure, ImportFileError } from "./import/importFailures.ts";
import { readEach } from "./import/importFiles.ts";
import { sharedSoundNotice, soundNotices } from "./import/soundNotices.ts";
import {
  abortAudioCapture,
  beginSoundChoice,
  chooseDevices,
  chooseDevicesAndTell,
  commitAudioCaptureClip,
  countPickedImport,
  type ImportTarget,
  nearestPreset,
  type PlannedFile,
  parseBrowserDragPayload,
  pickAndImportAudio,
  planImportPlacements,
  publicMediaErrorMessage,
  snapBeatToGrid,
  startAudioCapture,
} from "./index.ts";

/**
 * Lengths are in beats. An audio file has one part, 4 beats long unless told otherwise.
 */
const audio = (key: string, length = 4): PlannedFile => ({ key, kind: "audio", partLengths: [length] });
/**
 * One length for each part, so `midi("0", 4, 8)` is a file of two parts.
 */
const midi = (key: string, ...partLengths: number[]): PlannedFile => ({ key, kind: "midi", partLengths });
/**
 * An audio track, so audio can land on it while MIDI needs a new track.
 */
const onVoice: ImportTarget = { kind: "track", trackId: "voice", trackKind: "audio", startBeat: 8 };

/** As in "0 on voice at 8". */
function placed(files: PlannedFile[], target: ImportTarget, stack = false) {
  const { newTracks, placements } = planImportPlacements(files, target, { stack });
  const texts = placements.map(({ fileKey, part, track, startBeat }) => {
    const place = track.kind === "existing" ? track.trackId : track.key;
    // Part 0 goes unmarked; the second part of file 0 reads “0.1”.
    return `${fileKey}${part ? `.${part}` : ""} on ${place} at ${startBeat}`;
  });
  // The first entry holds the keys of the new tracks in the order shown, and is empty when there
  // are none.
  return [newTracks.map(({ key }) => key).join(" "), ...texts];
}

it("says once what several imported files have in common, and all that was wrong with one", () => {
  // The warning is the one computed from the duration, by which `soundNotices` recognizes a file
  // that is merely long. `more` can put another in its place.
  const sound = (clipName: string, durationSeconds: number, more: object = {}) =>
    ({
      clipName,
      channels: 2,
      durationSeconds,
      durationWarning: audioImportDurationWarning(durationSeconds),
      ...more,
    }) as AudioImportResult;
  // “Take” is long too, but its warning differs from the computed one, so it must be told in its
  // own words.
  const [song, cut] = [sound("Song", 200), sound("Take", 300, { durationWarning: "“Take” seems incomplete." })];
  // With only one long file, its own warning is passed on as it is.
  expect(soundNotices([song, sound("Hit", 1)])).toEqual([song.durationWarning]);
  // “Song” and “Live” bring two different length warnings, which become one general sentence.
  // Notices on channels come first, then the particular ones, then those on length.
  expect(soundNotices([song, cut, sound("Live", 300, { channels: 4 }), sound("Hall", 1, { channels: 6 })])).toEqual([
    expect.stringContaining("“Live” and “Hall” have more than two channels"),
    "“Take” seems incomplete.",
    expect.stringContaining("Several of the files are long."),
  ]);
});

it("says that a long file is still being read, and nothing while the user picks it", async () => {
  // With fake timers, two minutes pass at once.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const told = vi.fn();
  onTestFinished(onHistoryNotice(told));
  const [picked, read] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const importing = countPickedImport(async (onPicked) => {
    await picked.promise;
    onPicked();
    await read.promise;
  });
  // The dialog stays open for a minute. The timer for the notice starts with `onPicked`, so
  // nothing may have been told yet.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).not.toHaveBeenCalled();
  picked.resolve();
  // The asynchronous form also lets promises settle, so `onPicked` runs and its timer of one
  // second can fire within this minute.
  await vi.advanceTimersByTimeAsync(60_000);
  const message = expect.stringContaining("being read");
  expect(told).toHaveBeenCalledExactlyOnceWith({ type: "info", message, until: expect.any(Promise) });
  read.resolve();
  await importing;
  // Waits for the promise that the notice was given. Had the import's end not resolved it, the
  // test would hang here and time out.
  await told.mock.lastCall![0].until;
});

it("places files of a kind one after the other, or all of them above each other", () => {
  // MIDI is named first on purpose, to show that the target track's kind can change the order.
  const files = [midi("0", 4, 8), audio("1", 6), audio("2")];
  // Audio fits the target and so comes first: file 1 at 8, file 2 at 8 + 6 = 14. The MIDI lane
  // starts again at 8, and its second part gets a track of its own at the same beat.
  expect(placed(files, onVoice)).toEqual([
    "lane:midi part:0:1",
    "1 on voice at 8",
    "2 on voice at 14",
    "0 on lane:midi at 8",
    "0.1 on part:0:1 at 8",
  ]);
  // Stacked, only the first file may take the target track, and only if it is of its kind. The
  // rest get new tracks, and all begin at 8.
  expect(placed(files.toReversed(), onVoice, true)).toEqual([
    "file:1 file:0 part:0:1",
    "2 on voice at 8",
    "1 on file:1 at 8",
    "0 on file:0 at 8",
    "0.1 on part:0:1 at 8",
  ]);
  // No file is of the track's kind, so the audio shares one new lane: the first at 8, the second
  // at 8 + 3 = 11.
  const onKeys: ImportTarget = { ...onVoice, trackId: "keys", trackKind: "midi" };
  expect(placed([audio("0", 3), audio("1")], onKeys)).toEqual([
    "lane:audio",
    "0 on lane:audio at 8",
    "1 on lane:audio at 11",
  ]);
  // Without files no lane is made, yet the place for new tracks is still named.
  expect(planImportPlacements([], onKeys)).toEqual({ insertAfterTrackId: "keys", newTracks: [], placements: [] });
});

it("plays a part with what comes nearest to its program", () => {
  const preset = (id: string, category: string, program: number, bank = 0) => ({
    id,
    displayName: id,
    category,
    program,
    bank,
    zones: [],
  });
  // “Lofi” and “Felt” have the same category and program as “Grand” and stand before it, but in
  // other banks. Choosing by program alone, or by order, would take the wrong one.
  const installed = [
    preset("Lofi", "piano", 0, 1),
    preset("Felt", "piano", 0, 8),
    preset("Grand", "piano", 0),
    preset("Electric piano", "piano", 4),
    preset("Steel guitar", "guitar", 25),
    preset("Clean guitar", "guitar", 27),
    preset("Strings", "ensemble", 49),
    preset("Kit", "percussion", 0, 128),
  ];
  // Counted from 0, General MIDI has the harpsichord at 6, nearer to 4 than to 0. Jazz guitar, 26,
  // is as far from 25 as from 27, yet must get the clean guitar. Vibraphone and cello find a
  // likeness in another category; for a tuba, or no name, nothing fits.
  const cases: [program: string, preset: string | undefined][] = [
    ["Acoustic Grand Piano", "Grand"],
    ["Harpsichord", "Electric piano"],
    ["Electric Guitar (Jazz)", "Clean guitar"],
    ["Distortion Guitar", "Clean guitar"],
    ["Vibraphone", "Electric piano"],
    ["Cello", "Strings"],
    ["Tuba", undefined],
    ["", undefined],
  ];
  // The program stands beside the answer, so a failure shows which case it was.
  expect(cases.map(([program]) => [program, nearestPreset(program, installed)?.id])).toEqual(cases);
});

it("brings the instruments that a file names; where that fails, what is here plays", async () => {
  const preset = (id: string, category: string, program: number) => ({
    id: `${id}:default`,
    displayName: id,
    category,
    program,
    bank: 0,
  });
  const presets = [
    preset("Grand", "piano", 0),
    preset("Harpsichord", "piano", 6),
    preset("Flute", "pipe", 73),
    { ...preset("RockKit", "percussion", 16), displayName: "Rock Kit", deviceKind: "drums" },
  ];
  // Answers whatever is fetched with this list of presets.
  vi.stubGlobal("fetch", async () => Response.json({ version: 4, instruments: [], presets }));
  // What counts as installed. A successful install below adds to it, so the order of the
  // expectations matters.
  const here = new Set(["Grand", "AcousticDrumKit"]);
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  vi.spyOn(instrumentInstallService, "isInstalled").mockImplementation((id) => here.has(id));
  const install = vi.spyOn(instrumentInstallService, "install").mockImplementation(async (id) => {
    // The one download that fails; the others succeed.
    if (id === "Harpsichord") throw new Error("Failed to fetch");
    here.add(id);
  });
  // The flute comes twice, to show that it is installed once. The last part names no instrument.
  const parts = ["Flute", "Harpsichord", "Flute", "Tuba", ""].map((instrument) => ({ instrument, percussion: false }));
  const drums = ["", "Power Kit"].map((instrument) => ({ instrument, percussion: true }));
  const lacking: string[] = [];
  const onStandIn = (sound: string) => lacking.push(sound);
  const chosen = async (mayDownload: boolean) => {
    // Emptied before each run, so that `lacking` holds only what the latest one reported.
    lacking.length = 0;
    const devices = await chooseDevices([...parts, ...drums], { mayDownload, onStandIn });
    return devices.map((device) => device?.instrumentId);
  };
  // What the two drum parts get without a download, and below, what they get with one.
  const starters = ["AcousticDrumKit", "AcousticDrumKit"];
  const kits = ["StandardKit1", "RockKit"];
  // Nothing is like a flute: its track names it, which the studio then offers to download.
  expect(await chosen(false)).toEqual(["Flute", "Grand", "Flute", undefined, "Grand", ...starters]);
  // Only sounds that another one stands in for are reported. The flute keeps its own name and the
  // tuba gets nothing, so neither is listed.
  expect(lacking).toEqual(["Harpsichord", "Standard Kit 1", "Rock Kit"]);
  expect(install).not.toHaveBeenCalled();
  // The harpsichord's download fails, so the grand piano still plays its part, while both drum
  // parts now get their own kits.
  expect(await chosen(true)).toEqual(["Flute", "Grand", "Flute", undefined, "Grand", ...kits]);
  // One attempt for each sound, in the order of the parts. The tuba and the unnamed part ask for
  // no download.
  expect(install.mock.calls.map(([id]) => id)).toEqual(["Flute", "Harpsichord", ...kits]);
  expect(lacking).toEqual(["Harpsichord"]);
  const told: string[] = [];
  await chooseDevicesAndTell([...parts, ...drums], (notice) => told.push(notice));
  // Flute and kits are installed by now, so one notice remains, for the harpsichord.
  expect(told).toEqual([expect.stringMatching(/^Harpsichord couldn't be downloaded/)]);
  here.clear();
  // With nothing installed there is nothing to stand in, so even the harpsichord is named itself.
  expect(await chosen(false)).toEqual(["Flute", "Harpsichord", "Flute", undefined, "Grand", ...kits]);
});

it("draws what is about to happen", () => {
  // Two tracks of 100 each: “keys” from 0 to 100, “voice” from 100 to 200.
  const metrics = ["keys", "voice"].map((trackId, index) => {
    return { trackId, top: index * 100, bottom: index * 100 + 100, clipLaneHeight: 60 };
  });
  const file = { kind: "audio", name: null, lengthBeats: 4 } as const;
  const below: ImportTarget = { kind: "newTrack", insertAfterTrackId: "voice", startBeat: 2 };
  const preview = (target: ImportTarget, stack: boolean, files = [file, file]) => {
    const { highlight, insertLineTop, ghosts } = planDropPreview({ files, target, metrics, stack });
    // Flattened to the top of the highlighted track, the top of the insert line, then top and beat
    // of each ghost.
    return [highlight?.top, insertLineTop, ...ghosts.map(({ top, startBeat }) => [top, startBeat])];
  };
  // Unstacked, both files share one new lane below the last track: the first at 2, the second at 2
  // + 4 = 6.
  expect(preview(below, false)).toEqual([undefined, 200, [200, 2], [200, 6]]);
  // Stacked, both begin at 2, and the second ghost lies one clip lane lower, at 200 + 60.
  expect(preview(below, true)).toEqual([undefined, 200, [200, 2], [260, 2]]);
  // The first file lands on “voice” and the second on a new track beneath it, so both a highlight
  // and an insert line are shown.
  expect(preview(onVoice, true)).toEqual([100, 200, [100, 8], [200, 8]]);
  // Without files no ghosts are drawn. A target track is still highlighted, and a new place still
  // has its line.
  expect(preview(onVoice, false, [])).toEqual([100, null]);
  expect(preview(below, false, [])).toEqual([undefined, 200]);
});

it("tells the user of a failure without telling of the disk", () => {
  // Raw message on the left, what the user may read on the right. Known texts pass, trimmed; one
  // that carries a path is replaced whole, even if it begins like a known one.
  const messages = {
    "Unsupported audio format.": "Unsupported audio format.",
    " audio capture is running ": "audio capture is running",
    "Audio picker failed": "Audio picker failed",
    "Audio import failed: /Users/me/a.wav": "Media operation failed",
    "Unsupported audio: C:\\a.wav": "Media operation failed",
    "ENOENT: no such file": "Media operation failed",
  };
  expect(Object.keys(messages).map((text) => publicMediaErrorMessage(new Error(text)))).toEqual(
    Object.values(messages),
  );
  // Where the message itself says too little, the code passed along chooses the text.
  expect(publicMediaErrorMessage({ message: "Audio import" }, "picker_failed")).toBe("Audio picker failed");
  // The message is empty, so the sentence can come only from the code and the file's name.
  const failure = (code: string) => describeImportFailure("a.wav", new EdgeError({ code, message: "" }));
  expect(
    ["path_escape", "disk_full", "read_only", "engine_down", "too_large", "incomplete", "other"].map(failure),
  ).toEqual([
    "“a.wav” could not be found.",
    "There is no room for “a.wav”: your disk is full. Make room on it, then try again.",
    "“a.wav” couldn't be saved: the studio's folder can't be written to. Check that its disk is connected and who may change it, then try again.",
    "“a.wav” couldn't be imported: the audio engine isn't running. Press Play to start it again, then try again.",
    "“a.wav” is too large to import. An audio file can have up to 256 MB and last about 90 minutes, a MIDI file can have up to 10 MB. Save long recordings as FLAC or MP3, or in parts, then import those.",
    "“a.wav” is incomplete: it wasn't copied or saved to its end. Copy or export it again, then import it.",
    "“a.wav” couldn't be imported.",
  ]);
  // U+FFFD stands where a character of the name couldn't be decoded, so the advice is to rename
  // the file.
  const unreadableName = describeImportFailure("K\uFFFDln.wav", new EdgeError({ code: "not_found", message: "" }));
  expect(unreadableName).toContain("Rename it");
  const failures = [
    "Track not found: 4f0c2a1e-93b7-4d1c-8a55-0b1f6c7d8e9f",
    "Track version conflict: expected 3, found 5.",
  ];
  // The id is cut off the first message; the second, about versions, gives way to the general
  // text.
  expect(failures.map((text) => describeFailedImport(new Error(text), 1))).toEqual([
    "Track not found",
    "Import failed.",
  ]);
  // With more than one file the user also hears that none came in, since an import that fails adds
  // nothing.
  expect(failures.map((text) => describeFailedImport(new Error(text), 2))).toEqual([
    "Track not found. None of the 2 files was imported.",
    "Import failed. None of the 2 files was imported.",
  ]);
});

it("says what to do about a picked file that can't be taken", async () => {
  const texts = { unsupported_format: "Unsupported audio format.", decode_failed: "Audio file couldn't be read." };
  const pickAndImport = vi.fn();
  // `onPicked` has to answer with a function, as a subscription would.
  vi.stubGlobal("corvaneDesktop", { audioImport: { onPicked: () => () => {}, pickAndImport } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const advice: unknown[] = [];
  for (const [code, error] of Object.entries(texts)) {
    pickAndImport.mockResolvedValue({ ok: false, code, error });
    advice.push(await pickAndImportAudio({ projectId: "p" }));
  }
  // The same error texts come back with advice added, which differs by code.
  expect(advice).toMatchObject([
    { error: "Unsupported audio format. Choose a WAV, AIFF, FLAC, MP3 or OGG file." },
    { error: "Audio file couldn't be read. If it plays elsewhere, convert it to WAV, then import that." },
  ]);
});

it("says in the user's words why a recording doesn't begin, end or stay", async () => {
  const destination = { projectId: "p", trackId: "t", startBeat: 0 };
  const start = (signal = new AbortController().signal) => startAudioCapture({ destination, signal });
  const startCapture = vi.fn(async () => ({ ok: false, error: "No active audio device." }));
  // Asked before the desktop is stubbed, so this has to stay above the stubbing.
  expect(await start()).toEqual({ ok: false, error: "Audio recording is only available in Corvane Desktop" });
  // Fails with a path in its message, which must not turn up in what is told.
  const broken = async () => {
    throw new Error("write /tmp/take.wav");
  };
  const kept = "The take couldn't be saved. It is kept: open another project and this one again to bring it back.";
  const commitClip = vi.fn(async () => ({ ok: true, error: "" }));
  const audioRecording = { startCapture, stopCapture: broken, commitClip };
  vi.stubGlobal("corvaneDesktop", { audioRecording });
  onTestFinished(() => void vi.unstubAllGlobals());
  // A signal that is already aborted ends the start before the desktop is asked to record.
  expect(await start(AbortSignal.abort())).toEqual({ ok: false, error: "Capture cancelled" });
  expect(startCapture).not.toHaveBeenCalled();
  expect(await start()).toEqual({ ok: false, error: "No active audio device." });
  await expect(abortAudioCapture()).rejects.toThrow("Failed to abort native audio capture");
  // `commitClip` answers that all went well but names no clip, and that counts as a failure.
  await expect(commitAudioCaptureClip(destination)).rejects.toThrow("Failed to commit recorded audio");
  // An error that the desktop words itself reaches the user unchanged.
  commitClip.mockResolvedValue({ ok: false, error: kept });
  await expect(commitAudioCaptureClip(destination)).rejects.toThrow(kept);
});

it("reads of a drag only files of the browser", () => {
  const file = { rootId: "r", relPath: "a/b.wav", kind: "audio" };
  // Each differs from the good entry in one way: no root, a folder, a key too many, or no object
  // at all. They are dropped one by one, without losing the good entry beside them.
  const others = [{ ...file, rootId: "" }, { ...file, kind: "dir" }, { ...file, path: "/etc" }, null];
  expect(parseBrowserDragPayload(JSON.stringify([...others, file]))).toEqual([file]);
  // Text that isn't JSON, and a single entry outside a list, both give an empty list instead of
  // throwing.
  expect([parseBrowserDragPayload("no"), parseBrowserDragPayload(JSON.stringify(file))]).toEqual([[], []]);
});

it("snaps to the grid, or to whole beats", () => {
  // 3.4 / 0.5 = 6.8 rounds to 7, which is beat 3.5. A missing or zero grid means whole beats, and
  // -1 leaves 3.4 as it is. No result lies before beat 0, whether snapped or not.
  const cases = [
    [3.4, 0.5],
    [3.4, undefined],
    [3.4, 0],
    [3.4, -1],
    [-0.2, 1],
    [-3, -1],
  ] as const;
  expect(cases.map(([beat, grid]) => snapBeatToGrid(beat, grid))).toEqual([3.5, 3, 3, 3.4, 0, 0]);
});

it("lets the newest choice for a sound win, whatever arrives last", () => {
  onTestFinished(composeStoreSlices(sessionSlice).bind());
  const preset = beginSoundChoice("track");
  const [kick, snare] = [beginSoundChoice("track", "36"), beginSoundChoice("track", "38")];
  // Choices for two keys of a track don't compete, so both win whatever their order. The choice
  // for the whole track is older than both and loses.
  expect([snare.settle(), kick.settle(), preset.settle()]).toEqual([true, true, false]);
  const slow = beginSoundChoice("track", "36");
  const cancelled = beginSoundChoice("track");
  // A withdrawn choice no longer counts, so the older one for key 36 can still win below.
  cancelled.withdraw();
  expect(beginSoundChoice("other").settle()).toBe(true);
  expect(slow.settle()).toBe(true);
  // Begun before the next choice for the whole track, which outdates it though it names a single
  // key.
  const late = beginSoundChoice("track", "36");
  expect([beginSoundChoice("track").settle(), beginSoundChoice("track", "38").settle(), late.settle()]).toEqual([
    true,
    true,
    false,
  ]);
});

it("tells whoever drops files why some are left out, and what to do", () => {
  expect(skippedFilesMessage(["Song.corbundle"])).toContain("File, Import Project…");
  // A .kar file holds MIDI under another ending, so a new name is enough.
  expect(skippedFilesMessage(["Song.kar"])).toContain("Rename it to “Song.mid”");
  expect(skippedFilesMessage(["Song.zip"])).toBe("“Song.zip” can't be imported here, so it was skipped.");
  expect(skippedFilesMessage(["Memo 12.m4a"])).toContain("Convert it to WAV, FLAC or MP3");
  // One convertible file among the skipped ones is enough for its advice to be given.
  expect(skippedFilesMessage(["notes.txt", "IMG_0042.MOV"])).toContain("Convert recordings and videos");
  expect(skippedFilesMessage(["Hymn.musicxml"])).toContain("Save it as MIDI");
  // The advice has an order of its own: recordings come before scores, though the score was named
  // first.
  expect(skippedFilesMessage(["Hymn.mscz", "IMG_0042.MOV"])).toMatch(/Convert recordings.* Save scores as MIDI/);
  expect(skippedFilesMessage(["Song stems"])).toContain("If it is a folder, open it and drop its files.");
  // A .wav is of a kind that can be imported, so if it was skipped it couldn't be read. That is
  // said first, although the .zip was dropped before it.
  expect(skippedFilesMessage(["Song.zip", "voice.wav"])).toBe(
    "“voice.wav” couldn't be read. Make sure that you may open it, that it isn't a broken link, that the studio's folder can be written to and that its disk has room, then try again. “Song.zip” can't be imported here, so it was skipped.",
  );
});

it("tries no more files once the disk is full, as those that fit would take its last room", async () => {
  const tried: string[] = [];
  const reading = readEach([{ name: "Bass" }, { name: "Drums" }, { name: "Voice" }], async ({ name }) => {
    // Noted before the throw, so the file that fails is in the list as well.
    tried.push(name);
    // The code sits in the cause, not in the error that is thrown, so `readEach` has to look there
    // to know that the disk is full.
    const cause = new EdgeError({ code: "disk_full", message: "" });
    if (name === "Drums") throw new ImportFileError("No room for the drums.", { cause });
  });
  // Anchored at both ends: nothing may be added to the message.
  await expect(reading).rejects.toThrow(/^No room for the drums\.$/);
  expect(tried).toEqual(["Bass", "Drums"]);
});

it("tells of a single part on a track for another kind of sound", () => {
  const kit = { instrumentId: "StandardKit1", presetId: "StandardKit1:default", deviceKind: "drums" } as const;
  const bass = { instrumentId: "BassGuitar", presetId: "BassGuitar:default", deviceKind: "sampler" } as const;
  const piano = { instrumentId: "GrandPiano", presetId: "GrandPiano:default", deviceKind: "sampler" } as const;
  const tells = (device: InstrumentAssignment, sound: MidiPartSound, track: InstrumentAssignment) => {
    const part = { kind: "midi", name: "Part", ravoscript: "N: C4 @1:1 → 1", device, ...sound } as const;
    // One file with one part, not stacked, can't bring up the notice on files sharing a track.
    // Whether anything is told thus rests on `playsOtherSound` alone.
    return sharedSoundNotice([{ kind: "midi", parts: [part] }], {}, testTrack(1, track)).length > 0;
  };
  // Drums on a bass track and a bass on a drum kit are different kinds of sound, so both are told.
  expect(tells(kit, { instrument: "", percussion: true }, bass)).toBe(true);
  expect(tells(bass, { instrument: "electric bass (finger)", percussion: false }, kit)).toBe(true);
  // Whoever has chosen a sound wants to hear it, and a drum loop often names none.
  expect(tells(bass, { instrument: "electric bass (finger)", percussion: false }, piano)).toBe(false);
  // The part names no instrument and isn't marked as percussion, so it may well be a drum loop,
  // and nothing is said.
  expect(tells(piano, { instrument: "", percussion: false }, kit)).toBe(false);
});

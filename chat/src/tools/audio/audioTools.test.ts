/*
 * Runs the audio and attachment tools through `runClientToolCall` against a real project store and
 * a sound studio opened for the tests, and checks both the answers and the clips left behind. The
 * studio, the analysis cache and the bound slices live for the whole run, while each test gets a
 * project of its own. `attach` records a file under the current project and chat, `call` runs a
 * tool on it, `edit` changes the project as a user would, and `clips` reads the result. Because
 * `call` takes the port and project id when it is called, `beforeEach` must have run first, and a
 * test can swap the port halfway.
 */
import type { ChatAttachmentData, ToolName } from "@corvane/agent-contracts";
import { recordingSlice, recordingStore } from "@corvane/editors/recording";
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { desktopAudioAnalysisPort, transportSlice } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import {
  AudioAnalysisSessionCache,
  audioAnalysisServicesPort,
  type SharedMultiTrackPlayer,
  setSharedMultiTrackPlayer,
} from "@corvane/playback/plans";
import type { ProjectOperation } from "@corvane/project-ops";
import { testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { MutationQueue } from "../../session/mutationQueue.ts";
import { getChatAttachmentsClient } from "../../state/chatAttachmentsClient.ts";
import { createAgentRunToolPort } from "../ports/agentRunToolPort.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { runClientToolCall, type ToolExecutionContext } from "../runClientToolCall.ts";
import { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { openSoundStudio } from "./testing/openSoundStudio.ts";

const RATE = 48_000;
const [SYNTH, AUDIO] = [uuid("a", 1), uuid("a", 2)];
const chatId = crypto.randomUUID();
const unbind = composeStoreSlices(transportSlice, recordingSlice).bind();
/**
 * Plays the chat's record of attachments: `attach` fills it and `call` looks ids up in it. It is
 * never emptied, which does no harm since the ids are random.
 */
const attachments = new Map<string, ChatAttachmentData>();

let studio: Awaited<ReturnType<typeof openSoundStudio>>;
/**
 * Set anew for each test; one test also swaps it for a while to send its calls through an agent
 * run.
 */
let port: ProjectToolPort;
let projectId: string;
/**
 * Counts up so that no two tests share a project id, and nothing stored for one project turns up
 * in the next test.
 */
let projects = 0;
let calls = 0;

/** A second of a sine at half of full scale: its peak is at -6 dB, its mean at -9. */
function toneFile(): Buffer {
  // The header takes 44 bytes and each of the 48,000 samples two, so the file has 96,044 bytes.
  const file = Buffer.alloc(44 + 2 * RATE);
  file.write("RIFF");
  // This size leaves out the first 8 bytes: 96,044 - 8 = 96,036.
  file.writeUInt32LE(file.length - 8, 4);
  file.write("WAVEfmt ", 8);
  file.set([16, 0, 0, 0, 1, 0, 1, 0], 16);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(2 * RATE, 28);
  file.set([2, 0, 16, 0], 32);
  file.write("data", 36);
  file.writeUInt32LE(2 * RATE, 40);
  // 16,422 of 32,768 is 0.501, or -6.0 dB, and the mean of a sine lies 3 dB below its peak.
  // Dividing the frame by 20 gives about 382 Hz, so even a short cut from the file holds full
  // waves and has the same peak.
  for (let frame = 0; frame < RATE; frame++) file.writeInt16LE(16_422 * Math.sin(frame / 20), 44 + 2 * frame);
  return file;
}

/** A track for each name, with one note behind the events. */
function midiFile(names: readonly string[], ...events: readonly number[]): Uint8Array {
  // The length goes into the last of four bytes, so a chunk can hold 255 bytes at most; a longer
  // one would wrap around in `Uint8Array.from` and give a broken file.
  const chunk = (id: string, data: readonly number[]) => [...Buffer.from(id), 0, 0, 0, data.length, ...data];
  const tracks = names.flatMap((name) => {
    const note = [0, 0x90, 60, 100, 96, 60, 0];
    // `name.length` counts characters while `Buffer.from` gives bytes, so the names must be plain
    // ASCII for the two to agree.
    return chunk("MTrk", [0, 0xff, 3, name.length, ...Buffer.from(name), ...events, ...note, 0, 0xff, 0x2f, 0]);
  });
  return Uint8Array.from([...chunk("MThd", [0, 1, 0, names.length, 0, 96]), ...tracks]);
}

// The names given here are the ones that `attach` accepts. The cache is bound once for all tests,
// so a sound measured in one test may already be known in a later one.
beforeAll(async () => {
  studio = await openSoundStudio({
    "tone.wav": toneFile(),
    "song.mid": midiFile(["Lead", "Bass", "Pad"]),
    "harpsichord.mid": midiFile(["Keys"], ...[0, 0xc0, 6]),
    "harp.mid": midiFile(["Harp"], ...[0, 0xb0, 64, 127], ...[0, 0xb0, 10, 20]),
  });
  const audioAnalysisSessionCache = new AudioAnalysisSessionCache();
  audioAnalysisServicesPort.bind({ audioAnalysisPort: desktopAudioAnalysisPort, audioAnalysisSessionCache });
  setSharedMultiTrackPlayer({} as SharedMultiTrackPlayer);
  vi.spyOn(console, "warn").mockReturnValue();
});
afterAll(async () => {
  setSharedMultiTrackPlayer(null);
  await studio.close();
  unbind();
});

// Starts each test with a synth track "Lead" (`SYNTH`), an audio track "Voice" (`AUDIO`) and no
// clips. The tempo is fixed at 120, where a second is 2 beats; the beat numbers in the tests
// follow from that, as with the one-second tone that fills 2 beats.
beforeEach(async () => {
  projects += 1;
  projectId = uuid("f", projects);
  const content = testSnapshot({
    tracks: [
      testTrack(1, { name: "Lead", presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" }),
      testTrack(2, { name: "Voice", trackKind: "audio" }),
    ],
    clips: [],
  });
  await openProject({ ...content, projectId, project: { ...content.project, id: projectId, tempo: 120 } });
  // Files belong to a project that is in the list.
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
  // Bound to this project's id, so it has to be made again whenever `projectId` changes.
  port = bindProjectToolPort(defaultProjectToolPort, projectId);
});

/**
 * `data` is typed `never` so that a test can cast it straight to the shape it looks at.
 */
type Answer = ToolResultEnvelope & { readonly data: never };

/**
 * Leaving out `toolCallId`, or passing undefined, gives a fresh id; passing the same id twice
 * repeats a call. `isCurrent` is asked while the tool runs, and returning false from it stops the
 * call. The mutation queue is new each time, so a call that is held up shares no queue with the
 * next.
 */
async function call(toolName: ToolName, input: object, toolCallId = `call-${++calls}`, isCurrent = () => true) {
  const context = {
    port,
    projectId,
    mutationQueue: new MutationQueue(),
    invocation: { token: 1, chatId, cancelled: false, isCurrent },
    chatAttachment: (id: string) => attachments.get(id) ?? null,
  } as unknown as ToolExecutionContext;
  return (await runClientToolCall({ toolCallId, toolName, input }, context)).output as Answer;
}

/**
 * The attachment is first stored, then bound to the chat, and then put into the map, where the
 * tools can find it by the returned id.
 */
async function attach(name: string): Promise<string> {
  const attachmentId = crypto.randomUUID();
  const client = getChatAttachmentsClient()!;
  const data = await client.attach(studio.pathOf(name), { projectId, chatId, attachmentId });
  await client.bind(projectId, chatId, [attachmentId]);
  attachments.set(attachmentId, data);
  return attachmentId;
}

/**
 * The generation is read at the moment of the edit, so it takes in what earlier awaited edits have
 * changed.
 */
const edit = (...operations: ProjectOperation[]) =>
  port.applyProjectOperations({ operations, expectedWorkingGeneration: port.getWorkingGeneration() });
/**
 * Built from a new snapshot on each call; a list taken earlier doesn't follow later edits.
 */
const clips = () => buildToolProjectState(port.getSnapshot()).clips;
/**
 * `status` is that of the cache, "miss" or "hit", and not that of the call, which must be a
 * success. A precision of 0 lets the peak be off by less than 0.5 dB.
 */
const peakAt = (value: number, status: string) => ({
  status: "success",
  data: {
    cache: { status },
    evidence: { content: { level: { samplePeak: { value: expect.closeTo(value, 0) } } } },
  },
});

// Follows one clip through the cache: an unchanged sound is a hit, a changed one a miss, and a
// change taken back a hit again. Beat 4 is the start of bar 2, since beats count from 0 and bars
// from 1.
it("measures a clip as it sounds now, its track, the mix and the file itself", async () => {
  const attachmentId = await attach("tone.wav");
  const imported = await call("import_attachment", { attachmentId, trackName: "Voice", startBeat: 4 });
  expect(imported).toMatchObject({
    status: "success",
    data: {
      trackName: "Voice",
      clipName: "tone",
      lengthBeats: 2,
      projectTempo: 120,
      musicalSummary:
        'Imported tone.wav onto "Voice" at bar 2 · 0:01.0 · plays at its own speed (not stretched to 120 BPM)',
    },
  });
  const target = { kind: "clip", trackName: "Voice", clipName: "tone" };
  const inspect = () => call("inspect_audio", { target });
  const first = await inspect();
  expect(first).toMatchObject(peakAt(-6, "miss"));
  const { samplePeak, rms } = (first.data as { evidence: { content: { level: Record<string, { value: number }> } } })
    .evidence.content.level as Record<"samplePeak" | "rms", { value: number }>;
  expect(Math.abs(samplePeak.value + 6)).toBeLessThan(0.5);
  // Half of full scale divided by the square root of 2 is 0.354, which is -9 dB.
  expect(Math.abs(rms.value + 9)).toBeLessThan(0.5);
  expect(await inspect()).toMatchObject(peakAt(-6, "hit"));

  const [clip] = clips();
  // The version is read again for each edit, because `expectedVersion` has to be the clip's
  // current one and the first edit would make a stored one stale. The rest of `audioState` is
  // carried over, so just the gain changes.
  const gain = async (gainDb: number) => {
    const [{ version: expectedVersion, audioState }] = clips() as [typeof clip & object];
    await edit({
      type: "clip.update",
      clipId: clip!.id,
      patch: { expectedVersion, audioState: { ...audioState!, gainDb } },
    });
  };
  // 12 dB less brings the peak from -6 to -18, and as this sound is new, the cache has to miss.
  await gain(-12);
  expect(await inspect()).toMatchObject(peakAt(-18, "miss"));
  // Back at 0 dB the first measurement is found again, although the clip has been edited twice:
  // what counts is the sound, not the number of edits.
  await gain(0);
  expect(await inspect()).toMatchObject(peakAt(-6, "hit"));

  await edit({ type: "track.update", trackId: AUDIO, updates: { solo: true } });
  // Runs twice to see that the warning also comes with a cached answer, and comes once each time.
  // "Lead" has no notes, so "Voice" is the one track in the mix.
  for (const status of ["miss", "hit"]) {
    const mix = await call("inspect_audio", { target: { kind: "mix" } });
    expect(mix).toMatchObject({ data: { cache: { status }, evidence: { tracks: [{ name: "Voice" }] } } });
    const { warnings } = mix.data as { warnings: { code: string }[] };
    expect(warnings.filter(({ code }) => code === "MIX_SOLO_IGNORED")).toHaveLength(1);
  }
  // The name is written in lower case on purpose: it must still find "Voice".
  const track = await call("inspect_audio", { target: { kind: "track", trackName: "voice" } });
  expect(track).toMatchObject({ data: { evidence: { delta: { level: { rms: { value: 0 } } } } } });

  // The attachment is read here for the first time, yet a hit is expected, because the steps
  // before have measured the same sound.
  const read = await call("read_attachment", { attachmentId });
  expect(read).toMatchObject({ data: { analysis: peakAt(-6, "hit").data, sampleRate: RATE } });
  // Half a second into the file is a range not measured before, so it misses once and then hits.
  // The peak stays at -6 because the tone is even throughout.
  const part = { kind: "attachment", attachmentId, startSeconds: 0.5 };
  for (const status of ["miss", "hit"]) {
    expect(await call("inspect_audio", { target: part })).toMatchObject(peakAt(-6, status));
  }
  // Each pair is an input and the exact message it must fail with. The tone lasts 1 second, so a
  // start at 2 lies behind its end, and the clip ends at beat 6, far before 900.
  const refusals: [object, string][] = [
    [
      { target: { ...part, startSeconds: 2 } },
      "tone.wav is 0:01 long (1 seconds); startSeconds must be less than that.",
    ],
    [{ target: { kind: "track", trackName: "Lead" } }, '"Lead" is silent: it has no notes and no recordings.'],
    [{ target: { ...target, clipName: "gone" } }, "The selected audio target was not found."],
    [{ target, range: { startBeat: 0, endBeat: 900 } }, "Audio evidence range exceeds the captured project extent."],
  ];
  for (const [input, message] of refusals) {
    expect(await call("inspect_audio", input)).toMatchObject({ status: "failure", error: { message } });
  }

  // The solo is still on, so other warnings may come along; hence `arrayContaining` and not an
  // exact list.
  await edit({ type: "track.update", trackId: AUDIO, updates: { muted: true } });
  const { data: withoutVoice } = await call("inspect_audio", { target: { kind: "mix" } });
  expect(withoutVoice).toMatchObject({
    warnings: expect.arrayContaining([
      { code: "TRACK_SILENT", message: 'Track "Voice" is muted, so it is not in tracks.' },
    ]),
  });
});

// The piano track has notes but no installed instrument. Measuring "Voice" must not depend on it,
// neither for the clip nor for the track.
it("measures a clip and its track also while another track's instrument isn't there", async () => {
  const attachmentId = await attach("tone.wav");
  await call("import_attachment", { attachmentId, trackName: "Voice", startBeat: 0 });
  const ravoscript = "N: C4 @1:1 → 1";
  const piano = { id: uuid("a", 3), name: "Piano", presetId: "GrandPiano:default", instrumentId: "GrandPiano" };
  await edit({ type: "track.create", track: { ...piano, initialClipId: uuid("c", 3), ravoscript } });
  const clip = { kind: "clip", trackName: "Voice", clipName: "tone" };
  // The range takes the first of the clip's 2 beats. The cache outlives the tests, so the miss
  // shows that this is measured now, with the piano missing.
  expect(await call("inspect_audio", { target: clip, range: { startBeat: 0, endBeat: 1 } })).toMatchObject(
    peakAt(-6, "miss"),
  );
  const track = await call("inspect_audio", { target: { kind: "track", trackName: "Voice" } });
  expect(track).toMatchObject({ status: "success", data: { evidence: { kind: "track" } } });
});

// The clip lies from beat 20 to 22, and the range from 20 to 24 is the whole of bar 6. The range
// must be accepted though the sound stops halfway; the peak here has to be within 0.05 dB.
it("measures the whole last bar also when a recording ends within it", async () => {
  const attachmentId = await attach("tone.wav");
  await call("import_attachment", { attachmentId, trackName: "Voice", startBeat: 20 });
  const target = { kind: "track", trackName: "Voice" };
  expect(await call("inspect_audio", { target, range: { startBeat: 20, endBeat: 24 } })).toMatchObject({
    data: { evidence: { preFx: { level: { samplePeak: { value: expect.closeTo(-6, 1) } } } } },
  });
});

// Each import fills 2 beats. The first two lie at 0 to 2 and 4 to 6 and touch nothing. The third,
// at 1 to 3, covers the second half of "tone"; the fourth covers exactly "tone 2".
it("names the clips whose place an import has taken", async () => {
  const attachmentId = await attach("tone.wav");
  const warningsAt = async (startBeat: number) => {
    const { data } = await call("import_attachment", { attachmentId, trackName: "Voice", startBeat });
    return (data as { warnings?: string[] }).warnings;
  };
  expect(await warningsAt(0)).toBeUndefined();
  expect(await warningsAt(4)).toBeUndefined();
  expect(await warningsAt(1)).toEqual([expect.stringContaining('the place of a part of "tone".')]);
  expect(await warningsAt(4)).toEqual([expect.stringContaining('the place of "tone 2".')]);
});

// Parts count from 1, so the three tracks of the file are parts 1 to 3, and part 9 below is
// refused.
it("reads a MIDI attachment, and imports it once", async () => {
  const attachmentId = await attach("song.mid");
  expect(await call("read_attachment", { attachmentId, part: 2 })).toMatchObject({
    data: { kind: "midi", selection: { part: 2 }, ravoscript: expect.stringContaining("C4") },
  });
  // Both rounds use the same call id. The second must answer with success as well, but leave the
  // number of clips at 3, where a real second import would add to it.
  for (const toolCallId of ["import", "import"]) {
    const imported = await call("import_attachment", { attachmentId, trackName: "Lead", startBeat: 1 }, toolCallId);
    const trackNames = expect.arrayContaining(["Lead", "Bass", "Pad"]);
    expect(imported).toMatchObject({ status: "success", data: { trackNames } });
    expect(clips()).toHaveLength(3);
  }
  await edit({ type: "track.create", track: { id: uuid("a", 9), name: "Last", orderIndex: 9 } });
  // Two parts starting at "Lead" need one more track, which has to be put in above the tracks
  // below it. Just the two that received notes may be named.
  const below = await call("import_attachment", { attachmentId, trackName: "Lead", parts: [1, 2], startBeat: 8 });
  // "Voice", "Last" and others only made room for it.
  expect((below.data as { trackNames: string[] }).trackNames).toHaveLength(2);
  // Without a track or a beat, the merged parts go onto one new track named after the file, at bar
  // 1.
  const again = await call("import_attachment", { attachmentId, layout: "merge" });
  expect(again).toMatchObject({
    data: { musicalSummary: "Imported 3 parts from song.mid onto new track song at bar 1 · kept project tempo" },
  });
  const refusals: [object, string, string][] = [
    [{ trackName: "Voice" }, "INVALID_INPUT", `"Voice" is an audio track, so song.mid can't go on it.`],
    [{ parts: [9] }, "INVALID_INPUT", "Part 9 does not exist."],
    [{ attachmentId: crypto.randomUUID() }, "ATTACHMENT_NOT_FOUND", "Use an id from an [Attachment …] block."],
  ];
  for (const [input, code, message] of refusals) {
    const error = { code, message: expect.stringContaining(message), retryable: false };
    // `input` is spread last, so that the row with its own `attachmentId` replaces the real one.
    expect(await call("import_attachment", { attachmentId, ...input })).toMatchObject({ status: "failure", error });
  }
});

// `toMatchObject` compares arrays by length too, so a list of two warnings also says that there is
// no third. The same holds for the lists of one in the tests below.
it("says what of a MIDI attachment the project couldn't take over", async () => {
  const attachmentId = await attach("harp.mid");
  expect(await call("import_attachment", { attachmentId })).toMatchObject({
    data: { warnings: [expect.stringContaining("sustain pedal"), expect.stringContaining("volumes or pans")] },
  });
});

// Goes through three cases in order: a similar sound is installed, none is, and the track has a
// sound of its own. Each one depends on what the step before left in `here`.
it("names what a MIDI attachment asks for and a similar sound plays, or nothing", async () => {
  const preset = (name: string, program: number) => {
    return { id: `${name}:default`, displayName: name, category: "piano", program, bank: 0 };
  };
  const presets = [preset("Grand", 0), preset("Harpsichord", 6)];
  // Holds ids without the `:default` ending, as `isInstalled` is asked for them.
  const here = new Set(["Grand"]);
  vi.stubGlobal("fetch", async () => Response.json({ version: 4, instruments: [], presets }));
  const spies = [
    vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue(),
    vi.spyOn(instrumentInstallService, "isInstalled").mockImplementation((id) => here.has(id)),
  ];
  // Registered before the first assertion, so the global `fetch` and the service are put back even
  // when the test fails.
  onTestFinished(() => {
    vi.unstubAllGlobals();
    for (const spy of spies) spy.mockRestore();
  });
  const attachmentId = await attach("harpsichord.mid");
  expect(await call("import_attachment", { attachmentId })).toMatchObject({
    data: { warnings: [expect.stringContaining("Not installed: Harpsichord. Similar")] },
  });
  here.clear();
  expect(await call("import_attachment", { attachmentId })).toMatchObject({
    data: { warnings: [expect.stringContaining("nothing similar to stand in: Harpsichord. What")] },
  });
  // A track with a sound of its own keeps that.
  await edit({ type: "device.assign", trackId: SYNTH, presetId: "Saw Wave", deviceKind: "synth" });
  // "Lead" now has "Saw Wave" assigned and keeps it, so the file's wish for a harpsichord replaces
  // nothing and there is nothing to warn of.
  const intoTrack = await call("import_attachment", { attachmentId, trackName: "Lead" });
  expect(intoTrack.data).not.toHaveProperty("warnings");
});

// The lane runs from 0 at beat 0 down to -70 at beat 1 and stays there. A clip at 0 to 2 meets the
// points themselves; one at 8 to 10 meets no point, but the last value still holds and makes it
// silent.
it("names the automation that a file meets in its place: what muted a cough would mute a word", async () => {
  const attachmentId = await attach("tone.wav");
  const place = { attachmentId, trackName: "Voice" };
  const points = [0, 1].map((timeBeats) => ({ timeBeats, value: -70 * timeBeats }));
  const lane = {
    id: "cough",
    trackId: AUDIO,
    target: { kind: "track", trackId: AUDIO, param: "volume" },
    points,
  } as const;
  await edit({ type: "automation.lane.create", lane });
  expect(await call("import_attachment", { ...place, startBeat: 0 })).toMatchObject({
    data: {
      warnings: [expect.stringContaining('These lanes have points where it lies now, and change its sound: "cough"')],
    },
  });
  const silent = expect.stringMatching(/^Lane "cough" is silent where ".+" now lies, so nothing is heard/);
  expect(await call("import_attachment", { ...place, startBeat: 8 })).toMatchObject({
    data: { warnings: [silent] },
  });
  // Generated audio is checked in the same way as an imported file: this second of sound lies at
  // beat 10 to 12, where the lane is still down.
  const request = { kind: "sample", prompt: "A tone", durationSeconds: 1 };
  expect(await call("generate_audio", { trackName: "Voice", startBeat: 10, request })).toMatchObject({
    data: { warnings: [silent] },
  });
  // From here on, the track is as loud as before.
  for (const timeBeats of [12, 17]) {
    await edit({ type: "automation.point.add", laneId: "cough", point: { timeBeats, value: 0 } });
  }
  // The clip covers the point at 17, yet no warning may come: the lane is at 0 before and after
  // it, so it doesn't change the sound.
  expect((await call("import_attachment", { ...place, startBeat: 16 })).data).not.toHaveProperty("warnings");
});

// The parts of the file all play C4, which a drum kit takes as High Bongo. Two parts are imported,
// but one warning is expected, as just "Lead" has this kit.
it("names the drums of a MIDI attachment that the track's kit doesn't have", async () => {
  const attachmentId = await attach("song.mid");
  await edit({ type: "device.assign", trackId: SYNTH, presetId: "AcousticDrumKit:default", deviceKind: "drums" });
  const parts = [1, 2];
  expect(await call("import_attachment", { attachmentId, trackName: "Lead", parts })).toMatchObject({
    data: { warnings: [expect.stringContaining('The kit of "Lead" has no High Bongo, so')] },
  });
});

it("keeps the tempo to which somebody sings in a project that has no clip yet", async () => {
  const attachmentId = await attach("song.mid");
  await edit({ type: "project.update", updates: { tempo: 90 } });
  // The recording store is shared with the other tests, so the way back to "idle" is registered
  // before the state is changed.
  onTestFinished(() => recordingStore.setState({ recordingStatus: "idle" }));
  recordingStore.setState({ recordingStatus: "recording" });
  // Without a wish about timing, the import goes through and leaves the tempo at 90. Asking for
  // the file's timing outright fails instead, and can be tried again because a recording comes to
  // an end.
  const imported = await call("import_attachment", { attachmentId, layout: "merge" });
  expect(imported).toMatchObject({ data: { musicalSummary: expect.stringContaining("kept project tempo") } });
  expect(await call("import_attachment", { attachmentId, applyTiming: true })).toMatchObject({
    status: "failure",
    error: { message: expect.stringContaining("A recording is running"), retryable: true },
  });
});

it("says that the song's notes keep their beats when a file brings another meter", async () => {
  const attachmentId = await attach("song.mid");
  await edit({ type: "project.update", updates: { timeSignature: "3/4" } });
  // The clip has to be there before the import, since the warning is about notes already written
  // in 3/4.
  const clip = { id: uuid("c", 1), trackId: SYNTH, name: "Waltz", startBeat: 40, ravoscript: "N: C4 @1:1 → 1" };
  await edit({ type: "clip.create", clip });
  expect(await call("import_attachment", { attachmentId, applyTiming: true })).toMatchObject({
    data: { warnings: [expect.stringContaining("what was written in 3/4 still goes in 3/4")] },
  });
});

// One note in each of 8,193 bars, plus the single note of part 1, makes 8,194, which is 2 more
// than a track can play. The import and the resize succeed with a warning, while measuring the mix
// fails with the same text.
it("says of an import with too many notes for a track that the song can't be played, and how it can", async () => {
  const ravoscript = Array.from({ length: 8193 }, (_, bar) => `N: C4 @${bar + 1}:1 → 1`).join("\n");
  const attachmentId = await attach("song.mid");
  // Starting at beat 4 leaves bar 1 free, so the imported note doesn't take the place of a part of
  // this clip and the notes add up.
  const clip = { id: uuid("c", 1), trackId: SYNTH, name: "Long", startBeat: 4, lengthBeats: 4 * 8193, ravoscript };
  await edit({ type: "clip.create", clip });
  const problem = "“Lead” has 8,194 notes, and one track can play 8,192. Move some of its clips to another track.";
  const imported = await call("import_attachment", { attachmentId, trackName: "Lead", parts: [1] });
  expect(imported).toMatchObject({ data: { warnings: [expect.stringContaining(problem)] } });
  const measured = await call("inspect_audio", { target: { kind: "mix" }, range: { startBeat: 0, endBeat: 4 } });
  expect(measured).toMatchObject({ status: "failure", error: { message: expect.stringContaining(problem) } });
  // 8,192.5 bars cut the last bar in half, but its note sits on the first beat and stays. The
  // count is still 8,194, so the problem has to be named again.
  const operation = {
    op: "resize",
    trackName: "Lead",
    clipName: clip.name,
    lengthBeats: 4 * 8192.5,
    expectedVersion: 1,
  };
  expect(await call("edit_arrangement", { operations: [operation] })).toMatchObject({
    data: { warnings: [expect.stringContaining(problem)] },
  });
});

// Counts the requests that reach the sound service next to the clips that come of them. The later
// steps change the project while an answer is held back, and each time the sound must still find a
// place or the call must end cleanly as canceled. `asked` has to follow the count by hand.
it("pays for a sound only when it has a place, and puts it there once", async () => {
  // The studio serves all tests, so the count starts from what earlier ones have asked for.
  const earlier = studio.countOf("generated-audio/generate-audio");
  const request = { kind: "sample", prompt: "A tone", durationSeconds: 1 };
  const sample = (fields: object = {}, id?: string) =>
    call("generate_audio", { trackName: "Voice", request, ...fields }, id);
  const store = requireLocalProjectBridge();
  const recorder = new AgentRunRecorder(store);
  const runId = crypto.randomUUID();
  const startingWorkingGeneration = port.getWorkingGeneration();
  // The run must exist before a step can be added to it, and the step before the port is tied to
  // both.
  await recorder.createRun({ runId, projectId, chatId, userMessageId: "m", startingWorkingGeneration });
  const step = { runId, stepId: "first", toolName: "generate_audio" };
  await recorder.createNextStep(step);
  const projectPort = port;
  // `call` reads `port` when it runs, so from here on its edits are recorded under this step. The
  // step's id equals the call id "first" used next.
  port = createAgentRunToolPort({ port, recorder, ...step });
  expect(await sample({}, "first")).toMatchObject({ data: { clipName: "Generated Sample", heardAudio: false } });
  // Repeats the call with the same id: the answer names the same clip, and no second sound is
  // asked for or placed.
  expect(await sample({}, "first")).toMatchObject({ status: "success", data: { clipName: "Generated Sample" } });
  port = projectPort;
  expect(await sample()).toMatchObject({ data: { clipName: "Generated Sample 2", trackName: "Voice" } });
  // Without a `startBeat` a sound goes behind the last clip of the track. The first fills beats 0
  // to 2, so the second begins at 2.
  expect(clips().map(({ startBeat }) => startBeat)).toEqual([0, 2]);

  let asked = studio.countOf("generated-audio/generate-audio");
  // Three calls, two requests: the repeated one cost nothing.
  expect(asked - earlier).toBe(2);
  expect(await store.listAgentRunOperations(runId)).toMatchObject([{ stepId: "first", lifecycle: "committed" }]);
  await edit({ type: "track.create", track: { id: uuid("a", 3), name: "Kick (808)" } });
  const refusals: [object, string][] = [
    [
      { startBeat: 1 },
      'Clip overlaps an existing clip on this track. In the way is "Generated Sample" on track "Voice", from beat 0 to 2.',
    ],
    [{ trackName: "Kick (808)" }, 'Track "Kick (808)" is a MIDI track; generated audio requires an audio track'],
  ];
  for (const [fields, message] of refusals) {
    expect(await sample(fields)).toMatchObject({ status: "failure", error: { message, retryable: false } });
  }
  // The refusals must come before anything is sent, so the count hasn't moved.
  expect(studio.countOf("generated-audio/generate-audio")).toBe(asked);

  // `hold` keeps back the service's answer until the returned function is called, which gives the
  // test time to change the project in between.
  let answer = studio.hold("generated-audio/generate-audio");
  const late = sample({ startBeat: 40 });
  // The edit has to wait until the request has gone out; earlier, the taken place would be seen
  // beforehand and the call refused, as with `startBeat: 1` above.
  await vi.waitFor(() => expect(studio.countOf("generated-audio/generate-audio")).toBe(asked + 1));
  const [first] = clips();
  // The copy takes beats 40 to 42 while the sound is being made, so the sound moves on to 42 and
  // ends at 44.
  await edit({ type: "clip.duplicate", sourceClipId: first!.id, newClipId: uuid("c", 40), startBeat: 40 });
  answer();
  expect(await late).toMatchObject({ data: { warnings: [expect.stringMatching(/" at beat 42 now/)] } });
  asked += 1;

  answer = studio.hold("generated-audio/generate-audio");
  // The agent's numbers are rounded: the clip before it ends at beat 44.
  const loop = sample({ startBeat: 43.999, request: { kind: "loop", prompt: "A roll", bars: 1 } });
  await vi.waitFor(() => expect(studio.countOf("generated-audio/generate-audio")).toBe(asked + 1));
  // The loop was asked for at 120, and the tempo changes before it arrives. It is still placed,
  // with a warning that names both tempos.
  await edit({ type: "project.update", updates: { tempo: 90 } });
  answer();
  expect(await loop).toMatchObject({ data: { warnings: [expect.stringMatching(/made for 120 BPM, .* 90 by now/)] } });
  await edit({ type: "project.update", updates: { tempo: 120 } });
  expect(clips().at(-1)).toMatchObject({ startBeat: 44 });
  // Removes the clips from beat 40 on, which leaves the two from the start of the test for the
  // count below. The list is taken once, so deleting inside the loop skips none.
  for (const { id: clipId, startBeat } of clips()) if (startBeat >= 40) await edit({ type: "clip.delete", clipId });
  asked += 1;

  // Turns false as soon as the service has received one more request, so the call is stopped with
  // its sound under way and not before it was sent.
  const isCurrent = () => studio.countOf("generated-audio/generate-audio") === asked;
  const stopped = await call("generate_audio", { trackName: "Voice", request }, "stopped", isCurrent);
  expect(stopped).toMatchObject({ status: "canceled", data: { generationKind: "sample" } });
  // Stopping must also tell the service to cancel, once, and must leave no clip behind.
  expect(studio.countOf("generated-audio/cancel")).toBe(1);
  expect(clips()).toHaveLength(2);

  answer = studio.hold("generated-audio/generate-audio");
  const unplaced = sample({ startBeat: 40 });
  // Two more than `asked`, because the canceled request was counted by the service but not added
  // to `asked`.
  await vi.waitFor(() => expect(studio.countOf("generated-audio/generate-audio")).toBe(asked + 2));
  // With its track gone, the finished sound goes onto a new track that takes the sound's name, so
  // it isn't lost.
  await edit({ type: "track.delete", trackId: AUDIO });
  answer();
  expect(await unplaced).toMatchObject({
    data: {
      trackName: "Generated Sample 3",
      warnings: [expect.stringMatching(/on the new track "Generated Sample 3" now/)],
    },
  });

  const oneShot = { prompt: "A click", category: "pluck", durationMs: 1000 };
  const workflow = { action: "generate_one_shot", trackId: SYNTH, oscillator: "oscB", request: oneShot };
  expect(await call("edit_device", { workflow })).toMatchObject({ status: "success", data: { trackName: "Lead" } });
  expect(port.getSnapshot().entities.tracks.get(SYNTH)!.instrumentSource).toMatchObject({
    synthPatch: { oscB: { enabled: true, level: 0.5, source: { mode: "sample" } } },
  });
  answer = studio.hold("generated-audio/generate");
  const another = call("edit_device", { workflow });
  // One-shots have an address of their own. No earlier test uses it, so the plain number 2 stands
  // for the call above and this one.
  await vi.waitFor(() => expect(studio.countOf("generated-audio/generate")).toBe(2));
  // Changing the instrument while the second click is being made brings two warnings, and the list
  // fixes their order.
  await edit({ type: "device.assign", trackId: SYNTH, presetId: "Saw Wave", deviceKind: "synth" });
  answer();
  expect(await another).toMatchObject({
    data: {
      warnings: [
        expect.stringMatching(/^The user has chosen another instrument/),
        expect.stringMatching(/^oscB has lost the sample .*Click/i),
      ],
    },
  });
});

// The sound that comes back lasts 1 second. Asked for 3, that needs a word; asked for 1, it is
// just as ordered.
it("says how long a generated sound is that has died away before its time", async () => {
  const sampleOf = (durationSeconds: number) =>
    call("generate_audio", { trackName: "Voice", request: { kind: "sample", prompt: "A crash", durationSeconds } });
  expect(await sampleOf(3)).toMatchObject({
    data: { warnings: [expect.stringMatching(/^It is 1 seconds? long, .* 3:/)] },
  });
  expect((await sampleOf(1)).data).not.toHaveProperty("warnings");
});

it("begins a loop with a bar also behind a sound that ends within one", async () => {
  const request = { kind: "sample", prompt: "A tone", durationSeconds: 1 };
  await call("generate_audio", { trackName: "Voice", request });
  for (const bars of [1, 1]) {
    await call("generate_audio", { trackName: "Voice", request: { kind: "loop", prompt: "A beat", bars } });
  }
  // The sample ends at beat 2, within bar 1, so the first loop waits for bar 2 at beat 4. It fills
  // that bar exactly, and the second follows at 8 with no gap.
  expect(clips().map(({ startBeat }) => startBeat)).toEqual([0, 4, 8]);
});

it("says how long a generated loop is where the song counts other bars than the music has", async () => {
  const loop = async (timeSignature: string) => {
    await edit({ type: "project.update", updates: { timeSignature } });
    return call("generate_audio", { trackName: "Voice", request: { kind: "loop", prompt: "A drone", bars: 4 } });
  };
  expect((await loop("6/8")).data).not.toHaveProperty("warnings");
  // A bar of 7/8 has 3.5 beats, so 4 bars make 14. In 6/8 it would be 3 beats a bar and 12 in all,
  // where no warning is due.
  expect(await loop("7/8")).toMatchObject({
    data: { warnings: [expect.stringMatching(/^It is 14 beats long\. .* is 2, and not 4:/)] },
  });
});

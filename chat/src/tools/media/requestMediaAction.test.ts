import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type {
  AudioImportResult,
  MediaExportRequest,
  MediaExportResult,
  ProjectAsset,
  SidecarDiagnostics,
} from "@corvane/agent";
import { requestMediaActionResultDataSchema } from "@corvane/agent-contracts";
import { countImport, waitForImports } from "@corvane/editors/media";
import {
  agentTakeTrack,
  getLiveNoteSourceHub,
  getMidiInputAccess,
  midiSlice,
  midiStore,
  recordingSlice,
} from "@corvane/editors/recording";
import { acquireSharedPlayback, releaseSharedPlayback } from "@corvane/editors/transport";
import { getAppView } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { onHistoryNotice, requireLocalProjectBridge } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { writeClipScript } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { sleep } from "@corvane/page/time";
import { bindEngineDiagnostics, transportSlice, transportStore } from "@corvane/playback/host";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { MutationQueue } from "../../session/mutationQueue.ts";
import { agentToolExecutor } from "../dispatch/agentToolExecutor.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import type { ToolExecutionContext } from "../runClientToolCall.ts";
import { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import type { ToolCall } from "../toolCalls.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { runRequestMediaAction } from "./requestMediaAction.ts";
import type { MediaRequestGesture } from "./requests/mediaAction.ts";
import { getMediaRequestRegistry } from "./requests/mediaRequestRegistry.ts";
import { startStudio } from "./testing/startStudio.ts";

const registry = getMediaRequestRegistry();
const unbind = composeStoreSlices(transportSlice, recordingSlice, midiSlice).bind();
let studio: Awaited<ReturnType<typeof startStudio>>;
let page: Awaited<ReturnType<typeof openStudioPage>>;
let port: ProjectToolPort;
let projectId: string;
let runId: string;
let runRecorder: AgentRunRecorder;
let isCurrent = true;
let calls = 0;

/** A second of a tone, as a file that the user could pick. */
function toneFile(level: number): Buffer {
  const rate = 48_000;
  const bytes = Buffer.alloc(44 + rate * 2);
  bytes.write("RIFF");
  bytes.writeUInt32LE(bytes.length - 8, 4);
  bytes.write("WAVEfmt ", 8);
  for (const [offset, value] of [
    [16, 16],
    [24, rate],
    [28, rate * 2],
    [40, rate * 2],
  ] as const)
    bytes.writeUInt32LE(value, offset);
  for (const [offset, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ] as const)
    bytes.writeUInt16LE(value, offset);
  bytes.write("data", 36);
  for (let frame = 0; frame < rate; frame++) bytes.writeInt16LE(level * Math.sin(frame / 17), 44 + frame * 2);
  return bytes;
}

const saveTone = (level = 9000) => writeFileSync(join(studio.folder, "tone.wav"), toneFile(level));

interface Picked {
  readonly ok: true;
  readonly importResult: AudioImportResult;
}

const pickFile = () => studio.invoke<Picked>("audio-import/pick-and-import", { projectId });
let tellPicked: (file: { assetId?: string }) => void;
const audioImport = {
  onPicked(listener: typeof tellPicked) {
    tellPicked = listener;
    return () => {};
  },
  pickAndImport: vi.fn(pickFile),
  readPeakCache: (request: object) => studio.invoke("audio-import/read-peak-cache", request),
  scheduleUnreferencedAssetGc: vi.fn((asset: object) =>
    studio.invoke("audio-import/schedule-unreferenced-asset-gc", asset),
  ),
};
const audioRecording = {
  startCapture: vi.fn(async () => ({ ok: true })),
  stopCapture: vi.fn(async () => ({ ok: true })),
  commitClip: vi.fn(async () => ({ ...(await pickFile()), requestKey: crypto.randomUUID(), capture: {} })),
  forgetTake: vi.fn(async () => ({ ok: true })),
};
const runExport = (request: MediaExportRequest) =>
  studio.invoke<MediaExportResult>("media-export/run-with-chooser", request);
const mediaExport = {
  runWithChooser: vi.fn(runExport),
  cancel: vi.fn((request: object) => studio.invoke("media-export/cancel", request)),
  onProgress: () => () => {},
};

beforeAll(async () => {
  studio = await startStudio();
  saveTone();
  page = await openStudioPage();
  Object.assign(globalThis, { window: new EventTarget(), localStorage: memoryStorage() });
  const localProject = { invoke: studio.invoke, on: () => () => {} };
  const userPreferences = { get: async () => ({}) };
  Object.assign(globalThis.corvaneDesktop!, {
    localProject,
    userPreferences,
    audioImport,
    audioRecording,
    mediaExport,
  });
});
afterAll(async () => {
  await page.close();
  await studio.stop();
  unbind();
});
afterEach(() => void vi.useRealTimers());
beforeEach(async () => {
  vi.clearAllMocks();
  isCurrent = true;
  projectId = testId(700 + ++calls);
  const tracks = [testTrack(1), testTrack(2, { trackKind: "audio", name: "Voice" })];
  const clips = [
    testClip(11, 1, { name: "Verse", ravoscript: "N: C4 @1:1 → 1", startBeat: 4 }),
    testClip(12, 2, { name: "tone" }),
  ];
  await openProject(testProject(projectId, tracks, clips));
  // A run belongs to a project that is in the list.
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
  port = bindProjectToolPort(defaultProjectToolPort, projectId);
  await beginRun();
});

async function beginRun() {
  runId = crypto.randomUUID();
  runRecorder = new AgentRunRecorder(requireLocalProjectBridge());
  const startingWorkingGeneration = port.getWorkingGeneration();
  await runRecorder.createRun({ runId, projectId, chatId: "chat", userMessageId: runId, startingWorkingGeneration });
}

/** The agent's call, and what the user does with its request. */
function ask(input: object) {
  const toolCallId = `call-${++calls}`;
  const context = {
    projectId,
    port,
    runId,
    runRecorder,
    mutationQueue: new MutationQueue(),
    invocation: { token: 1, chatId: "chat", cancelled: false, isCurrent: () => isCurrent },
  } as ToolExecutionContext;
  const call = { toolCallId, toolName: "request_media_action", input } as ToolCall;
  const endActivity = runRecorder.beginStepActivity(runId);
  const result = agentToolExecutor.execute(call, context).then(({ output }) => {
    endActivity();
    const envelope = output as ToolResultEnvelope & { data: Record<string, unknown>; error: { code: string } };
    requestMediaActionResultDataSchema.parse(envelope.data);
    return envelope;
  });
  const request = () => vi.waitFor(() => registry.getByToolCallId(toolCallId) ?? expect.fail("No request"));
  return {
    toolCallId,
    result,
    request,
    press: async (gesture: MediaRequestGesture) => (await request()).handleGesture(gesture),
  };
}

const clipsOf = (track: number) =>
  buildToolProjectState(port.getSnapshot())
    .clips.filter(({ trackId }) => trackId === testId(track))
    .map(({ name, startBeat, lengthBeats }) => `${name} ${startBeat}+${lengthBeats}`)
    .sort();
const edit = (...operations: Parameters<ProjectToolPort["applyProjectOperations"]>[0]["operations"]) =>
  port.applyProjectOperations({ operations, expectedWorkingGeneration: port.getWorkingGeneration() });
const rename = (trackId: string, name: string) => edit({ type: "track.update", trackId, updates: { name } } as never);

it("puts a picked file where there is room, once", async () => {
  const { result, press, toolCallId } = ask({ action: "import_audio", trackName: "Voice" });
  await press("open_picker");
  expect(await result).toMatchObject({
    status: "success",
    data: { trackName: "Voice", clipName: "tone 2", startBeat: 4, mutation: { idempotent: false } },
    revert: { supported: true },
  });
  expect(clipsOf(2)).toEqual(["tone 0+4", "tone 2 4+2"]);

  // The page may have gone before the agent had its answer.
  const again = await runRequestMediaAction(
    { action: "import_audio", trackName: "Voice" },
    {
      callId: toolCallId,
      answerId: toolCallId,
      chatId: "chat",
      projectId,
      port,
      isCurrent: () => true,
      commit: async (step) => step(),
    },
  );
  expect(again.data).toMatchObject({ clipName: "tone 2", mutation: { idempotent: true } });
  expect(again.data).not.toHaveProperty("noteCount");
  expect(audioImport.pickAndImport).toHaveBeenCalledTimes(1);
  expect(audioImport.scheduleUnreferencedAssetGc).not.toHaveBeenCalled();
  expect(registry.size).toBe(0);
});

it("puts a picked file right behind a clip that ends a rounding after the place it is to have", async () => {
  const { result, press } = ask({ action: "import_audio", trackName: "Voice", startBeat: 3.999 });
  await press("open_picker");
  expect(await result).toMatchObject({ status: "success", data: { startBeat: 4 } });
});

it("says which automation a picked file meets in its place", async () => {
  const target = { kind: "track", trackId: testId(2), param: "volume" } as const;
  const points = [0, 5].map((timeBeats) => ({ timeBeats, value: -14 * timeBeats }));
  await edit({ type: "automation.lane.create", lane: { id: "fade", trackId: testId(2), target, points } });
  for (const [startBeat, told] of [
    [4, /^These lanes have points where it lies now, .+ "fade"/],
    [8, /^Lane "fade" is silent where "tone 3" now lies/],
  ] as const) {
    const { result, press } = ask({ action: "import_audio", trackName: "Voice", startBeat });
    await press("open_picker");
    expect(await result).toMatchObject({ status: "success", warnings: [{ message: expect.stringMatching(told) }] });
  }
});

it("says what is in the way of a picked file", async () => {
  const { result, press } = ask({ action: "import_audio", trackName: "Voice", startBeat: 2 });
  await press("open_picker");
  const message = expect.stringContaining('In the way is "tone" on track "Voice", from beat 0 to 4.');
  expect(await result).toMatchObject({ status: "failure", error: { code: "COMMIT_ERROR", message } });
});

it("finds the track and the clip that the user has renamed before answering", async () => {
  const importing = ask({ action: "import_audio", trackName: "Voice" });
  const playing = ask({ action: "record_midi", trackName: "Track 1", clipName: "Verse" });
  await Promise.all([importing.request(), playing.request()]);
  await rename(testId(2), "Singer");
  await rename(testId(1), "Piano");
  await edit({ type: "clip.update", clipId: testId(11), patch: { name: "Intro" } } as never);
  await importing.press("open_picker");
  expect(await importing.result).toMatchObject({ status: "success", data: { trackName: "Singer" } });

  const keys = getLiveNoteSourceHub().acquireSource();
  await playing.press("start");
  keys.publishNoteOn(60, 90, performance.now());
  keys.publishNoteOff(60, performance.now() + 250);
  await playing.press("stop_accept");
  expect(await playing.result).toMatchObject({ status: "success", data: { trackName: "Piano", clipName: "Intro" } });
});

it("releases a file that is picked after the request was given up", async () => {
  const file = await pickFile();
  const picking = Promise.withResolvers<Picked>();
  audioImport.pickAndImport.mockReturnValueOnce(picking.promise);
  const { result, press } = ask({ action: "import_audio", trackName: "Voice" });
  void press("open_picker");
  await vi.waitFor(() => expect(audioImport.pickAndImport).toHaveBeenCalled());
  await press("cancel");
  expect(await result).toMatchObject({ status: "canceled", error: { message: "Media request canceled" } });
  picking.resolve(file);
  const { assetId } = file.importResult;
  await vi.waitFor(() => {
    expect(audioImport.scheduleUnreferencedAssetGc).toHaveBeenCalledWith({ projectId, assetId });
  });
  expect(clipsOf(2)).toEqual(["tone 0+4"]);
});

it("lets an export wait for a file that was picked, and for none that may never be", async () => {
  const [picked, copied] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  audioImport.pickAndImport.mockImplementationOnce(async (request?: { assetId: string }) => {
    await picked.promise;
    tellPicked(request!);
    await copied.promise;
    return pickFile();
  });
  const importing = ask({ action: "import_audio", trackName: "Voice" });
  const opened = importing.press("open_picker");
  await vi.waitFor(() => expect(audioImport.pickAndImport).toHaveBeenCalled());
  await waitForImports();
  picked.resolve();
  await sleep(0);
  const settled = waitForImports().then(() => clipsOf(2));
  copied.resolve();
  expect(await settled).toEqual(["tone 0+4", "tone 2 4+2"]);
  await Promise.all([opened, importing.result]);
});

it("keeps a running take when the agent is stopped, on the track that was renamed meanwhile", async () => {
  const { result, press } = ask({ action: "record_audio", trackName: "Voice", clipName: "Hook" });
  await press("start");
  await rename(testId(2), "Singer");
  isCurrent = false;
  await runRecorder.cancelRun(runId);
  expect(await result).toMatchObject({ status: "success", data: { trackName: "Singer", clipName: "Hook" } });
  expect(clipsOf(2)).toEqual(["Hook 4+2", "tone 0+4"]);
  expect(audioRecording.stopCapture).not.toHaveBeenCalled();
  expect(audioRecording.forgetTake).toHaveBeenCalledWith({ requestKey: expect.any(String) });
});

it("ends a take whose input is gone, and says what of its sound is missing", async () => {
  const trouble = { lastError: { message: "The speakers are gone." } };
  onTestFinished(bindEngineDiagnostics(() => trouble as SidecarDiagnostics));
  const notices: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => void notices.push(message)));
  const record = async (capture: object) => {
    audioRecording.commitClip.mockImplementationOnce(async () => ({
      ...(await pickFile()),
      requestKey: crypto.randomUUID(),
      capture,
    }));
    const { result, press } = ask({ action: "record_audio", trackName: "Voice" });
    await press("start");
    return { result, press };
  };
  const { result } = await record({ isCut: true });
  trouble.lastError = { message: "The sound card is gone." };
  expect(await result).toMatchObject({
    status: "success",
    warnings: [{ code: "SOUND_MISSING", message: expect.stringContaining("broke off") }],
  });
  expect(notices).toEqual(["The sound card is gone.", expect.stringContaining("broke off")]);

  const busy = await record({ missingFrames: 4800 });
  await busy.press("stop_accept");
  expect(await busy.result).toMatchObject({ warnings: [{ message: expect.stringContaining("short gaps") }] });

  saveTone(0);
  onTestFinished(() => saveTone());
  const silent = await record({});
  await silent.press("stop_accept");
  expect(await silent.result).toMatchObject({ warnings: [{ code: "SOUND_SILENT" }] });
  expect(notices.at(-1)).toContain("no sound came in");
});

it("says when a take had no room in the place that it was to have", async () => {
  const { result, press } = ask({ action: "record_audio", trackName: "Voice", startBeat: 1 });
  await press("start");
  await press("stop_accept");
  const message = expect.stringMatching(/^There was no room at beat 1: the take begins at beat 4,/);
  expect(await result).toMatchObject({ data: { startBeat: 4 }, warnings: [{ message }] });
});

it("throws a take away only when the user wants it", async () => {
  const { result, press } = ask({ action: "record_audio", trackName: "Voice" });
  await press("start");
  await press("discard");
  expect(await result).toMatchObject({ status: "canceled", error: { message: "Media request discarded" } });
  expect(audioRecording.stopCapture).toHaveBeenCalledTimes(1);
  expect(audioRecording.commitClip).not.toHaveBeenCalled();
});

it("keeps a take that can't be saved, and says so", async () => {
  const record = async (whileItRuns = async () => {}) => {
    const { result, press } = ask({ action: "record_audio", trackName: "Voice" });
    await press("start");
    await whileItRuns();
    await press("stop_accept");
    return (await result).error;
  };
  const message = "The take couldn't be saved, since your disk is full. It is kept, and comes back.";
  audioRecording.commitClip.mockResolvedValueOnce({ ok: false, error: message } as never);
  expect(await record()).toMatchObject({ code: "COMMIT_ERROR", message });
  expect(audioRecording.stopCapture).not.toHaveBeenCalled();
  expect(audioRecording.forgetTake).not.toHaveBeenCalled();
});

it("makes a new place for a take whose own was deleted meanwhile, and says so", async () => {
  const notices: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => void notices.push(message)));
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  const sing = { action: "record_audio", trackName: "Voice" };
  const play = { action: "record_midi", trackName: "Track 1", clipName: "Verse" };
  const cases = [
    [play, { type: "clip.delete", clipId: testId(11) }, "The take has a clip of its own."],
    [sing, { type: "track.delete", trackId: testId(2) }, 'The take is on the new track "Voice".'],
    [{ ...play, clipName: "Recording" }, { type: "track.delete", trackId: testId(1) }, 'the new track "Track 1".'],
  ] as const;
  for (const [input, deletion, notice] of cases) {
    const { result, press } = ask(input);
    await press("start");
    keys.publishNoteOn(60, 90, performance.now());
    await edit(deletion as never);
    await press("stop_accept");
    const { trackName } = input;
    expect(await result).toMatchObject({ status: "success", data: { trackName }, warnings: [{ code: "TAKE_MOVED" }] });
    expect(notices.at(-1)).toContain(notice);
  }
  const { entities } = port.getSnapshot();
  const places = Array.from(entities.clips.values(), ({ trackId }) => entities.tracks.get(trackId)?.name);
  expect(places).toEqual(["Voice", "Track 1"]);
});

it("snaps what is played to the song's grid when no step is named", async () => {
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  const { result, press } = ask({ action: "record_midi", trackName: "Track 1", newClipName: "Tight", quantize: true });
  await press("start");
  const now = performance.now();
  keys.publishNoteOn(60, 90, now);
  keys.publishNoteOff(60, now + 480);
  await press("stop_accept");
  await result;
  const { clips } = port.getSnapshot().entities;
  const tight = Array.from(clips.values()).find(({ name }) => name === "Tight");
  expect(tight?.ravoscript).toMatch(/^N: C4 .* → 1 /);
});

it("takes down what is played in its order while the song is silent, also with its loop on", async () => {
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  const transport = transportStore.getState();
  onTestFinished(() => transportStore.setState(transport));
  transportStore.setState({ isLooping: true, loopStart: 0, loopEnd: 4 });
  const { result, press } = ask({ action: "record_midi", trackName: "Track 1", newClipName: "Idea", startBeat: 8 });
  await press("start");
  const now = performance.now();
  for (const [index, pitch] of [60, 62, 64].entries()) {
    keys.publishNoteOn(pitch, 90, now + index * 1500);
    keys.publishNoteOff(pitch, now + index * 1500 + 400);
  }
  await press("stop_accept");
  await result;
  expect(clipsOf(1)).toContain("Idea 8+8");
});

it("says when a take lies where automation silences it", async () => {
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  const target = { kind: "track", trackId: testId(1), param: "volume" } as const;
  const points = [{ timeBeats: 0, value: -70 }];
  await edit({ type: "automation.lane.create", lane: { id: "mute", trackId: testId(1), target, points } });
  const { result, press } = ask({ action: "record_midi", trackName: "Track 1", newClipName: "Solo", startBeat: 8 });
  await press("start");
  keys.publishNoteOn(60, 90, performance.now());
  await press("stop_accept");
  const message = expect.stringMatching(/^Lane "mute" is silent where "Solo" now lies/);
  expect(await result).toMatchObject({ status: "success", warnings: [{ message }] });
});

it("writes what is played into a new clip, or into one that is there", async () => {
  const keys = getLiveNoteSourceHub().acquireSource();
  const play = async (input: object, ...pitches: number[]) => {
    const { result, press } = ask({ action: "record_midi", trackName: "Track 1", ...input });
    selectTrack(testId(2));
    await press("start");
    expect([getAppView().trackId, agentTakeTrack.current()]).toEqual([testId(1), testId(1)]);
    const now = performance.now();
    for (const [index, pitch] of pitches.entries()) {
      keys.publishNoteOn(pitch, 90, now + index * 500);
      keys.publishNoteOff(pitch, now + index * 500 + 250);
    }
    await press("stop_accept");
    expect(agentTakeTrack.current()).toBeNull();
    return result;
  };
  expect(await play({ quantize: true, quantization: 0.5 }, 60, 64)).toMatchObject({
    data: { clipName: "Recording", noteCount: 2, startBeat: 0 },
  });
  expect((await play({ clipName: "Verse", startBeat: 6 }, 67)).data).toMatchObject({ clipName: "Verse", noteCount: 1 });
  expect(clipsOf(1)).toEqual(["Recording 0+4", "Verse 4+4"]);
  const verse = port.getSnapshot().entities.clips.get(testId(11))!.ravoscript;
  expect(verse).toMatch(/^N: C4 @1:1 .*\nN: G4 @1:3/);
  await play({ clipName: "Verse", startBeat: 6.15 }, 67);
  expect(port.getSnapshot().entities.clips.get(testId(11))!.ravoscript.match(/G4/g)).toHaveLength(2);
  expect((await play({ clipName: "Verse", startBeat: 0 }, 67)).warnings ?? []).toEqual([]);
  await edit({ type: "clip.content.replace", clipId: testId(11), ravoscript: "N: C4 @1:1 → 4" } as never);
  const intoHeldNote = await play({ clipName: "Verse", startBeat: 6 }, 60);
  expect(intoHeldNote.warnings).toMatchObject([{ message: expect.stringMatching(/^Held notes .*: N: C4 @1:1/) }]);
  await edit({
    type: "clip.create",
    clip: { id: testId(13), trackId: testId(1), name: "Next", startBeat: 8, lengthBeats: 4 },
  } as never);
  const intoNextClip = await play({ clipName: "Verse", startBeat: 7 }, 62, 64, 65);
  expect(intoNextClip.warnings).toMatchObject([{ message: expect.stringMatching(/^2 of the notes can't be heard/) }]);
  // Until the clip's end, but for the rounding of its text.
  await edit({ type: "clip.content.replace", clipId: testId(13), ravoscript: "N: C4 @1:4.938 → 0.063" } as never);
  expect((await play({ clipName: "Next", startBeat: 11 }, 62, 64)).warnings).toBeUndefined();
  const shortAgain = { lengthBeats: 4, ravoscript: "N: C4 @2:3 → 1" };
  await edit({ type: "clip.update", clipId: testId(13), patch: shortAgain } as never);
  const intoCutClip = await play({ clipName: "Next", startBeat: 11 }, 62, 64);
  expect(intoCutClip.warnings).toMatchObject([{ message: expect.stringContaining("sound again") }]);

  expect((await play({}, 24)).warnings).toBeUndefined();
  expect((await play({}, 11)).warnings).toMatchObject([{ message: expect.stringContaining("an octave higher") }]);
  const tooMany = Array.from({ length: 8193 }, () => 60);
  expect((await play({}, ...tooMany)).warnings).toMatchObject([{ message: expect.stringContaining("8,192") }]);
  expect((await play({}, ...[])).error).toMatchObject({ code: "CAPTURE_ERROR", retryable: true });
  keys.release();
});

it("records only the keyboard that the user has chosen", async () => {
  const openPort = (id: string) => Object.assign(new EventTarget(), { id, open: async () => {} });
  const ports = ["Keys", "Pads"].map(openPort);
  const access = { inputs: new Map(ports.map((port) => [port.id, port])), outputs: new Map() };
  Object.assign(navigator, { requestMIDIAccess: async () => access });
  await getMidiInputAccess().requestAccess();
  midiStore.getState().selectInput("Keys");
  const { result, press } = ask({ action: "record_midi", trackName: "Track 1" });
  await press("start");
  for (const [index, port] of ports.entries()) {
    port.dispatchEvent(Object.assign(new Event("midimessage"), { data: Uint8Array.of(0x90, 60 + index, 90) }));
  }
  await press("stop_accept");
  expect(await result).toMatchObject({ status: "success", data: { noteCount: 1 } });
});

it("keeps what is played for the case that the page goes, until it is saved or thrown away", async () => {
  const kept = () =>
    Array.from({ length: localStorage.length }, (_, index) => localStorage.getItem(localStorage.key(index)!)!)
      .filter((text) => text.includes(projectId))
      .map((text) => JSON.parse(text));
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  for (const ending of ["stop_accept", "discard"] as const) {
    const { result, press } = ask({ action: "record_midi", trackName: "Track 1" });
    await press("start");
    keys.publishNoteOn(60, 90, performance.now());
    window.dispatchEvent(new Event("pagehide"));
    // Behind the clips that are there.
    expect(kept()).toMatchObject([{ startBeat: 8, notes: [{ pitch: 60 }] }]);
    await press(ending);
    await result;
    expect(kept()).toEqual([]);
  }
});

it("keeps what was played when its project is closed before the take ends", async () => {
  const keys = getLiveNoteSourceHub().acquireSource();
  onTestFinished(() => keys.release());
  const { result, press, toolCallId } = ask({ action: "record_midi", trackName: "Track 1", quantize: true });
  await press("start");
  keys.publishNoteOn(60, 90, performance.now());
  await openProject(testProject(testId(900 + calls), [], []));
  await press("stop_accept");
  expect(await result).toMatchObject({ error: { message: expect.stringContaining("It is kept") } });
  const kept = Array.from({ length: localStorage.length }, (_, index) =>
    localStorage.getItem(localStorage.key(index)!),
  );
  expect(kept.filter((text) => text?.includes(toolCallId))).toHaveLength(1);
});

it("asks for what fits the track, and says what is wrong with a call", async () => {
  const refused = async (input: object) => (await ask(input).result).error;
  expect(await refused({ action: "record_audio", trackName: "Track 1" })).toMatchObject({
    code: "INVALID_INPUT",
    message: expect.stringMatching(/^Track "Track 1" is a MIDI track\. Audio recording requires/),
  });
  // Otherwise the user would play first.
  expect(await refused({ action: "record_midi", trackName: "Track 1", clipName: "Solo" })).toMatchObject({
    code: "INVALID_INPUT",
    message: expect.stringMatching(/ has no clip "Solo" .+ newClipName\.$/),
  });
  const both = { action: "record_midi", trackName: "Track 1", clipName: "a", newClipName: "b" };
  expect(await refused(both)).toMatchObject({
    message: expect.stringContaining("clipName and newClipName are mutually exclusive"),
  });
  expect((await ask({ action: "export_mix", trackName: "Voice" }).result).data).toMatchObject({ action: "export_mix" });
});

it("lets requests wait for a while, but not too many of them", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const waiting = Array.from({ length: 8 }, () => ask({ action: "record_audio", trackName: "Voice" }));
  const first = await waiting[0]!.request();
  await first.handleGesture("start");
  for (const { request } of waiting) await request();
  expect((await ask({ action: "export_midi" }).result).error).toMatchObject({
    code: "INVALID_INPUT",
    retryable: true,
    message: `Media request registry overflow: per-project cap 8 reached for ${projectId}`,
  });
  vi.advanceTimersByTime(30 * 60_000);
  const [taking, ...others] = waiting;
  for (const { result } of others) expect((await result).error).toMatchObject({ message: "Media request expired" });
  expect(first.getSnapshot()).toMatchObject({ phase: "active", interactive: true });
  await registry.cancelForProject(projectId);
  expect(await taking!.result).toMatchObject({ status: "success" });
});

it("exports once, with what is just being imported, and tells of files that were written after all", async () => {
  const [written, writing] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  mediaExport.runWithChooser.mockImplementationOnce(async (request) => {
    const answer = await runExport(request);
    written.resolve();
    await writing.promise;
    return answer;
  });
  const importing = countImport(sleep(400).then(() => writeClipScript(testId(11), "N: E4 @1:2 → 1")));
  const { result, press } = ask({ action: "export_midi" });
  void press("open_picker");
  void press("open_picker");
  await importing;
  await written.promise;
  const cancelled = press("cancel");
  await vi.waitFor(() => expect(mediaExport.cancel).toHaveBeenCalled());
  writing.resolve();
  await cancelled;
  expect(await result).toMatchObject({ status: "success", data: { export: { files: [{ fileName: "Track 1.mid" }] } } });
  expect(mediaExport.runWithChooser).toHaveBeenCalledTimes(1);
  const [{ midi, readiness, workingGeneration }] = mediaExport.runWithChooser.mock.calls[0]!;
  expect(midi?.tracks).toEqual([
    {
      trackId: testId(1),
      name: "Track 1",
      notes: [{ pitch: 64, startBeats: 5, durationBeats: 1, velocity: expect.any(Number) }],
    },
  ]);
  expect(readiness.workingGeneration).toBe(workingGeneration);
  const [midiFile] = globSync("**/Track 1.mid", { cwd: studio.folder });
  expect(readFileSync(join(studio.folder, midiFile!)).toString("latin1", 0, 4)).toBe("MThd");
});

it("exports what was edited just before, also while that is still being stored", async () => {
  const { localProject } = globalThis.corvaneDesktop!;
  const { invoke } = localProject;
  const slowStore = vi.spyOn(localProject, "invoke").mockImplementation(async (channel, ...request) => {
    if (channel.includes("local-mutation")) await sleep(1000);
    return invoke(channel, ...request);
  });
  const { result, press } = ask({ action: "export_midi" });
  await Promise.all([writeClipScript(testId(11), "N: G4 @1:1 → 1"), press("open_picker")]);
  slowStore.mockRestore();
  expect(await result).toMatchObject({ status: "success" });
  const [{ midi }] = mediaExport.runWithChooser.mock.calls[0]!;
  expect(midi?.tracks).toMatchObject([{ notes: [{ pitch: 67 }] }]);
});

it("exports what was edited before the place is chosen, and no file after a later edit", async () => {
  const exportChanged = async (beforeEdit: (request: MediaExportRequest) => void) => {
    mediaExport.runWithChooser.mockImplementationOnce(async (request) => {
      await sleep(0);
      beforeEdit(request);
      await writeClipScript(testId(11), "N: A4 @1:1 → 1");
      return runExport(request);
    });
    const { result, press } = ask({ action: "export_midi" });
    await press("open_picker");
    return result;
  };
  expect(await exportChanged(() => {})).toMatchObject({ status: "success" });
  expect(mediaExport.runWithChooser.mock.lastCall![0].midi?.tracks).toMatchObject([{ notes: [{ pitch: 69 }] }]);

  await writeClipScript(testId(11), "N: C4 @1:1 → 1");
  const listeners = new Set<(progress: object) => void>();
  const onProgress = vi.spyOn(mediaExport, "onProgress").mockImplementation(((listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  }) as never);
  const { error } = await exportChanged(({ requestId }) => {
    for (const tell of listeners) tell({ requestId, projectId, phase: "committing" });
  });
  onProgress.mockRestore();
  expect(error).toMatchObject({ code: "EXPORT_NOT_READY", message: expect.stringMatching(/^The project was changed/) });
});

it.each([
  ["export_mix", "Mix.wav"],
  ["export_stems", "Track 1.wav"],
])("renders what is heard for %s", async (action, fileName) => {
  acquireSharedPlayback();
  transportStore.getState().setPlaybackReadiness("ready");
  const { result, press } = ask({ action });
  await press("open_picker");
  const { data } = await result;
  releaseSharedPlayback();
  expect(data.export).toMatchObject({ files: [{ fileName, levels: { peakDbfs: expect.any(Number) } }] });
});

it("says which tracks alone a mix holds when the solo was turned on while its card waited", async () => {
  acquireSharedPlayback();
  transportStore.getState().setPlaybackReadiness("ready");
  const { result, press } = ask({ action: "export_mix" });
  await edit({ type: "track.update", trackId: testId(1), updates: { solo: true } });
  await press("open_picker");
  const { status, warnings } = await result;
  releaseSharedPlayback();
  expect({ status, warnings }).toMatchObject({
    status: "success",
    warnings: [{ code: "TRACKS_SOLOED", message: expect.stringContaining("holds only “Track 1”") }],
  });
});

it.each<[string, object, MediaExportResult | null]>([
  ["EXPORT_NOT_READY", { action: "export_mix" }, null],
  ["TOOL_CANCELED", { action: "export_midi" }, { status: "cancelled" }],
  ["MISSING_ASSET", { action: "export_midi" }, { status: "failure", code: "asset_failed", message: "Gone" }],
])("ends an export with %s", async (code, input, answer) => {
  transportStore.getState().setPlaybackReadiness("idle");
  if (answer) mediaExport.runWithChooser.mockResolvedValueOnce(answer);
  const { result, press } = ask(input);
  await press("open_picker");
  expect((await result).error).toMatchObject({ code });
});

it("says whose sound keeps a bundle from being written, and how the rest can be saved", async () => {
  const missingAssetIds = [testId(77)];
  const answer = { status: "failure", code: "asset_failed", message: "Gone", missingAssetIds } as const;
  mediaExport.runWithChooser.mockResolvedValueOnce(answer);
  const { result, press } = ask({ action: "export_project_bundle" });
  await press("open_picker");
  expect(await result).toMatchObject({
    error: { message: expect.stringMatching(/its file is missing or damaged\. The rest can be exported: delete/) },
  });
});

it("lets nothing be deleted for a sound that is still on its way here", async () => {
  const getAsset = vi.spyOn(requireLocalProjectBridge(), "getProjectAsset");
  getAsset.mockResolvedValue({ localState: "missing", remoteState: "available" } as ProjectAsset);
  const missingAssetIds = [testId(77)];
  const answer = { status: "failure", code: "asset_failed", message: "Gone", missingAssetIds } as const;
  mediaExport.runWithChooser.mockResolvedValueOnce(answer);
  const { result, press } = ask({ action: "export_project_bundle" });
  await press("open_picker");
  const { error } = await result;
  getAsset.mockRestore();
  expect(error).toMatchObject({
    message: expect.stringMatching(/isn't on this computer yet\..* export again then\.$/),
  });
});

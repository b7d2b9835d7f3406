/*
 * Runs set_transport against a real project store and a mocked transport, and checks the commands
 * sent, the warnings given and the way failures are told. The project, the transport store and the
 * recording status are shared by all tests, while only the mock and the status are reset before
 * each one. Tests that edit the project therefore undo what would disturb the next, and some edits
 * stay: the track Empty, made in the test of silent songs, is used again in the one on missing
 * instruments. The order of the tests matters for that reason.
 */
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import type { ProjectOperation } from "@corvane/project-ops";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { runEditProject } from "../edit/editProject.ts";
import { runEditTracks } from "../edit/editTracks.ts";
import {
  type AgentTransport,
  agentTransport,
  currentTransportResult,
  type RecordingStatus,
  type TransportCommand,
  type TransportCommandResult,
} from "../ports/agentTransport.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import { runSetTransport } from "./setTransport.ts";

/**
 * One track with one clip, which sounds from beat 4 to 12. The beats expected below follow from
 * this.
 */
const content = testSnapshot({
  tracks: [testTrack(1, { name: "Lead" })],
  clips: [testClip(1, { name: "Verse", startBeat: 4, lengthBeats: 8 })],
});
const port = bindProjectToolPort(defaultProjectToolPort, content.projectId);
const unbindSlice = composeStoreSlices(transportSlice, parameterInteractionSlice).bind();
const run = vi.fn<AgentTransport["run"]>();
/**
 * Read through a closure by the bound transport, so a test changes the status simply by assigning
 * it.
 */
let recordingStatus: RecordingStatus = "idle";
let page: Awaited<ReturnType<typeof openStudioPage>>;

beforeAll(async () => {
  page = await openStudioPage();
  await openProject(content);
  // The real port stays in use and only the transport behind it is replaced, so commands pass
  // through the same project binding as in the studio.
  agentTransport.bind({ snapshot: () => null, run, recordingStatus: () => recordingStatus });
});
afterAll(async () => {
  await page.close();
  unbindSlice();
});
beforeEach(() => {
  recordingStatus = "idle";
  // The reset also drops answers queued with the Once variants, so one left unused can't leak into
  // the next test.
  run.mockReset().mockImplementation(async (command) => resultOf(command));
});

/**
 * Answers as a transport that accepted the command. The fields come last, so a test can override
 * even the action or add an error.
 */
const resultOf = ({ action }: TransportCommand, fields: Partial<TransportCommandResult> = {}) => ({
  ...currentTransportResult(),
  lastRequestedAction: action,
  ...fields,
});
/**
 * Calls the runner directly, without the tool entry, and counts as current unless a test says
 * otherwise.
 */
const command = (input: object, isCurrent = () => true) => runSetTransport(input, port, { isCurrent });

it("sends the transport's own commands, and answers with names", async () => {
  expect(await command({ action: "count_in", enabled: true })).toMatchObject({
    status: "success",
    operationIds: ["transport.control"],
    revert: { supported: false },
    data: { requestedAction: "count_in", transport: { lastRequestedAction: "count_in", heardAudio: false } },
  });
  // The tool's name count_in becomes countIn for the transport, and the answer above shows it
  // turned back.
  expect(run).toHaveBeenLastCalledWith({ action: "countIn", enabled: true });

  const span = { startBeats: 4, endBeats: 12 };
  const audition = { kind: "clip", clipId: uuid("c", 1), trackId: uuid("a", 1), ...span };
  // The transport answers with ids, and the result is expected to name the track and the clip
  // instead.
  run.mockImplementationOnce(async (sent) => resultOf(sent, { audition }));
  expect(await command({ action: "audition", trackName: "lead", clipName: "verse" })).toMatchObject({
    data: { transport: { audition: { kind: "clip", trackName: "Lead", clipName: "Verse", ...span } } },
  });
  // Names are matched whatever their case, and the span is the clip's own: it starts at 4 and
  // lasts 8 beats, so it ends at 12.
  expect(run).toHaveBeenLastCalledWith({ action: "audition", clipId: uuid("c", 1), trackId: uuid("a", 1), ...span });
});

it("says when a loop has kept the song from another place", async () => {
  // The playhead stays near the start of a loop over 0 to 16. Beat 20 lies outside, so only
  // switching the loop off helps.
  const looping = { isLooping: true, loopStart: 0, loopEnd: 16, playheadPosition: 0.2 };
  run.mockImplementation(async (sent) => resultOf(sent, looping));
  const told = { status: "success", warnings: [{ message: expect.stringContaining("Switch the loop off") }] };
  expect(await command({ action: "play", startPositionBeats: 20 })).toMatchObject(told);
  expect(await command({ action: "seek", positionBeats: 20 })).toMatchObject(told);
  // Beat 8 lies within the loop, so a seek is enough to get there.
  const inLoop = { warnings: [{ message: expect.stringMatching(/Seek to 8: the loop goes on from there\.$/) }] };
  expect(await command({ action: "play", startPositionBeats: 8 })).toMatchObject(inLoop);
  // No warning is due without a place asked for, nor for beat 0, since the playhead at 0.2 is less
  // than one beat away.
  for (const input of [{ action: "play" }, { action: "play", startPositionBeats: 0 }, { action: "stop" }]) {
    expect(await command(input)).not.toHaveProperty("warnings");
  }
});

it("says where the song plays in a long rest", async () => {
  const played = (place: Partial<TransportCommandResult>) => {
    run.mockImplementationOnce(async (sent) => resultOf(sent, place));
    return command({ action: "play" });
  };
  const apply = (operation: ProjectOperation) =>
    port.applyProjectOperations({
      operations: [operation],
      expectedWorkingGeneration: port.getWorkingGeneration(),
    });
  const told = (text: string) => ({ warnings: [{ code: "NOTHING_THERE", message: expect.stringContaining(text) }] });
  const loop = { isLooping: true, playheadPosition: 12, loopStart: 12, loopEnd: 20 };
  // The clip ends at 12, so nothing follows from there. At 11.9 it is still sounding.
  expect(await played({ playheadPosition: 12 })).toMatchObject(told("from beat 12 on, where"));
  expect(await played({ playheadPosition: 11.9 })).not.toHaveProperty("warnings");
  // The loop runs over 12 to 20 and never reaches the clip.
  expect(await played(loop)).toMatchObject(told("in the loop from beat 12 to 20"));
  const clip = { id: uuid("c", 2), trackId: uuid("a", 1), name: "Coda", startBeat: 40, lengthBeats: 8 };
  await apply({ type: "clip.create", clip });
  // With Coda at 40 the rest has an end. From 12 it lasts 28 beats and is told, but from 25 only
  // 15 are left and no warning comes.
  expect(await played({ playheadPosition: 12 })).toMatchObject(told("from beat 12 to 40"));
  expect(await played({ playheadPosition: 25 })).not.toHaveProperty("warnings");
  // A loop that begins at 8 still takes in the clip's last four beats.
  expect(await played({ ...loop, loopStart: 8 })).not.toHaveProperty("warnings");
  const target = { kind: "track", trackId: uuid("a", 1), param: "volume" } as const;
  // The step holds 0 until beat 40 and then drops to -60, just where Coda begins. The clip is
  // there but can't be heard.
  const points = [
    { timeBeats: 0, value: 0, curveToNext: "step" },
    { timeBeats: 40, value: -60 },
  ] as const;
  await apply({ type: "automation.lane.create", lane: { id: uuid("e", 1), trackId: target.trackId, target, points } });
  expect(await played({ playheadPosition: 40 })).toMatchObject(told("volume lanes are silent"));
  // The lane goes away again so that it doesn't silence the track in later tests, whereas Coda
  // stays.
  await apply({ type: "automation.lane.delete", laneId: uuid("e", 1) });
});

it("says that nothing is heard while the master is all the way down", async () => {
  const setMaster = (masterVolumeDb: number) => transportStore.setState({ masterVolumeDb });
  // The limit is included: -40 counts as all the way down, and -39 doesn't.
  setMaster(-40);
  const told = { status: "success", warnings: [{ code: "MASTER_IS_DOWN" }] };
  expect(await command({ action: "play" })).toMatchObject(told);
  expect(await command({ action: "audition", startBeats: 4, endBeats: 8 })).toMatchObject(told);
  expect(await command({ action: "stop" })).not.toHaveProperty("warnings");
  setMaster(-39);
  expect(await command({ action: "play" })).not.toHaveProperty("warnings");
  // The store outlives the test, so the master is put back up for the ones that follow.
  setMaster(0);
});

it("says that nothing is heard while all that has clips is muted, turned down or outside the solo", async () => {
  const edit = (op: object) => runEditTracks({ operations: [op] }, port, {});
  // Has no clips, so soloing it leaves the song silent. The track stays in the project for the
  // next test.
  await edit({ op: "create", trackName: "Empty" });
  const told = { status: "success", warnings: [{ code: "SONG_IS_SILENT" }] };
  // Each row silences the song in one way and then undoes it. The second half shows that the
  // warning goes with its cause, and leaves the project ready for the next row.
  for (const [trackName, silent, heard] of [
    ["Lead", { muted: true }, { muted: false }],
    ["Lead", { volumeDb: -70 }, { volumeDb: 0 }],
    ["Empty", { solo: true }, { solo: false }],
  ] as const) {
    await edit({ op: "update", trackName, ...silent });
    expect(await command({ action: "play" })).toMatchObject(told);
    await edit({ op: "update", trackName, ...heard });
    expect(await command({ action: "play" })).not.toHaveProperty("warnings");
  }
});

it("says which instruments are missing where what is to be heard would be silent", async () => {
  const assign = (presetId: string, deviceKind: "sampler" | "synth") =>
    port.applyProjectOperations({
      operations: [{ type: "device.assign", trackId: uuid("a", 1), presetId, deviceKind }],
      expectedWorkingGeneration: port.getWorkingGeneration(),
    });
  await assign("Flute:default", "sampler");
  const warnings = [{ code: "INSTRUMENTS_MISSING", message: expect.stringMatching(/^Not downloaded: Flute\./) }];
  const span = { action: "audition", startBeats: 4, endBeats: 8 };
  // Lead is heard in each of these: in the whole song, in a span over all tracks and in a span of
  // its own.
  for (const input of [{ action: "play" }, span, { ...span, trackName: "Lead" }]) {
    expect(await command(input)).toMatchObject({ status: "success", warnings });
  }
  // Stopping plays nothing, and Empty doesn't use the missing instrument.
  for (const input of [{ action: "stop" }, { ...span, trackName: "Empty" }]) {
    expect(await command(input)).not.toHaveProperty("warnings");
  }
  // A synth has nothing to download, and assigning one also clears the warning for later tests.
  await assign("Sine Wave", "synth");
  expect(await command({ action: "play" })).not.toHaveProperty("warnings");
});

it("says why a command failed, without ids", async () => {
  const gone = `Clip ${uuid("c", 1)} was not found in the active project.`;
  // The first message has its double space closed up and both ids masked. The second is replaced
  // as a whole, since masking alone would leave a sentence about a clip nobody can identify.
  const failures: [string, string, string, boolean][] = [
    ["ENGINE_WARMING", `The  engine loads track-9 of ${uuid("a", 1)}.`, "The engine loads [id] of [id].", true],
    ["AUDITION_TARGET_INVALID", gone, "The audition target is no longer available in the active project.", false],
  ];
  for (const [code, text, message, retryable] of failures) {
    run.mockImplementationOnce(async (sent) => resultOf(sent, { error: { code, message: text } }));
    expect(await command({ action: "play" })).toMatchObject({
      status: "failure",
      error: { code, message, retryable },
      data: { transport: { error: { message } } },
    });
  }
  // These never become a command: the first lacks any loop setting, and the second names a track
  // that doesn't exist.
  const refusals: [object, string, string][] = [
    [{ action: "loop" }, "INVALID_INPUT", "loop requires enabled and/or startBeats/endBeats"],
    [{ action: "audition", trackName: "Bass", clipName: "Verse" }, "UNKNOWN_NAME", "Bass"],
  ];
  for (const [input, code, message] of refusals) {
    const error = { code, message: expect.stringContaining(message), retryable: false };
    expect(await command(input)).toMatchObject({ status: "failure", error });
  }
});

it("leaves a running take alone", async () => {
  recordingStatus = "recording";
  const message = "A recording is running. Try again when it has ended.";
  for (const action of [{ action: "play" }, { action: "stop" }, { action: "seek", positionBeats: 4 }]) {
    const error = { code: "TRANSPORT_COMMAND_FAILED", message, retryable: true };
    expect(await command(action)).toMatchObject({ status: "failure", error });
  }
  // The refusal comes before anything is sent, so even a stop can't cut the take short.
  expect(run).not.toHaveBeenCalled();
  // A change of tempo is refused by the same rule, while a change of key goes through.
  await expect(runEditProject({ updates: { tempo: 90 } }, port, {})).rejects.toThrow(message);
  await runEditProject({ updates: { key: "D" } }, port, {});
  expect(await command({ action: "metronome", enabled: false })).toMatchObject({ status: "success" });
  // Once the take is being committed it no longer counts as running, so playing is allowed again.
  recordingStatus = "committing";
  expect(await command({ action: "play" })).toMatchObject({ status: "success" });
});

it("stops what begins to play for a call that was stopped", async () => {
  const started = Promise.withResolvers<TransportCommandResult>();
  // The play stays pending until the cancel arrives and settles it. If no cancel were sent, the
  // test would hang until its timeout.
  run.mockReturnValueOnce(started.promise).mockImplementationOnce(async (sent) => {
    started.resolve(resultOf({ action: "play" }, { error: { code: "CANCELLED", message: "" } }));
    return resultOf(sent);
  });
  // The call is current until the first command goes out, so it is stopped exactly while the play
  // is pending.
  expect(await command({ action: "play" }, () => run.mock.calls.length === 0)).toMatchObject({ status: "canceled" });
  expect(run.mock.calls).toEqual([[{ action: "play" }], [{ action: "cancel" }]]);
});

it("tells of a command that another one came before, since the agent's turn goes on", async () => {
  // The same CANCELLED answer as above, but here the call is still current, so something else must
  // have taken over the transport.
  run.mockImplementationOnce(async (sent) => resultOf(sent, { error: { code: "CANCELLED", message: "Canceled" } }));
  const error = { code: "SUPERSEDED", retryable: true };
  expect(await command({ action: "play" })).toMatchObject({ status: "failure", error });
});

/*
 * Drives the page's playback bridge through a whole studio: a test opens a project, changes
 * something through the player or the bridge, and looks at what reaches the host. Most tests use a
 * mock transport and compare the requests that one change causes. Those that must hear something
 * run on the real host and wait for the peak level in its diagnostics. Either way the project has
 * to be open first, since the bridge's commands name tracks by the engine's own numbers and not by
 * the project's ids.
 */
import type { AudioEngineCommand, SidecarDiagnostics } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { mergeTrackEffects, type TrackEffects } from "@corvane/sound-catalog";
import { expect, it, vi } from "vitest";
import { MockSidecarTransport, type PageRequest } from "../host/index.ts";
import { fetchInstalledSampleShape } from "../library/index.ts";
import { beginProjectSwitchReset, getPlaybackBridge } from "../player/index.ts";
import { sampleBufferRegistry } from "../sampler/hostSamples/sampleBufferRegistry.ts";
import { instrumentOf } from "../sampler/testing/instrument.ts";
import { startHostWithPlanFiles } from "./testing/hostWithPlanFiles.ts";
import { startStudio } from "./testing/studioOnHost.ts";
import { AUDITION_TRACK_ID } from "./tracks/engineTrackIds.ts";

// The rest of the library stays real. The two replaced functions return undefined until a test
// gives them an answer, as the sampler tests do for the sample's shape.
vi.mock("../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

/**
 * The clips name their tracks by these ids, so they have to agree with the ids that `testTrack(1)`
 * and `testTrack(2)` give.
 */
const [KEYS, BASS] = [uuid("a", 1), uuid("a", 2)];
const TRACKS = [testTrack(1), testTrack(2)];
const CLIPS = [KEYS, BASS].map((trackId, index) =>
  testClip(index + 1, { trackId, ravoscript: "N: C4 @1:1 → 16", startBeat: 0, lengthBeats: 16 }),
);

/** A song on a host that makes no sound. */
async function startSong(...project: Parameters<ReturnType<typeof startStudio>["openProject"]>) {
  const transport = new MockSidecarTransport();
  // The spy only listens: requests still reach the mock transport and are answered by it.
  const requests = vi.spyOn(transport, "send");
  const studio = startStudio(transport);
  expect(await studio.openProject(...project)).toBe(true);
  const bridge = getPlaybackBridge()!;
  /** What the host is asked for by it. */
  const requestsOf = async (change: () => unknown): Promise<readonly PageRequest[]> => {
    // What opening the project or an earlier change has sent is dropped here, so the result holds
    // the requests of this change alone. They are read after the second wait; what the bridge
    // sends later than that is not in the list.
    requests.mockClear();
    await change();
    await bridge.awaitSynthPatchesReady([]);
    return requests.mock.calls.map(([request]) => request);
  };
  // Flattens the batches into one list in the order of sending. Other requests, such as a new plan
  // or a configuration, are left out; a test that needs them takes `requestsOf`.
  const commandsOf = async (change: () => unknown): Promise<readonly AudioEngineCommand[]> =>
    (await requestsOf(change)).flatMap((request) => (request.type === "command_batch" ? request.batch.commands : []));
  return { ...studio, bridge, requestsOf, commandsOf };
}

/** On the real host. */
function startAudibleStudio() {
  const { host, samplePath } = startHostWithPlanFiles();
  let heard: SidecarDiagnostics[] = [];
  host.on("message", (message) => {
    const { event, payload } = message as { event?: string; payload: SidecarDiagnostics };
    if (event === "diagnostics") heard.push(payload);
  });
  /** A short sound counts also when it is over already: a busy machine may have looked away. */
  const isLoud = async (expected: boolean) => {
    // Sound is looked for in all reports that are kept, silence only in the latest. Once silence
    // is seen, the older reports go, so that the next wait for sound needs a new one. Two waits
    // for sound in a row could both pass on the same report, which is why the tests put a silence
    // between them.
    const isSound = ({ peakOutput }: SidecarDiagnostics) => peakOutput > 0.001;
    await vi.waitFor(() => expect((expected ? heard : heard.slice(-1)).some(isSound)).toBe(expected));
    if (!expected) heard = heard.slice(-1);
  };
  return { ...startStudio(host, samplePath), isLoud, heardLast: () => heard.at(-1) };
}

it("plays a song, lets an edit be heard in it, and leaves nothing that sounds when the project is left", async () => {
  const { player, openProject, failures, isLoud, heardLast } = startAudibleStudio();
  expect(await openProject(TRACKS, CLIPS)).toBe(true);
  // No notes are given to the player, so it prepares no instruments of its own accord. What sounds
  // comes from the plan of the open project.
  await player.transport.play({ notesByTrack: {}, tempo: 120 });
  await isLoud(true);
  expect(await openProject(TRACKS, [])).toBe(true);
  await isLoud(false);
  // The note is 400 beats long, or 200 s at this tempo, so the silence that is awaited further
  // down can't come from its end. It begins at beat 0, which the running song has passed, hence
  // the seek.
  expect(await openProject(TRACKS, [{ ...CLIPS[0]!, ravoscript: "N: C4 @1:1 → 400", lengthBeats: 400 }])).toBe(true);
  player.transport.seekWhilePlaying(0);
  await isLoud(true);

  // The reset is begun before the stop and finished after it. The test keeps to this order: begin,
  // stop, then wait for the rest.
  const leave = beginProjectSwitchReset();
  player.transport.stop();
  await leave();
  await isLoud(false);
  // Silence alone could be a gap between notes. The last report must also say that the transport
  // stands and that no synth voice is left.
  expect([heardLast()?.playing, heardLast()?.activeSynthVoiceCount, failures]).toEqual([false, 0, []]);
  // The next project begins with the engine's first track, and at full level.
  expect(await openProject([testTrack(3)], [{ ...CLIPS[0]!, trackId: uuid("a", 3) }])).toBe(true);
  expect(getPlaybackBridge()?.getRoutingForTrack(uuid("a", 3))?.engineTrackId).toBe(1);
  await player.transport.play({ notesByTrack: {}, tempo: 120 });
  await isLoud(true);
});

it("plays a sampler from the song and by hand, also after a stop", async () => {
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  vi.spyOn(pageLogger, "info").mockImplementation(() => {});
  // One zone over all keys from 0 to 127, so both the song's note and the key played by hand find
  // a sample.
  await instrumentOf([{ keyLow: 0, keyHigh: 127 }]);
  const { player, openProject, failures, isLoud } = startAudibleStudio();
  // The note is shortened to one beat, half a second at this tempo. The sound therefore ends by
  // itself while the song still runs, and the next wait for silence needs no stop.
  const clip = { ...CLIPS[0]!, ravoscript: "N: C4 @1:1 → 1" };
  expect(await openProject([testTrack(1, { presetId: "Test:default" })], [clip])).toBe(true);
  await player.transport.play({ notesByTrack: {}, tempo: 120 });
  await isLoud(true);
  await isLoud(false);
  player.transport.stop();
  // The bridge calls back when it is through with the stop. Only then is a key played, so that the
  // stop can't take the new note with it.
  await new Promise((resolve) => getPlaybackBridge()!.onPlaybackStop(resolve));
  await player.monitorNotes.noteOn(KEYS, 60);
  await isLoud(true);
  player.monitorNotes.noteOff(KEYS, 60);
  await isLoud(false);
  expect(failures).toEqual([]);
});

it("says nothing of an instrument that still loads when its project is left", async () => {
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  vi.spyOn(pageLogger, "info").mockImplementation(() => {});
  await instrumentOf([{ keyLow: 0, keyHigh: 127 }]);
  const { player, bridge } = await startSong([testTrack(1, { presetId: "Test:default" })], CLIPS);
  player.instrumentLoadFailureHandler = vi.fn();
  // The instrument is dropped and its samples are invalidated, so that `prepareTrack` has to load
  // again instead of finding everything at hand.
  player.dropInstrument(KEYS);
  sampleBufferRegistry.invalidate();
  // Not awaited yet: the reset has to fall into the time of loading. The promise is awaited after
  // it, so the handler has had its chance to be called before the test looks.
  const loaded = player.prepareTrack(KEYS, "Test:default");
  await bridge.resetForProjectSwitch();
  await loaded;
  expect(player.instrumentLoadFailureHandler).not.toHaveBeenCalled();
});

it("starts an engine that stands without silencing anything first, and at the time that it is given", async () => {
  const { player, commandsOf } = await startSong(TRACKS, CLIPS);
  const start = await commandsOf(() => player.transport.play({ notesByTrack: {}, tempo: 90, startPosition: 4 }));
  // An array given to `toMatchObject` must also agree in length, so a command that silences voices
  // would fail here. The sources are filtered out because they don't matter to this order.
  expect(start.filter(({ type }) => type !== "set_synthetic_source")).toMatchObject([
    { type: "set_loop_region", enabled: false },
    { type: "set_master", rampMs: 0 },
    { type: "set_transport", playing: true, positionBeats: 4, tempoBpm: 90, planFence: {} },
  ]);
  const now = performance.now() / 1000;
  // The first run was not stopped, so the engine is still playing when this one starts, and the
  // voices of the old run have to be silenced. The 0.4 s lie beyond the transport's lead of 0.18
  // s, so the anchor is kept as long as less than 0.22 s go by before it is read.
  const again = await commandsOf(() =>
    player.transport.play({ notesByTrack: {}, tempo: 90, scheduleAnchorSeconds: now + 0.4 }),
  );
  const passedSeconds = performance.now() / 1000 - now;
  expect(again.map(({ type }) => type)).toEqual(expect.arrayContaining(["kill_sampler_voices", "kill_synth_voices"]));
  // The host's clock stands at 0.
  const { timeSeconds } = again.at(-1) as { timeSeconds?: number };
  // What is left of the 0.4 s when the time is translated to the host's clock: never more than all
  // of it, and less by no more than the call itself has taken. The extra millisecond allows for
  // rounding.
  expect(timeSeconds).toBeGreaterThan(0.4 - passedSeconds - 0.001);
  expect(timeSeconds).toBeLessThanOrEqual(0.4);
});

it("sends what hands play and turn at once, and forgets a key that goes up after its track", async () => {
  const { player, bridge, commandsOf } = await startSong(TRACKS, CLIPS);
  const warn = vi.spyOn(pageLogger, "warn").mockImplementation(() => {});
  // A track that the engine doesn't know gets a warning and no command, rather than an error.
  expect(await commandsOf(() => bridge.noteOn("other", 60, 100))).toEqual([]);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("not wired"), { trackId: "other", pitch: 60 });

  // The velocity goes from the range up to 127 to one up to 1, so 127 becomes exactly 1. The voice
  // belongs to the monitor scope, which a seek's silencing of playback voices doesn't name.
  expect(await commandsOf(() => bridge.noteOn(KEYS, 60, 127))).toMatchObject([
    { type: "set_master", rampMs: 0 },
    { type: "synth_note_on", layer: { pitchMidi: 60, velocity: 1, voiceScope: "monitor" } },
  ]);
  const removals = async () => {
    // With no routings, every track of the project is to go. Track 1 stays at first because its
    // key is still held down, and goes with the first sync after the key is up.
    const sync = await commandsOf(() => bridge.syncProjectTracks({ routings: [], resetEngine: false }));
    return sync.filter(({ type }) => type === "remove_track");
  };
  expect(await removals()).toEqual([{ type: "remove_track", trackId: 2 }]);
  bridge.noteOff(KEYS, 60);
  expect(await removals()).toEqual([{ type: "remove_track", trackId: 1 }]);
  // The key goes up once more, now that its track is gone. This must not throw.
  bridge.noteOff(KEYS, 60);

  const mix = { volume: 0, pan: 1, muted: false, solo: true };
  await bridge.prepareAuditionTrack({ player, trackId: AUDITION_TRACK_ID, presetId: "Sine Wave" });
  // The audition track is prepared and known to the engine, yet a mixer change for it sends
  // nothing.
  expect(await commandsOf(() => player.applyMixerRuntime(AUDITION_TRACK_ID, mix))).toEqual([]);
});

it("ramps a mixer while the song plays, and only then", async () => {
  const { player, commandsOf } = await startSong(TRACKS, CLIPS);
  const mix = { volume: 0, pan: 1, muted: false, solo: true };
  const params = { type: "set_track_params", trackId: 1, gain: 0, pan: 1, mute: false, solo: true };
  expect(await commandsOf(() => player.applyMixerRuntime(KEYS, mix))).toEqual([{ ...params, rampMs: 0 }]);
  await player.transport.play({ notesByTrack: {}, tempo: 120 });
  // The same mix is sent a second time and isn't skipped as a repeat. Only the ramp differs: 0 ms
  // while the song stands, 10 ms while it plays.
  expect(await commandsOf(() => player.applyMixerRuntime(KEYS, mix))).toEqual([{ ...params, rampMs: 10 }]);
});

it("lets the plan follow a limiter that looks further ahead, since the other tracks have to wait for it", async () => {
  const limiter = (fields: object): TrackEffects => ({
    insertOrder: ["limiter"],
    limiter: { enabled: true, ...fields },
  });
  const { bridge, commandsOf } = await startSong([testTrack(1, { effects: limiter({}) }), TRACKS[1]!], CLIPS);
  // `buildRoutings` is watched as the sign that a new plan is being made.
  const building = vi.spyOn(bridge, "buildRoutings");
  const hear = (fields: object) =>
    commandsOf(() => bridge.applyTrackEffectsRuntime(KEYS, mergeTrackEffects(limiter(fields))));
  // A new threshold is one effect command and nothing more. The change of `mode` below is heard at
  // once too, but it also calls for a plan, which is built somewhat later and so has to be waited
  // for.
  expect(await hear({ thresholdDb: -6 })).toMatchObject([{ effect: { kind: "limiter", thresholdDb: -6 } }]);
  expect(building).not.toHaveBeenCalled();
  expect(await hear({ thresholdDb: -6, mode: 1 })).toContainEqual(
    expect.objectContaining({ effect: expect.objectContaining({ mode: 1 }) }),
  );
  await vi.waitFor(() => expect(building).toHaveBeenCalled());
});

it("sends the effects that differ, and lets the plan follow when a slot holds another one", async () => {
  const reverb = (wet: number): TrackEffects => ({ insertOrder: ["eq", "reverb"], reverb: { enabled: true, wet } });
  const { bridge, commandsOf } = await startSong([testTrack(1, { effects: reverb(0.2) }), TRACKS[1]!], CLIPS);
  const heardOf = async (effects: TrackEffects, generation?: number) => {
    const commands = await commandsOf(() =>
      bridge.applyTrackEffectsRuntime(KEYS, mergeTrackEffects(effects), generation),
    );
    // An effect is shown by its slot and any other command by its type. The slot is the place in
    // `insertOrder`, counted from 0, so the reverb after the equalizer is in slot 1.
    return commands.map((command) => (command.type === "set_effect" ? command.slot : command.type));
  };
  expect(await heardOf(reverb(0.3), 5)).toEqual([1]);
  // Generation 3 is older than 5, so its 0.4 is dropped and not remembered. That is why 0.3 under
  // generation 6 sends nothing: it is still what the engine has.
  expect(await heardOf(reverb(0.4), 3)).toEqual([]);
  expect(await heardOf(reverb(0.3), 6)).toEqual([]);
  const building = vi.spyOn(bridge, "buildRoutings");
  // Without a generation, a change is taken whatever number came before it.
  expect(await heardOf(reverb(0.5))).toEqual([1]);
  expect(building).not.toHaveBeenCalled();
  expect(await heardOf({ insertOrder: ["eq", "chorus"] })).toContain(1);
  // The project itself has other effects: its plan is made once, and not again and again.
  await vi.waitFor(() => expect(building).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(building).toHaveBeenCalledTimes(1);
});

it("puts back what hands want where a plan has let go of it", async () => {
  const lane = (number: number, target: AutomationLaneRecord["target"]): AutomationLaneRecord => ({
    id: uuid("e", number),
    trackId: KEYS,
    target,
    enabled: true,
    points: [{ timeBeats: 0, value: 0.1, curveToNext: "linear" }],
  });
  const { bridge, openProject, requestsOf, commandsOf } = await startSong(TRACKS, CLIPS);
  const requests = await requestsOf(() =>
    openProject(TRACKS, CLIPS, [
      lane(1, { kind: "track", trackId: KEYS, param: "pan" }),
      lane(2, { kind: "midi", trackId: KEYS, controller: 1 }),
    ]),
  );
  // The wheel is turned past its range; the command that puts it back below carries 1. Here
  // `commandsOf` serves only to wait until the bridge is done.
  await commandsOf(() => bridge.setSynthModWheel(KEYS, 1.7));
  const { plan } = requests.find((request) => request.type === "replace_playback_plan")!;
  // The next plan sets the pan hard to one side and has no lanes any more. Pan and wheel, which
  // the lanes had driven, must then return to the values outside the automation: the track's pan
  // of 0 and the wheel as it was last turned.
  const tracks = plan.tracks.map((track) => ({ ...track, pan: -1 }));
  const next = { ...plan, revisionId: "next", tracks, automationLanes: [] };
  expect(await commandsOf(() => bridge.installPlaybackPlan(next))).toEqual([
    { type: "set_track_params", trackId: 1, pan: 0, rampMs: 0 },
    { type: "set_synth_mod_wheel", trackId: 1, value: 1 },
  ]);
});

it("lets a song go on with a track's old sound until its plan has the new one", async () => {
  const { player, openProject, requestsOf } = await startSong(TRACKS, CLIPS);
  await player.transport.play({ notesByTrack: {}, tempo: 120 });
  const requests = await requestsOf(() => openProject([testTrack(1, { presetId: "Saw Wave" }), TRACKS[1]!], CLIPS));
  // Collects the engine's track number from each patch command; an empty array makes `flatMap`
  // leave the others out.
  const patched = requests.flatMap((request) =>
    request.type === "command_batch"
      ? request.batch.commands.flatMap((command) => (command.type === "set_synth_patch" ? command.trackId : []))
      : [],
  );
  expect(requests.map(({ type }) => type)).toContain("replace_playback_plan");
  // Only track 2, whose preset is unchanged, may be patched directly. A patch for track 1 would
  // change its sound before the new plan is there. The set allows for the same patch being sent
  // more than once.
  expect(new Set(patched)).toEqual(new Set([2]));
});

it("sets the engine up anew after a command has failed", async () => {
  const { bridge, failures, requestsOf } = await startSong(TRACKS, CLIPS);
  expect(bridge.isLivePlaybackEngineReady()).toBe(true);
  // A gain that is not a number is refused by the transport. The bridge answers false instead of
  // throwing, and reports one failure that bears the label given with the command.
  const refused = { type: "set_master", gain: Number.NaN } as const;
  expect(await bridge.sendCommandsAndAwait([refused], "test")).toBe(false);
  expect(failures).toEqual([expect.stringMatching(/^Native audio sidecar command batch failed \(test\): ./)]);
  expect(bridge.isLivePlaybackEngineReady()).toBe(false);
  // After the failure the engine counts as not ready. Waiting for the processor is what configures
  // it again, and only then is it ready for live playing.
  const requests = await requestsOf(() => bridge.waitForProcessorRunning());
  expect(requests.map(({ type }) => type)).toContain("configure");
  expect(bridge.isLivePlaybackEngineReady()).toBe(true);
});

it("is disposed of once, and says nothing afterwards", async () => {
  const { player, bridge, requestsOf } = await startSong(TRACKS, CLIPS);
  const last = await requestsOf(() => {
    const disposal = bridge.disposeAsync();
    // A second call returns the very promise of the first, so both callers wait for one disposal
    // and its commands are not sent twice.
    expect(bridge.disposeAsync()).toBe(disposal);
    return disposal;
  });
  const commands = last.flatMap((request) => (request.type === "command_batch" ? request.batch.commands : []));
  expect(commands).toEqual(
    expect.arrayContaining([expect.objectContaining({ type: "set_transport", playing: false })]),
  );
  expect(player.getAudioEngineBridge()).toBeNull();
  // After the disposal, a note sends nothing and a start answers false, without an error for
  // callers that still hold the bridge.
  expect(await requestsOf(() => bridge.noteOn(KEYS, 60, 100))).toEqual([]);
  expect([bridge.isReady(), await bridge.onPlaybackStart()]).toEqual([false, false]);
});

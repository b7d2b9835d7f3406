/*
 * Checks how synth patches, live notes and samples reach the host, above all when loads, releases
 * and answers arrive in an awkward order. The first two tests gather outgoing command batches in
 * sent, which starts empty for every test. The others build a sample session around a client
 * through startSampleSession and look at what it registers, unregisters or reports. Time is faked
 * throughout, so batching windows and polling move on only when a test advances the clock. Several
 * tests hold a promise open to decide which event comes first.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { sessionSlice, sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { normalizeSynthPatch, type SynthSampleReference } from "@corvane/sound-catalog";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { SidecarClient } from "../../host/index.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import { projectAssetRegistration } from "../../sampler/hostSamples/sampleRegistration.ts";
import { type SampleRegistration, SynthSampleBufferRegistry, synthSampleBufferKey } from "../../sampler/index.ts";
import { BridgeState } from "../bridgeState.ts";
import { partsWith } from "../testing/partsWith.ts";
import { SidecarSynthSampleSession } from "./sidecarSynthSampleSession.ts";
import { type SynthPatchChange, SynthPatchSidecarSync } from "./synthPatchSidecarSync.ts";
import { SynthVoiceSession } from "./synthVoiceSession.ts";

let sent: (readonly AudioEngineCommand[])[];
/**
 * Keeps each batch as an entry of its own, so expectations can tell one batch of three commands
 * from three batches of one.
 */
const commandBatch = { send: (commands: readonly AudioEngineCommand[]) => void sent.push(commands) };

beforeEach(() => {
  sent = [];
  vi.useFakeTimers();
  vi.spyOn(pageLogger, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const PATCH = normalizeSynthPatch({});
const PROJECT_SAMPLE = { assetId: "take", contentHash: "a".repeat(64), byteLength: 8 };
/**
 * The engine track id doubles as a label: it comes back in the command, and so shows which change
 * was sent.
 */
const change = (engineTrackId: number, fields: Partial<SynthPatchChange> = {}): SynthPatchChange => ({
  engineTrackId,
  patch: PATCH,
  tempoBpm: 120,
  levelDb: 0,
  ...fields,
});
/**
 * A command without a track id yields false instead of being dropped, so an unexpected command
 * still breaks the comparison.
 */
const tracksOf = (commands: readonly AudioEngineCommand[]) => commands.map((each) => "trackId" in each && each.trackId);

it("sends of each track the newest patch, after its samples, and while playing all of them together", async () => {
  const state = { isPlaying: false };
  const sampleSession = { synthSampleBuffers: new SynthSampleBufferRegistry() };
  const sync = new SynthPatchSidecarSync(partsWith({ commandBatch, sampleSession, state }));
  const [older, newer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Both changes are for track "one"; the ids 1 and 2 only tell older from newer. The newer
  // samples arrive first, and the older ones that follow mustn't bring back the outdated patch:
  // only 2 is sent.
  sync.sync("one", change(1, { loadSamples: () => older.promise }));
  sync.sync("one", change(2, { loadSamples: () => newer.promise }));
  const ready = sync.awaitTrackPatchReady("one");
  newer.resolve();
  await ready;
  older.resolve();
  await vi.advanceTimersByTimeAsync(20);
  expect(sent.map(tracksOf)).toEqual([[2]]);
  expect(sync.hasPendingForTrack("one")).toBe(false);

  state.isPlaying = true;
  sent = [];
  // Four changes for three tracks: the second one for track 1 takes the place of the first, so the
  // batch holds 1, 2, 3 and not a fourth command.
  for (const id of [1, 2, 3, 1]) sync.sync(`track ${id}`, change(id));
  sync.sync("gone", change(4));
  sync.cancelTrack("gone");
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(16);
  expect(sent.map(tracksOf)).toEqual([[1, 2, 3]]);

  // The load can't have ended when the flush runs in the same turn, so this change is dropped,
  // while that of "one" needs no samples and goes out. The 20 ms afterwards show that the finished
  // load doesn't send it after all.
  sync.sync("late", change(5, { loadSamples: async () => {} }));
  sync.sync("one", change(1));
  sync.clearAndFlush();
  await vi.advanceTimersByTimeAsync(20);
  expect(sent.map(tracksOf)).toEqual([[1, 2, 3], [1]]);
});

it("starts a note once its samples are there, if its key is still down", async () => {
  const state = new BridgeState();
  state.wiredTracks.upsert({ trackId: "one", engineTrackId: 7, presetId: "Sine Wave", isSynthetic: true } as never);
  let load = Promise.withResolvers<readonly string[]>();
  let missing: string[] = [];
  const onSynthSampleNoteOnBlocked = vi.fn();
  const synthSampleBuffers = new SynthSampleBufferRegistry();
  vi.spyOn(synthSampleBuffers, "getMissingSampleIdsFromPatch").mockImplementation(() => missing);
  const sampleSession = {
    synthSampleBuffers,
    // Reads load at the time of the call, so assigning a new promise to it changes what the next
    // strike waits for.
    ensureBuffersForPatch: () => load.promise,
    canDispatchSynthNoteOn: ({ length }: readonly string[]) => length === 0,
  };
  const options = { onSynthSampleNoteOnBlocked };
  const voices = new SynthVoiceSession(partsWith({ commandBatch, options, sampleSession, state }));
  const note = { trackId: "one", pitch: 69 };
  const strike = () => voices.sendNoteOn({ ...note, velocity: 127, voiceScope: "monitor" });
  // Advancing by nothing lets settled promises run their callbacks without letting time pass.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  strike();
  voices.sendNoteOff(note);
  load.resolve([]);
  await settle();
  expect(sent).toEqual([]);

  // Two strikes without a release between them give a single note-on, and the release must name
  // that same voice.
  strike();
  strike();
  await settle();
  voices.sendNoteOff({ ...note, timeSeconds: 2 });
  // Pitch 69 is the A at 440 Hz, and the full velocity of 127 becomes 1.
  const layer = { trackId: 7, voiceId: 2, voiceScope: "monitor", frequencyHz: 440, velocity: 1 };
  expect(sent).toMatchObject([
    [{ type: "synth_note_on", layer }],
    [{ type: "synth_note_off", trackId: 7, voiceId: 2, voiceScope: "monitor", timeSeconds: 2 }],
  ]);

  // The load still ends with an empty list here. What blocks the note is the registry, which names
  // "lost" as missing, and that name is what the callback gets.
  missing = ["lost"];
  strike();
  await settle();
  expect(onSynthSampleNoteOnBlocked).toHaveBeenCalledWith({
    trackId: "one",
    missingSampleIds: ["lost"],
    voiceScope: "monitor",
  });
  missing = [];
  load = Promise.withResolvers();
  load.reject(new Error("no host"));
  strike();
  await settle();
  expect(voices.trackedCount).toBe(0);

  // A key that goes up when its track is gone is no longer held.
  load = Promise.withResolvers();
  strike();
  // The key counts as held from the strike on, though its samples never arrive and no note has
  // begun.
  expect(voices.hasLiveMonitorInput()).toBe(true);
  state.wiredTracks.routings = [];
  voices.sendNoteOff(note);
  expect(voices.hasLiveMonitorInput()).toBe(false);
});

function startSampleSession(song = projectState([])) {
  const client = new SidecarClient();
  const unregister = vi.spyOn(client, "unregisterSampleAsset");
  onTestFinished(composeStoreSlices(sessionSlice).bind());
  // Has to come before a test asks for a register handler, which takes the project id once, when
  // it is created.
  sessionStore.setState({ projectId: "song" });
  const options = { resolveSamplePath: async () => null, readProjectState: () => song };
  const readiness = { reportCommandBatchFailure: vi.fn() };
  const session = new SidecarSynthSampleSession(partsWith({ client, options, readiness, state: new BridgeState() }));
  return { client, session, unregister };
}

/**
 * An instrument's file isn't noted among the recordings, so it is never given up to make room.
 */
const registration = (assetId: string): SampleRegistration => ({
  assetId,
  absolutePath: "/a.wav",
  format: "wav",
  bufferId: 1,
  usage: "instrument",
  loopStartFrame: null,
  loopEndFrame: null,
});

it("undoes what comes too late, unless the new session needs it as well", async () => {
  const { session, unregister } = startSampleSession();
  const register = session.createRegisterSampleAssetHandler();
  // Each call runs up to its first wait at once, so both have passed the session check and asked
  // for their sample before the new session begins.
  const late = [register(registration("a")), register(registration("b"))];
  session.beginNewSession();
  // Asked for before the late answers are handled, "b" is already among the new session's
  // requests. The old call therefore reports stale but leaves "b" with the host, and only "a" is
  // unregistered.
  const again = session.createRegisterSampleAssetHandler()(registration("b"));
  const stale = { ok: false, error: { message: "stale sidecar sample session" } };
  expect(await Promise.all(late)).toMatchObject([stale, stale]);
  expect(await again).toMatchObject({ ok: true });
  expect(unregister.mock.calls).toEqual([["a"]]);
  expect(await register(registration("c"))).toMatchObject(stale);

  // Neither id is registered by now, so the host isn't asked again; the one asset that still
  // counts is "b".
  await session.unregisterAssets(["a", "unknown"]);
  expect(session.registeredAssetCount).toBe(1);
  await session.unregisterSessionAssets();
  expect(unregister.mock.calls).toEqual([["a"], ["b"]]);
});

it("makes room for new takes and for instruments by releasing deleted takes", async () => {
  const ids = [1, 2, 3].map((take) => uuid("d", take));
  const [played, deleted, oscillators] = ids as [string, string, string];
  const clip = testAudioClip(1, {}, { asset: { ...testAsset, assetId: played } });
  const { client, session, unregister } = startSampleSession(
    projectState([testTrack(1, { trackKind: "audio" })], [clip]),
  );
  const held = new Set<string>();
  // Acts as a host with three places, in which a sample that is already held can be registered
  // again even when all are taken.
  const hold = (assetId: string) => {
    const isHeld = held.size < 3 || held.has(assetId);
    if (isHeld) held.add(assetId);
    return isHeld;
  };
  const error = { code: "sample_buffer_capacity", message: "full", recoverable: true } as const;
  const full = { ok: false, error } as const;
  const registerProjectSampleAsset = async ({ assetId }: { assetId: string }) =>
    hold(`project-audio-${assetId}`) ? { ok: true } : full;
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { registerProjectSampleAsset } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const answer = client.registerSampleAsset.bind(client);
  vi.spyOn(client, "registerSampleAsset").mockImplementation(async (sample) =>
    hold(sample.assetId) ? answer(sample) : full,
  );
  unregister.mockImplementation(async (assetId) => {
    held.delete(assetId);
    return { ok: true } as never;
  });

  const register = session.createRegisterSampleAssetHandler();
  const recording = (assetId: string, usage: "clip" | "instrument") =>
    projectAssetRegistration({ asset: { ...testAsset, assetId }, bufferId: 1 }, usage);
  await register(recording(played, "clip"));
  await register(recording(deleted, "clip"));
  await register(recording(oscillators, "instrument"));
  // Playing it from a clip as well mustn't make it releasable: it is registered already, so it
  // isn't added to the recordings. No clip of the song uses it, and it would otherwise be released
  // as a deleted take.
  await register(recording(oscillators, "clip"));
  expect(held.size).toBe(3);
  // Both find no room, and there is some for one.
  const results = await Promise.all([register(registration("piano")), register(registration("strings"))]);
  // Both are refused at first, and releasing the one deleted take leaves two of three places
  // taken. Both then ask once more: "piano" gets the free place, and "strings" is refused again
  // without a third try.
  expect(results).toMatchObject([{ ok: true }, { ok: false, error: { code: error.code } }]);
  expect([...held]).toEqual([`project-audio-${played}`, `project-audio-${oscillators}`, "piano"]);
});

// The first sample is lost by its kind alone, without a look at the store, and so needs no remote
// state. The other two are both missing locally; the remote state decides whether they may still
// come.
it.each<[string, SynthSampleReference, string, string?]>([
  ["lost", { kind: "unavailableLegacy", legacySampleId: "lost" }, "unavailable"],
  ["deleted", { kind: "projectAsset", asset: PROJECT_SAMPLE }, "unavailable", "local_only"],
  ["still downloaded", { kind: "projectAsset", asset: PROJECT_SAMPLE }, "loading", "available"],
])("says that a plan has to do without a sample that is %s", async (_case, sampleRef, reason, remoteState) => {
  const invoke = async () => ({ ok: true, data: { localState: "missing", remoteState } });
  const audioSidecar = { registerProjectSampleAsset: async () => ({ ok: false }) };
  vi.stubGlobal("corvaneDesktop", { audioSidecar, localProject: { invoke, on: () => () => {} } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { session } = startSampleSession();
  const oscA = { ...PATCH.oscA, enabled: true, source: { mode: "sample", sampleRef } };
  const track = { presetId: "Sine Wave", isAudioTrack: false, instrumentSource: { synthPatch: { ...PATCH, oscA } } };
  const snapshot = {
    trackIds: ["one", "plain"],
    tracksById: { one: track, plain: { ...track, instrumentSource: {} } },
  };
  const onUnavailable = vi.fn();
  const buffers = await session.resolvePlanSampleBufferIds(snapshot as never, onUnavailable);
  // A track whose samples have no buffers keeps an empty entry, whereas "plain", whose patch
  // refers to no samples, has none and isn't reported.
  expect([...buffers]).toEqual([["one", {}]]);
  expect(onUnavailable.mock.calls).toEqual([["one", [synthSampleBufferKey(sampleRef, "song")], reason]]);
});

it("waits for the host's samples only as long as it makes sense", async () => {
  const { client, session } = startSampleSession();
  const ask = vi.spyOn(client, "requestDiagnostics");
  const error = vi.spyOn(pageLogger, "error").mockImplementation(() => {});
  expect(await session.waitForSampleBuffers(0)).toBe(true);
  expect(ask).not.toHaveBeenCalled();
  // With a poll every 50 ms, the wait gives up once 200 ms have passed; advancing by 300 leaves
  // some slack.
  const timedOut = session.waitForSampleBuffers(1, 200);
  await vi.advanceTimersByTimeAsync(300);
  expect(await timedOut).toBe(false);
  expect(error).toHaveBeenCalledOnce();
  const replaced = session.waitForSampleBuffers(1);
  // The wait has already noted the older session, so it ends after one poll instead of the default
  // 8 seconds, and without logging a second error.
  session.beginNewSession();
  await vi.advanceTimersByTimeAsync(50);
  expect(await replaced).toBe(false);
  expect(error).toHaveBeenCalledOnce();
});

/*
 * Exercises how tracks are numbered, synced, wired and removed, with the bridge's real parts on a
 * mock transport or, where sound matters, on a native host. startTracks builds the parts around a
 * small project object that the tests change as they go, and records each command before it is
 * passed on. Calling routingsOf or numbersOf also makes the given tracks the project's current
 * ones, so the order of these calls is part of each scenario. Sound is judged by the peak and the
 * voice and sample counts in the host's diagnostics.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type AudioEngineCommand, RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { MockSidecarTransport, type SidecarClient, type SidecarTransport } from "../../host/index.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { fetchInstalledSampleShape } from "../../library/index.ts";
import type { PlaybackTrackRecord, TrackPlaybackParams } from "../../plans/index.ts";
import { ExportRoutingBuilder } from "../../plans/offline/exportRoutingBuilder.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import { wavFile } from "../../plans/testing/wavFile.ts";
import { instrumentOf } from "../../sampler/testing/instrument.ts";
import { BridgeParts } from "../bridgeParts.ts";
import type { TrackSyncRequest } from "../playbackBridge.ts";
import { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { AUDITION_TRACK_ID } from "./engineTrackIds.ts";
import { withLiveParameters } from "./liveParameters.ts";
import { isSidecarRoutedSamplerTrack } from "./trackWirePrep.ts";

// Only these two functions are replaced, and everything else in the library stays real. Vitest
// moves this call above the imports, so the modules under test get the replacements too.
vi.mock("../../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

afterEach(() => vi.restoreAllMocks());

/** The bridge's parts, on a host that is ready. */
async function startTracks(transport: SidecarTransport = new MockSidecarTransport(), samplePath = "/sample.wav") {
  onTestFinished(composeStoreSlices(sessionSlice).bind());
  // Read anew at each call of readProjectState and heldTrackIds, so a test can delete a track or
  // press a key by changing this object.
  const project = { trackIds: [] as string[], held: new Set<string>() };
  const failures: string[] = [];
  const parts = new BridgeParts(
    {
      transport,
      resolveSamplePath: async () => samplePath,
      // Without a project id, no live parameters are laid over the requests. The tests then see
      // just the values that they pass in.
      readDesiredRuntime: () => ({ projectId: null, trackParams: () => null, masterVolumeDb: 0, tempoBpm: null }),
      readProjectState: () => projectState(project.trackIds.map((id) => ({ ...testTrack(1), id }))),
      // Collected rather than thrown, so that a test can check at its end that there were none.
      onFatalError: ({ message }) => void failures.push(message),
    },
    new ExportRoutingBuilder(),
  );
  const { client, monitorInput, readiness, state, trackSync } = parts;
  // Stands in for keys that are really held. Tests replace the set, so the getter has to look it
  // up each time.
  vi.spyOn(monitorInput, "heldTrackIds", "get").mockImplementation(() => project.held);
  expect(await readiness.waitForProcessorRunning()).toBe(true);
  /** All that the engine was told. */
  const commands: AudioEngineCommand[] = [];
  // Bound before the spy is set, as the spy would otherwise call itself without end.
  const send = client.commandBatch.bind(client);
  vi.spyOn(client, "commandBatch").mockImplementation((batch, options) => {
    // Recorded before sending, so a batch that the host refuses is in the list as well.
    commands.push(...batch.commands);
    return send(batch, options);
  });
  const player = new MultiTrackPlayer();

  /** Of a project that has these tracks. */
  const routingsOf = (tracks: Readonly<Record<string, Partial<PlaybackTrackRecord>>>) => {
    // This changes the project as a side effect: a track that is left out here counts as deleted
    // from now on.
    project.trackIds = Object.keys(tracks);
    const tracksById = tracks as Readonly<Record<string, PlaybackTrackRecord>>;
    return trackSync.buildRoutings({ ...project, tracksById, effectsByTrack: {}, instrumentsByTrack: {} });
  };
  // Calls routingsOf, and so changes the project too.
  const numbersOf = (tracks: Parameters<typeof routingsOf>[0]) =>
    Object.fromEntries(routingsOf(tracks).map(({ trackId, engineTrackId }) => [trackId, engineTrackId]));
  return { ...parts, state, player, project, failures, commands, routingsOf, numbersOf };
}

/**
 * Reads the latest report only. To get a fresh value, a test has to request diagnostics first.
 */
const peakOf = (client: SidecarClient) => client.getLatestDiagnostics()?.peakOutput ?? 0;

it("numbers the tracks, and gives a deleted one's number away once the engine has let go of it", async () => {
  const { trackSync, routingsOf, numbersOf } = await startTracks();
  // Given as b, a, c, the tracks are numbered 1 to 3 in the order of their ids. The audio track
  // loses its preset name to "Audio" and isn't a synthesizer, whatever its record says.
  const routings = routingsOf({ b: {}, a: {}, c: { isAudioTrack: true, presetId: "Sine Wave" } });
  expect(routings).toMatchObject([
    { trackId: "a", engineTrackId: 1, presetId: "Sine Wave", isSynthetic: true },
    { trackId: "b", engineTrackId: 2 },
    { trackId: "c", engineTrackId: 3, presetId: "Audio", isSynthetic: false, isAudioTrack: true },
  ]);
  await trackSync.syncProjectTracks({ routings });
  // With b gone and aa new, aa gets 4 and not the 2 of b, because the engine still has b until the
  // next sync.
  const next = { a: {}, aa: {}, c: {} };
  expect(numbersOf(next)).toEqual({ a: 1, aa: 4, c: 3 });
  await trackSync.syncProjectTracks({ routings: routingsOf(next), resetEngine: false });
  // The sync has removed b, so the lowest free number is 2 again, and d gets it.
  expect(numbersOf({ ...next, d: {} })).toEqual({ a: 1, aa: 4, c: 3, d: 2 });
});

it("leaves out the tracks that the engine has no room for, and says so once", async () => {
  const warn = vi.spyOn(pageLogger, "warn").mockImplementation(() => {});
  const { trackSync, routingsOf, numbersOf } = await startTracks();
  // Padded to three digits, so that the order of the ids as text is also their order as numbers
  // and "253" comes last.
  const names = Array.from({ length: 253 }, (_, index) => String(index + 1).padStart(3, "0"));
  const tracks = Object.fromEntries(names.map((name) => [name, { name: `Track ${name}` }]));
  await trackSync.syncProjectTracks({ routings: routingsOf(tracks) });
  expect(numbersOf(tracks)).toMatchObject({ "001": 1, "252": 252 });
  expect(numbersOf(tracks)).not.toHaveProperty("253");
  // The routings have been built three times by now, yet there is a single warning.
  expect(warn.mock.calls).toEqual([[expect.stringContaining('"Track 253" is left out')]]);
  // Also when the engine still has the one that went.
  const { "007": _, ...others } = tracks;
  // All 252 numbers were taken, so the newcomer gets the 7 of the track that has just gone.
  expect(numbersOf(others)).toMatchObject({ "253": 7 });
});

it("takes away what the project no longer has, but never a track on which a key is held", async () => {
  const { trackSync, routingsOf, commands, project, state } = await startTracks();
  const routings = routingsOf({ a: {}, b: {}, c: {} });
  await trackSync.syncProjectTracks({ routings, masterGain: 0.5 });
  const heardOf = async (request: TrackSyncRequest) => {
    // Emptied in place, since the spy keeps pushing into this same array.
    commands.length = 0;
    expect(await trackSync.syncProjectTracks(request)).toBe(true);
    return commands.filter(({ type }) => type === "remove_track" || type === "set_master");
  };
  const request = { routings: [routings[0]!], resetEngine: false, masterGain: 0.6, muteOutput: true };
  // The tracks a, b and c have the numbers 1, 2 and 3, and the request names only a. The held key
  // keeps b, so just number 3 is removed. The master also stays at 0.6 despite muteOutput, or the
  // key would not be heard.
  project.held = new Set(["b"]);
  expect(await heardOf(request)).toEqual([
    { type: "set_master", gain: 0.6, rampMs: 10 },
    { type: "remove_track", trackId: 3 },
  ]);
  expect(state.wiredTracks.routings.map(({ trackId }) => trackId)).toEqual(["a", "b"]);
  // With the key released, b goes as well and the output is muted.
  project.held = new Set();
  expect(await heardOf(request)).toEqual([
    { type: "set_master", gain: 0, rampMs: 10 },
    { type: "remove_track", trackId: 2 },
  ]);
  // The muting changes only what the engine is told. The gain that was asked for is kept in the
  // state.
  expect(state.masterGain).toBe(0.6);
});

it("takes away a deleted track that only a plan has brought, whose solo would silence the song", async () => {
  const { trackSync, routingsOf, numbersOf, commands } = await startTracks();
  const song = routingsOf({ a: {} });
  await trackSync.syncProjectTracks({ routings: song });
  // No sync ever names the copy: it gets number 2 and reaches the engine by way of the plan's
  // tracks alone.
  trackSync.removeDeletedTracks({ tracks: routingsOf({ a: {}, copy: { solo: true } }) });
  // One that takes its place would get the solo along with its number.
  expect(numbersOf({ a: {}, other: {} })).toEqual({ a: 1, other: 3 });
  commands.length = 0;
  // Called only for its effect on the project, from which the copy and the other track are now
  // gone.
  routingsOf({ a: {} });
  trackSync.removeDeletedTracks({ tracks: song });
  // The second call must not lead to a second removal.
  trackSync.removeDeletedTracks({ tracks: song });
  // The removal is sent without anything to await here, hence the polling.
  await vi.waitFor(() => expect(commands).toEqual([{ type: "remove_track", trackId: 2 }]));
});

it("takes away a deleted track that has got a number which another one had before the project was opened again", async () => {
  const { trackSync, planFollowUp, engineTrackIds, routingsOf, commands } = await startTracks();
  // First round: a has 1 and b has 2.
  trackSync.removeDeletedTracks({ tracks: routingsOf({ a: {}, b: {} }) });
  // Both memories are emptied, as when a project is opened again. The numbering then starts over,
  // with a as 1, another as 2 and b as 3.
  planFollowUp.clear();
  engineTrackIds.clear();
  const song = routingsOf({ a: {}, another: { solo: true }, b: {} });
  trackSync.removeDeletedTracks({ tracks: song.slice(0, 2) });
  // Now another is deleted while b remains. Number 2 has to go, although it once belonged to b,
  // which the project still has.
  routingsOf({ a: {}, b: {} });
  trackSync.removeDeletedTracks({ tracks: song.slice(0, 1) });
  await vi.waitFor(() => expect(commands).toContainEqual({ type: "remove_track", trackId: 2 }));
});

it("wires no deleted track again for a hand on another one, which its solo would silence", async () => {
  const { wirePrep, player, commands, project } = await startTracks();
  project.trackIds = ["hand", "other"];
  // The player remembers a mix for both tracks, but the project has only "other". The soloed one
  // is the leftover of a deleted track.
  for (const trackId of ["gone", "other"]) player.setMix(trackId, { solo: trackId === "gone" });
  const sound = { presetId: "Sine Wave", effects: {}, tempoBpm: 120, masterGain: 1, muteOutput: false };
  const request = { player, trackId: "hand", notesByTrack: {}, ...sound };
  expect(await wirePrep.prepareMonitorSamplerTrack(request)).toEqual({ ok: true });
  const mixes = commands.flatMap((command) => (command.type === "upsert_track" ? command.track.solo : []));
  // One entry each for the hand's track and the other one. Had the deleted track been wired, a
  // true would be among them.
  expect(mixes).toEqual([false, false]);
});

it("lets a control that was turned during a preparation have its way", async () => {
  const { routingsOf } = await startTracks();
  const routings = routingsOf({ a: { volume: 0.2 }, b: { volume: 0.3 } });
  const live = { volume: 0.7, pan: 1, muted: true, solo: false, effects: {} } as TrackPlaybackParams;
  // Only a has live values. For b the answer is null, so its routing keeps the gain of 0.3.
  const trackParams = (trackId: string) => (trackId === "a" ? live : null);
  const desired = { projectId: "song", trackParams, masterVolumeDb: 0 };
  expect(withLiveParameters({ routings }, desired)).toMatchObject({
    masterGain: 1,
    routings: [{ gain: 0.7, pan: 1, mute: true }, { gain: 0.3 }],
  });
  // A master gain that the request names wins over the live one, which at 0 dB would be 1.
  expect(withLiveParameters({ routings, masterGain: 0.5 }, desired).masterGain).toBe(0.5);
  // Without a project there is nothing live to apply, and the request comes back as it was.
  expect(withLiveParameters({ routings }, { ...desired, projectId: null })).toEqual({ routings });
});

it("gives up a wiring for a newer one", async () => {
  const { wirePrep, player, routingsOf } = await startTracks();
  const request = { player, routings: routingsOf({ a: {} }), notesByTrack: {}, fullPreloadTrackIds: [] };
  // Not awaited, so that both wirings are under way at once and the second one begins its session
  // while the first still waits.
  const older = wirePrep.wireTracksForPlayback(request);
  const newer = wirePrep.wireTracksForPlayback(request);
  const reason = "Native audio session was replaced during preparation";
  expect(await Promise.all([older, newer])).toEqual([{ ok: false, reason }, { ok: true }]);
});

it("lets a preset be heard while a track has the solo", async () => {
  const { client, trackSync, wirePrep, player, routingsOf, voices, failures } = await startTracks(
    new NativeHostTransport(),
  );
  // Track a has the solo, so the engine silences b, but the audition must still come through.
  await trackSync.syncProjectTracks({ routings: routingsOf({ a: { solo: true }, b: {} }) });
  const audition = { player, trackId: AUDITION_TRACK_ID, presetId: "Sine Wave" };
  expect(await wirePrep.prepareAuditionTrack(audition)).toBe(true);
  // A track that is prepared for playing by hand takes all that the player knows along.
  const monitored = { player, trackId: "b", presetId: "Sine Wave", effects: {}, tempoBpm: 120, notesByTrack: {} };
  // The solo of a has to survive this sync, which is checked below by b staying silent.
  const result = await wirePrep.prepareMonitorSamplerTrack({ ...monitored, masterGain: 0.9, muteOutput: false });
  expect(result).toEqual({ ok: true });

  const strike = (trackId: string) => voices.sendNoteOn({ trackId, pitch: 60, velocity: 100, voiceScope: "monitor" });
  strike("b");
  // Waits until the voice of b really sounds in the engine. Otherwise the low peak below could
  // just mean that the note had not begun.
  await vi.waitFor(async () => {
    await client.requestDiagnostics();
    expect(client.getLatestDiagnostics()?.activeSynthVoiceCount).toBe(1);
  });
  expect(peakOf(client)).toBeLessThan(0.001);
  // Struck only after the silence of b was measured, as its sound would raise the peak.
  strike(AUDITION_TRACK_ID);
  await vi.waitFor(async () => {
    await client.requestDiagnostics();
    expect(peakOf(client)).toBeGreaterThan(0.01);
  });
  expect(failures).toEqual([]);
});

it("has the host play a sampler, whose samples come back when the tracks are wired anew", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tracks-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const samplePath = join(folder, "sample.wav");
  // A real file of one second, 48,000 frames at 48,000 per second, because the native host has to
  // load it. At half of full scale, the sine lies far above the 0.01 that is expected below.
  writeFileSync(
    samplePath,
    wavFile(
      Float32Array.from({ length: 48_000 }, (_, frame) => 0.5 * Math.sin(frame / 20)),
      48_000,
    ),
  );
  // Set before startTracks, so that the variable is in place when the host starts.
  vi.stubEnv(RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV, folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The same length and rate as in the file written above.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  await instrumentOf([{ keyLow: 0, keyHigh: 127 }]);

  const { client, trackSync, wirePrep, player, ...tracks } = await startTracks(new NativeHostTransport(), samplePath);
  const routings = tracks.routingsOf({ a: { presetId: "Test:default" } });
  const request = { player, routings, notesByTrack: { a: [] }, fullPreloadTrackIds: ["a"] };
  // The second round is the point: the new session gives up the sample of the first. The count
  // must be 1 again, neither 0 nor 2.
  for (const _ of [1, 2]) {
    expect(await trackSync.syncProjectTracks({ routings, masterGain: 0.9 })).toBe(true);
    expect(await wirePrep.wireTracksForPlayback(request)).toEqual({ ok: true });
    expect(client.getLatestDiagnostics()?.sampleBufferCount).toBe(1);
  }
  expect(isSidecarRoutedSamplerTrack(player, routings[0]!)).toBe(true);
  // Being routed isn't enough: the sampler must be on the number that the routing names.
  expect(isSidecarRoutedSamplerTrack(player, { trackId: "a", engineTrackId: 9 })).toBe(false);
  tracks.monitorInput.noteOn("a", 60, 127);
  await vi.waitFor(async () => {
    await client.requestDiagnostics();
    expect(peakOf(client)).toBeGreaterThan(0.01);
  });
  // Passes without any notes, since the sample is still registered and the host still holds it.
  expect(await wirePrep.refreshNoteBuffersForPlayback(player, {}, { fullPreloadTrackIds: ["a"] })).toBe(true);
  expect(tracks.failures).toEqual([]);

  // Tracks that come later are played as well, and the others play on meanwhile.
  const { generation } = tracks.sampleSession;
  const more = tracks.routingsOf({ a: { presetId: "Test:default" }, b: { presetId: "Test:default" }, c: {} });
  await trackSync.syncProjectTracks({ routings: more, resetEngine: false });
  // Both b and c are named, but c is still a synthesizer. It is prepared and not routed, hence the
  // false below.
  const changed = { ...request, routings: more, trackIds: ["b", "c"] };
  expect(await wirePrep.wireChangedTracksForPlayback(changed)).toEqual({ ok: true });
  // Now c gets a sampler after the wiring, while its stored routing still describes a synthesizer.
  // Only routeUnroutedSamplerTracks catches this.
  await player.prepareTrack("c", "Test:default");
  const areRouted = () => more.map((routing) => isSidecarRoutedSamplerTrack(player, routing));
  expect(areRouted()).toEqual([true, true, false]);
  wirePrep.routeUnroutedSamplerTracks(player);
  expect(areRouted()).toEqual([true, true, true]);
  // An unchanged generation shows that no new session was begun, which would have taken the
  // samples from track a.
  expect(tracks.sampleSession.generation).toBe(generation);
  expect(tracks.failures).toEqual([]);

  // With no track left, no instrument uses the sample. The player isn't playing, so the collection
  // goes ahead, and the host's count drops to 0 some time later.
  player.retainOnlyTracks([]);
  wirePrep.collectUnusedSampleAssets(player);
  await vi.waitFor(async () => {
    await client.requestDiagnostics();
    expect(client.getLatestDiagnostics()?.sampleBufferCount).toBe(0);
  });
});

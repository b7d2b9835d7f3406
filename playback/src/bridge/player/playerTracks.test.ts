/*
 * Checks how tracks get, share, replace and lose their instruments, and what the engine hears of
 * changes. The first three tests drive PlayerTracks alone; the others go through MultiTrackPlayer
 * with a fake bridge that records calls. Loading is replaced by promises that a test settles by
 * hand, so it chooses the order in which loads end.
 */
import type { InstrumentOfTrack } from "@corvane/page/appState";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { instrumentInstallService } from "../../library/index.ts";
import { MultisampledInstrument } from "../../sampler/index.ts";
import { MultiTrackPlayer } from "./multiTrackPlayer.ts";
import { PlayerTracks } from "./playerTracks.ts";
import { fakeBridge } from "./testing/fakeBridge.ts";

/** Lets the test say how each instrument's loading ends, the first one first. */
let loads: PromiseWithResolvers<void>[];
let dispose: ReturnType<typeof vi.spyOn>;

beforeEach(() => {
  loads = [];
  // Only watched, not replaced: the real dispose still runs.
  dispose = vi.spyOn(MultisampledInstrument.prototype, "dispose");
  vi.spyOn(MultisampledInstrument.prototype, "load").mockImplementation(() => {
    const load = Promise.withResolvers<void>();
    loads.push(load);
    return load.promise;
  });
});
afterEach(() => vi.restoreAllMocks());

it("keeps what a mixer says within bounds, also for a track that is new", () => {
  const tracks = new PlayerTracks();
  // Naming an unknown track creates it with the default preset, which a synthesizer plays.
  tracks.setMix("one", { volume: 1.4, pan: -3 });
  expect(tracks.getTrackState("one")).toMatchObject({
    presetId: "Sine Wave",
    engineSynthetic: true,
    volume: 1,
    pan: -1,
  });
  // NaN falls back to 0, the middle, and the volume, which isn't named here, keeps its 1.
  tracks.setMix("one", { pan: Number.NaN, muted: true });
  expect(tracks.getTrackState("one")).toMatchObject({ volume: 1, pan: 0, muted: true });
});

it("loads an instrument once for all who ask, and tells of a failure if any of them wants to know", async () => {
  const onInstrumentLoadFailure = vi.fn();
  const tracks = new PlayerTracks({ onInstrumentLoadFailure });
  // Not awaited, so that the second call finds this load still running. Both names normalize to
  // the same preset, and the second call, which wants to know of a failure, turns the notice on
  // for the shared load.
  const quiet = tracks.prepareTrack("one", "Piano", { notifyLoadFailure: false });
  const loud = tracks.prepareTrack("one", "Piano:default");
  expect(loads).toHaveLength(1);
  const error = Object.assign(new Error("gone"), { attemptCount: 3 });
  loads[0]!.reject(error);
  // Both resolve although the load failed; the error goes to the listener alone.
  await Promise.all([quiet, loud]);
  const failure = { trackId: "one", presetId: "Piano:default", instrumentId: "Piano", attemptCount: 3, error };
  expect(onInstrumentLoadFailure.mock.calls).toEqual([[failure]]);

  // The failed load left the track without a node, so preparing it again starts a second one. As
  // the instrument is being installed, this failure isn't told and the count stays at one.
  vi.spyOn(instrumentInstallService, "getStatus").mockReturnValue("installing");
  const again = tracks.prepareTrack("one", "Piano");
  loads[1]!.reject(error);
  await again;
  expect(onInstrumentLoadFailure).toHaveBeenCalledOnce();
});

it("leaves a track with the instrument that was chosen last, played by the host", async () => {
  const onInstrumentReplaced = vi.fn();
  const tracks = new PlayerTracks({ onInstrumentReplaced });
  const routing = { engineTrackId: 3 } as Parameters<PlayerTracks["configureSidecarSamplerTrack"]>[1];
  // Given before the track has an instrument: the routing is kept and handed to each sampler that
  // starts to load.
  tracks.configureSidecarSamplerTrack("one", routing);
  const first = tracks.applyDeviceRuntime("one", { presetId: "Piano" });
  const second = tracks.applyDeviceRuntime("one", { presetId: "Violin" });
  // A routed track is listed only once its sampler has loaded, and both are still pending.
  expect(tracks.getSidecarSamplerTrackIds()).toEqual([]);
  // The later choice finishes first. Piano's load ends after it was replaced, and must not put its
  // node in Violin's place.
  loads[1]!.resolve();
  expect(await second).toBe(true);
  loads[0]!.resolve();
  await first;
  const { node } = tracks.getTrackState("one")!;
  expect(node).toMatchObject({ instrumentId: "Violin", routing: { engineTrackId: 3 } });
  // That one is Piano, disposed when Violin took its place during loading.
  expect(dispose).toHaveBeenCalledOnce();
  expect(onInstrumentReplaced).toHaveBeenCalledWith("one");
  expect(tracks.getSidecarSamplerTrackIds()).toEqual(["one"]);
  // The same preset with another tone needs no load, so this ends with false, yet the new tone is
  // kept.
  expect(await tracks.applyDeviceRuntime("one", { presetId: "Violin", instrumentSource: { tone: 0.2 } })).toBe(false);
  expect(tracks.getTrackState("one")!.instrumentSource.tone).toBe(0.2);

  // A synthesizer has nothing to load, so this ends without a promise being settled.
  expect(await tracks.setTrackInstrument("one", "Saw Wave")).toBe(true);
  expect(tracks.getTrackState("one")).toMatchObject({ node: null, engineSynthetic: true });
  tracks.retainOnlyTracks([]);
  expect(tracks.states.size).toBe(0);
});

it("lets the engine know what a hand does, once", () => {
  const player = new MultiTrackPlayer();
  const { bridge, calls } = fakeBridge();
  player.attachBridge(bridge);
  player.applyMixerRuntime("one", { volume: 0.5, pan: 0, muted: false, solo: false });
  player.setTrackInstrumentSource("one", { levelDb: -3 });
  // The same source again changes nothing, so syncSynthPatch is expected once.
  player.setTrackInstrumentSource("one", { levelDb: -3 });
  // -99 dB reaches the engine as a gain of 0, and 3 dB as 1, the top. The last argument is 0 while
  // stopped and 10 while playing.
  player.setMasterVolumeDb(-99);
  vi.spyOn(player, "isPlaying", "get").mockReturnValue(true);
  player.setMasterVolumeDb(3);
  expect(calls).toEqual([
    ["syncTrackMixerFromPlayer", "one"],
    ["syncSynthPatch", "one"],
    ["setMasterGain", 0, 0],
    ["setMasterGain", 1, 10],
  ]);
});

it("lets the plan that plays follow a sampler's own samples and dynamics, which the engine has only from there", async () => {
  const player = new MultiTrackPlayer();
  const { bridge, callsOf } = fakeBridge();
  player.attachBridge(bridge);
  const ready = player.prepareTrack("one", "ElectronicDrumsKit");
  loads[0]!.resolve();
  await ready;
  const asset = { assetId: "kick", contentHash: "1", byteLength: 1, mediaType: "audio/wav" };
  const drumPads = { 36: { asset, label: "Kick" } };
  const play = (instrumentSource: InstrumentOfTrack["instrumentSource"]) =>
    player.applyDeviceRuntime("one", { presetId: "ElectronicDrumsKit", deviceKind: "drums", instrumentSource });
  await play({ drumPads });
  // The pads are new, but nothing plays, so no audio is requested.
  expect(callsOf("requestPlaybackAudio")).toEqual([]);

  vi.spyOn(player, "isPlaying", "get").mockReturnValue(true);
  // The pads are the same and only the level differs, which calls for no new audio even during
  // play.
  await play({ drumPads, levelDb: -3 });
  expect(callsOf("requestPlaybackAudio")).toEqual([]);
  // The first source takes the pads away and the second changes the dynamics; each asks for audio
  // once.
  for (const source of [{}, { dynamics: 0.2 }]) await play(source);
  expect(callsOf("requestPlaybackAudio")).toHaveLength(2);
});

it("lets the engine know what is turned at a sampler that is still loading", () => {
  const player = new MultiTrackPlayer();
  const { bridge, callsOf } = fakeBridge();
  player.attachBridge(bridge);
  // This load is never settled, so the track's node is still null when the level changes, and the
  // source has to reach the pending sampler.
  void player.prepareTrack("one", "Piano");
  player.setTrackInstrumentSource("one", { levelDb: -3 });
  expect(callsOf("syncSamplerInstrumentSource")).toHaveLength(1);
});

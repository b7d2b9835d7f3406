/*
 * Checks what reaches the engine when keys are held and presets auditioned, using a fake bridge
 * that records its calls. Sampler loading hangs on a promise that the tests settle themselves, so
 * they choose whether a key goes up before or after its instrument is there. Fake timers do the
 * same for the length of an audition's note. Dropped notes are read from the player's counters,
 * since they leave no call behind.
 */
import { getSynthFactoryPreset, SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MultisampledInstrument } from "../../sampler/index.ts";
import { AUDITION_TRACK_ID } from "../tracks/engineTrackIds.ts";
import { auditionPreset } from "./auditionPreset.ts";
import { MultiTrackPlayer } from "./multiTrackPlayer.ts";
import { fakeAudioClock, fakeBridge } from "./testing/fakeBridge.ts";

fakeAudioClock();
let load: PromiseWithResolvers<void>;
let player: MultiTrackPlayer;
let engine: ReturnType<typeof fakeBridge>;

beforeEach(() => {
  load = Promise.withResolvers();
  // The variable is read at the moment of loading, so a test that assigns a new promise affects
  // only the loads that begin afterwards.
  vi.spyOn(MultisampledInstrument.prototype, "load").mockImplementation(() => load.promise);
  player = new MultiTrackPlayer();
  engine = fakeBridge({
    prepareAuditionTrack: async ({ trackId, presetId }) => {
      // Prepares the track in the player itself, as a note is dropped when its track has neither a
      // node nor a synth in the engine.
      await player.prepareTrack(trackId, presetId);
      return true;
    },
  });
  player.attachBridge(engine.bridge);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Leaves out the track id, the second element: a call for track "one" becomes ["noteOn", 60, 90].
 */
const heard = () => engine.callsOf("noteOn", "noteOff").map(([name, , ...values]) => [name, ...values]);

it("sends a key that is held once, and nothing for one that has gone up too soon", async () => {
  await player.monitorNotes.noteOn("one", 60, 90);
  await player.monitorNotes.noteOn("one", 60, 90);
  player.monitorNotes.noteOff("one", 60);
  player.monitorNotes.noteOff("one", 60);
  expect(heard()).toEqual([
    ["noteOn", 60, 90],
    ["noteOff", 60],
  ]);

  // The stroke waits for the audio clock before it is sent, so a release in the same turn finds a
  // note that isn't sent and tells the engine nothing.
  const early = player.monitorNotes.noteOn("one", 62);
  player.monitorNotes.noteOff("one", 62);
  await early;
  const removed = player.monitorNotes.noteOn("one", 64);
  player.removeTrack("one");
  await removed;
  expect(heard()).toHaveLength(2);
  // Both early releases count as drops. The removed track stays away because the stroke looks
  // whether its key is still held before it prepares the track.
  expect([player.counts.monitor_drop_epoch, player.states.size]).toEqual([2, 0]);
});

it("lets held keys sound on with the next instrument, once that is there", async () => {
  await player.monitorNotes.noteOn("one", 60, 90);
  const change = player.setTrackInstrument("one", "Piano");
  // The old note ends at once, before the change is awaited; the new stroke has to wait for the
  // load.
  expect(heard()).toEqual([
    ["noteOn", 60, 90],
    ["noteOff", 60],
  ]);
  await change;
  load.resolve();
  await vi.waitFor(() => expect(heard()).toHaveLength(3));
  expect(player.getTrackState("one")).toMatchObject({ presetId: "Piano:default", node: {} });

  load = Promise.withResolvers();
  load.reject(new Error("gone"));
  // Marks the rejection as handled, since it happens before the player has asked for this load.
  load.promise.catch(() => {});
  await player.setTrackInstrument("one", "Violin");
  await vi.waitFor(() => expect(player.counts.monitor_drop_no_node).toBe(1));
  expect(player.monitorNotes.trackIds).toEqual([]);
});

it("plays a preset's own note, and ends each audition's note alone", async () => {
  vi.useFakeTimers();
  const [first, second] = SYNTH_FACTORY_PRESET_CATALOG;
  const { pitch, velocity, durationMs } = getSynthFactoryPreset(first!.id)!.audition;
  await auditionPreset(player, first!.id);
  expect(heard()).toEqual([["noteOn", pitch, velocity]]);
  await vi.advanceTimersByTimeAsync(durationMs - 10);
  // Begins 10 ms before the first note's timer is due. That timer fires within the next 400 ms but
  // finds another note on the same pitch and leaves it alone, so there are three calls. The second
  // note's own 500 ms then bring the fourth.
  await auditionPreset(player, second!.id, { pitch, durationMs: 500 });
  await vi.advanceTimersByTimeAsync(400);
  expect(heard().map(([name]) => name)).toEqual(["noteOn", "noteOff", "noteOn"]);
  await vi.advanceTimersByTimeAsync(100);
  expect(heard()).toHaveLength(4);

  const overtaken = auditionPreset(player, first!.id);
  // Both begin in the same turn, so the first is overtaken at its first wait and never strikes its
  // key.
  await Promise.all([overtaken, auditionPreset(player, second!.id, { pitch: 40 })]);
  expect(player.monitorNotes.pitchesOf(AUDITION_TRACK_ID)).toEqual([40]);
});

it("begins a sampler's audition once its samples are there", async () => {
  vi.useFakeTimers();
  const samples = Promise.withResolvers<void>();
  vi.spyOn(MultisampledInstrument.prototype, "preloadSidecarSampleAssetsForNotes").mockReturnValue(samples.promise);
  load.resolve();
  const audition = auditionPreset(player, "AcousticDrumKit", { pitch: 40, durationMs: 500 });
  // Twice the note's length: a timer started before the samples came would have run out by now.
  await vi.advanceTimersByTimeAsync(1000);
  expect(heard()).toEqual([]);
  samples.resolve();
  await audition;
  expect(heard()).toEqual([["noteOn", 40, 100]]);
});

it("says why a preset can't be heard", async () => {
  const preset = SYNTH_FACTORY_PRESET_CATALOG[0]!.id;
  const userPreset = crypto.randomUUID();
  await expect(auditionPreset(player, userPreset)).rejects.toThrow(
    /^User preset audition unavailable: missing library/,
  );
  const silent = fakeBridge({ getMissingSynthSampleIds: () => ["kick", "snare"] });
  player.attachBridge(silent.bridge);
  await expect(auditionPreset(player, preset)).rejects.toThrow("samples unavailable: kick, snare");
  player.attachBridge(fakeBridge({ prepareAuditionTrack: async () => false }).bridge);
  await expect(auditionPreset(player, preset)).rejects.toThrow(`Unable to prepare audition for preset "${preset}"`);
  // The bridge still refuses to prepare, yet this resolves, because only synth presets report it.
  await auditionPreset(player, "Piano");
  player.attachBridge(null);
  await expect(auditionPreset(player, preset)).rejects.toThrow("runtime bridge missing");
  // The missing samples were found before the stroke, so that bridge was never asked for a note.
  expect(silent.callsOf("noteOn")).toEqual([]);
});

/*
 * Tests the plan builder from project records to finished tracks, with real snapshots and routing
 * but without real sample files. Most cases go through `build`, which makes a snapshot from
 * tracks, clips and automation lanes and passes further options on. The subjects are how notes are
 * named and grouped, which of them are played, what is reused between builds, what happens when
 * instruments or samples are missing, and where the limits lie. Mocks and the shared sample
 * registry are put back after each test, because cases build on the same track and preset names.
 */
import type { PlaybackPlanTrack, PlaybackSamplerEvent } from "@corvane/agent";
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { fetchInstalledSampleShape } from "../../library/index.ts";
import { sampleBufferRegistry } from "../../sampler/index.ts";
import { instrumentOf, routeToHost } from "../../sampler/testing/instrument.ts";
import { ExportRoutingBuilder } from "../offline/exportRoutingBuilder.ts";
import { buildPlaybackProjectSnapshot } from "../project/buildPlaybackProjectSnapshot.ts";
import { notesAt, playerOf } from "../testing/plannedSong.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import {
  buildPlaybackPlanFromProject,
  type PlaybackPlanBuildInput,
  playbackPlanRevisionId,
} from "./buildPlaybackPlanFromProject.ts";
import type { RoutingRequest } from "./planRouting.ts";
import { shedReleaseEvents } from "./shedReleaseEvents.ts";

// The real library stays in place except for the two functions that would look up installed
// samples. Vitest lifts this call above the imports, so the builder already gets the replaced
// functions.
vi.mock("../../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

const FIRST = uuid("a", 1);
const ALL_KEYS = { keyLow: 0, keyHigh: 127 };

beforeEach(() => {
  // Each sample counts as 48,000 frames at 48,000 a second, so it lasts one second. The test of
  // struck instruments depends on this length.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  for (const level of ["warn", "info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  // The registry belongs to the module and outlives a test, so buffers of one instrument would
  // otherwise still be there for the next.
  sampleBufferRegistry.invalidate();
});

/**
 * `options` is spread last, so a case can replace the routing builder or the fallback notes that
 * are set here.
 */
function build(
  tracks: readonly TrackRecord[],
  clips: readonly ClipRecord[],
  options: Partial<PlaybackPlanBuildInput> = {},
  lanes: readonly AutomationLaneRecord[] = [],
) {
  return buildPlaybackPlanFromProject({
    project: buildPlaybackProjectSnapshot(projectState(tracks, clips, lanes), ownedState()),
    routingBuilder: new ExportRoutingBuilder(),
    notesByTrackFallback: {},
    ...options,
  });
}

const eventsOf = (track: PlaybackPlanTrack | undefined) => (track?.eventLanes ?? []).flatMap(({ events }) => events);
const note = (startBeats: number) => ({ id: `${startBeats}`, pitch: 60, startBeats, durationBeats: 1, velocity: 100 });

// An event id holds pitch, start in millionths of a beat, and an ordinal for notes that coincide.
// It has to stay the same when clips are rearranged, or a running voice couldn't be matched with
// the new plan.
it("names notes by where they sound, whichever clip plays them", async () => {
  const [one, other] = [
    testClip(2, { startBeat: 4, ravoscript: notesAt("1:1") }),
    testClip(1, { startBeat: 0, lengthBeats: 8, ravoscript: notesAt("1:1", "2:1") }),
  ];
  const { plan } = await build([testTrack(1)], [one, other]);
  expect(plan.revisionId).toBe("plan-song-v7");
  expect(playbackPlanRevisionId({ projectId: "my song", audioGeneration: 7 })).toBe("plan-my_song-v7");
  // Both clips sound a C4 at beat 4: one begins there, the other reaches it in its second bar.
  // They are told apart by o0 and o1, and the ordinal doesn't follow the order in which the clips
  // were given. Voice ids do follow the events, counting from 8193.
  expect(eventsOf(plan.tracks[0]).map(({ eventId, voiceId }) => [eventId, voiceId])).toEqual([
    ["n60_b4000000_o1", 8193],
    ["n60_b0_o0", 8194],
    ["n60_b4000000_o0", 8195],
  ]);
  // The range from beat 4 to 8 silences the track's notes in both clips, so of three events only
  // the one at beat 0 is left.
  const loopReplaceMute = { trackId: FIRST, loopStart: 4, loopEnd: 8 };
  const muted = await build([testTrack(1)], [one, other], { loopReplaceMute });
  expect(eventsOf(muted.plan.tracks[0]).map(({ eventId }) => eventId)).toEqual(["n60_b0_o0"]);
});

it("plays notes without clips, or nothing but these", async () => {
  const notesByTrackFallback = { [FIRST]: [note(2)], [uuid("a", 2)]: [note(3)] };
  const tracks = [testTrack(1), testTrack(2), testTrack(3)];
  const clips = [1, 3].map((track) => testClip(track, { trackId: uuid("a", track), ravoscript: notesAt("1:1") }));
  const startsOf = async (playbackPlanNotesMode?: "trusted-isolated-notes") => {
    const { plan } = await build(tracks, clips, { notesByTrackFallback, playbackPlanNotesMode });
    return plan.tracks.map((track) => eventsOf(track).map(({ key }) => key));
  };
  // Track 1 has a clip, so its fallback note at beat 2 is ignored. Track 2 has none and plays its
  // fallback at beat 3. Track 3 plays its clip, which lies at beat 8.
  expect(await startsOf()).toEqual([["n60_b0"], ["n60_b3000000"], ["n60_b8000000"]]);
  // In this mode clips don't count: track 1 now plays its fallback at beat 2, and track 3, which
  // has no fallback notes, is missing from the plan.
  expect(await startsOf("trusted-isolated-notes")).toEqual([["n60_b2000000"], ["n60_b3000000"]]);

  // Track 9 isn't in the project, but its notes are still played, on a default synth. An empty
  // list, as for track 3, gives no track.
  const ofDeletedTrack = { [uuid("a", 9)]: [note(0)], [uuid("a", 3)]: [] };
  const { plan } = await build(tracks, clips, {
    notesByTrackFallback: ofDeletedTrack,
    playbackPlanNotesMode: "trusted-isolated-notes",
  });
  expect(plan.tracks).toMatchObject([{ trackId: uuid("a", 9), instrument: { kind: "synth", presetId: "Sine Wave" } }]);
});

it("plays all samples of a note in one voice group, and those of its key going up after it", async () => {
  const piano = await instrumentOf([
    ...[ALL_KEYS, ALL_KEYS, ALL_KEYS],
    ...Array(2).fill({ ...ALL_KEYS, articulation: "release" }),
  ]);
  routeToHost(piano);
  const track = testTrack(1, { presetId: "Test:default" });
  const clip = testClip(1, { ravoscript: notesAt("1:3") });
  const { plan } = await build([track], [clip], { player: playerOf({ [FIRST]: piano }) });
  const events = eventsOf(plan.tracks[0]) as PlaybackSamplerEvent[];
  // Each note has room for 32 voices, so the group of voice 8193 begins at 262,176. The three
  // layers take that number and the next two, and the two release samples take 262,179 and
  // 262,180.
  const group = 32 * 8193;
  expect(
    events.map(({ eventId, voiceId, startBeats, releaseOf }) => [eventId, voiceId, startBeats, releaseOf]),
  ).toEqual([
    ...[0, 1, 2].map((layer) => [`n60_b2000000_o0-L${layer}`, group + layer, 2, undefined]),
    ...[0, 1].map((layer) => [`n60_b2000000_o0_rel-L${layer}`, group + 3 + layer, 2.25, "n60_b2000000_o0-L0"]),
  ]);

  // Five events have to fit into four. Only a release may go, and the last one goes first, so the
  // three layers of the note and the first release remain.
  const { tracks, shedReleaseEventCount } = shedReleaseEvents(plan.tracks, 4);
  expect(shedReleaseEventCount).toBe(1);
  expect(
    eventsOf(tracks[0])
      .map(({ eventId }) => eventId)
      .at(-1),
  ).toBe("n60_b2000000_o0_rel-L0");
});

// Event lanes are kept between builds, and this pins down what makes them stale: a change that
// alters the gain in the notes does, while a second build of the same song doesn't.
it("keeps what was built until the instrument or its knobs sound otherwise", async () => {
  const piano = await instrumentOf([ALL_KEYS]);
  routeToHost(piano);
  const track = testTrack(1, { presetId: "Test:default" });
  const clip = testClip(1, { ravoscript: notesAt("1:1") });
  const lane = {
    id: "dynamics",
    trackId: FIRST,
    points: [{ timeBeats: 0, value: 0.2 }],
    target: { kind: "instrument", trackId: FIRST, param: "dynamics" },
  } as unknown as AutomationLaneRecord;
  const lanesNow = async (lanes: AutomationLaneRecord[] = []) => {
    const { plan } = await build([track], [clip], { player: playerOf({ [FIRST]: piano }) }, lanes);
    return plan.tracks[0]!.eventLanes;
  };
  const gainOf = (lanes: PlaybackPlanTrack["eventLanes"]) => (lanes[0]!.events[0] as PlaybackSamplerEvent).gain;
  const neutral = await lanesNow();
  // `toBe` compares identity, so lanes that were built anew would fail here even with equal
  // contents.
  expect(await lanesNow()).toBe(neutral);
  piano.setInstrumentSource(normalizeTrackInstrumentSource({ dynamics: 1 }));
  const turned = await lanesNow();
  expect(gainOf(turned)).not.toBe(gainOf(neutral));
  // The host adds what the automation says, and so the knob must not be in the notes.
  expect(gainOf(await lanesNow([lane]))).toBe(gainOf(neutral));
});

it("lets a struck instrument sound to its end, or to the next note that silences it", async () => {
  // The two hats share an exclusive class, so one cuts off the other. Key 64 has no class and is
  // left alone.
  const hat = (key: number) => ({ keyLow: key, keyHigh: key, midiNote: key, generators: { exclusiveClass: 1 } });
  const kit = await instrumentOf([hat(60), hat(62), { keyLow: 64, keyHigh: 64, midiNote: 64 }], "percussion");
  routeToHost(kit);
  const clips = [
    testClip(1, { ravoscript: "N: C4 @1:1 → 0.25\nN: E4 @1:1 → 0.25" }),
    testClip(2, { startBeat: 1.5, ravoscript: "N: D4 @1:1 → 0.25" }),
  ];
  const { plan } = await build([testTrack(1, { presetId: "Test:default" })], clips, {
    player: playerOf({ [FIRST]: kit }),
  });
  // The notes are written a quarter beat long, but a percussion sample runs on for its full
  // second, which is 2 beats here. C4 starts at 0 and is cut by D4 at 1.5, so it lasts 1.5; E4 and
  // D4 last 2.
  const lengths = eventsOf(plan.tracks[0]).map((event) => "durationBeats" in event && event.durationBeats);
  expect(lengths).toEqual([1.5, 2, 2]);
});

// Without permission to go on, a sampler that isn't loaded rejects the whole plan. With
// `failOpenUnreadySamplers` its track is left out and reported, and the other tracks still play.
it("goes on without a sampler that isn't ready, as far as it may", async () => {
  const tracks = [testTrack(1, { presetId: "Test:default" }), testTrack(2)];
  const clips = [1, 2].map((track) => testClip(track, { trackId: uuid("a", track), ravoscript: notesAt("1:1") }));
  const player = playerOf({});
  await expect(build(tracks, clips, { player })).rejects.toThrow(
    `Playback plan track "${FIRST}" has no loaded sampler instrument for pitch 60`,
  );
  const open = { player, failOpenUnreadySamplers: true };
  const skipped = await build(tracks, clips, open);
  expect(skipped.unreadySamplerTrackIds).toEqual([FIRST]);
  expect(skipped.plan.tracks.map(({ trackId }) => trackId)).toEqual([uuid("a", 2)]);

  // A track from an earlier plan can stand in for the one that isn't ready. Its events are kept,
  // but the mute comes from the project as it is now, so the mixer still works while the sampler
  // loads.
  const installed = { ...skipped.plan.tracks[0]!, trackId: FIRST };
  const installedTracksForUnreadySamplers = new Map([[FIRST, installed]]);
  const kept = await build([{ ...tracks[0]!, muted: true }], clips, { ...open, installedTracksForUnreadySamplers });
  expect(kept.plan.tracks).toMatchObject([{ trackId: FIRST, mute: true, eventLanes: installed.eventLanes }]);
});

it("says which of the user's samples is missing, and asks again for the next plan", async () => {
  const kit = await instrumentOf([ALL_KEYS], "percussion");
  const asset = { assetId: "kick", contentHash: "hash", byteLength: 1, durationSeconds: 4 };
  kit.setInstrumentSource(normalizeTrackInstrumentSource({ drumPads: { 60: { asset, label: "Kick" } } }));
  routeToHost(kit);
  const clip = testClip(1, { ravoscript: `${notesAt("1:1", "1:2")}\nN: D4 @1:3 → 1` });
  // Both C4 notes fall on the pad whose sample can't be had, and D4 doesn't. So one event remains,
  // and the missing asset is listed once, with the track that needs it.
  const options = { player: playerOf({ [FIRST]: kit }), failOpenUnreadySamplers: true };
  const missing = await build([testTrack(1, { presetId: "Test:default" })], [clip], options);
  expect(missing.unavailableUserSampleTrackIds).toEqual(new Map([["kick", [FIRST]]]));
  expect(eventsOf(missing.plan.tracks[0])).toHaveLength(1);
  const again = await build([testTrack(1, { presetId: "Test:default" })], [clip], options);
  expect(again.unavailableUserSampleAssetIds).toEqual(["kick"]);
  // The lanes come from the earlier build, and yet the missing sample is reported again. Reuse
  // must therefore carry the report along, or the second plan would look complete.
  expect(again.plan.tracks[0]!.eventLanes).toBe(missing.plan.tracks[0]!.eventLanes);
});

it("leaves out automation of what a track no longer has", async () => {
  const lane = (id: string, target: object, trackId: string | null = FIRST) =>
    ({
      id,
      trackId,
      target: { trackId, ...target },
      points: [{ timeBeats: 0, value: 0 }],
    }) as unknown as AutomationLaneRecord;
  // Track 1 is a synth with an equalizer as its only effect. The sampler's knob, the absent
  // reverb, the unknown equalizer knob and the cutoff of a former effect in slot 0 have nothing to
  // act on, and track 2 plays nothing.
  const lanes = [
    lane("volume", { kind: "track", param: "volume" }),
    lane("sampler-knob", { kind: "instrument", param: "tone" }),
    lane("gone-effect", { kind: "effectInstance", effectInstanceId: "reverb", param: "wet" }),
    lane("gone-knob", { kind: "effectInstance", effectInstanceId: "eq", param: "gone" }),
    lane("slot", { kind: "effect", slot: 0, param: "lowDb" }),
    lane("replaced-in-slot", { kind: "effect", slot: 0, param: "cutoffHz" }),
    lane("silent-track", { kind: "track", trackId: uuid("a", 2), param: "volume" }, uuid("a", 2)),
    { ...lane("master", {}, null), target: { kind: "master", param: "gain" } } as AutomationLaneRecord,
  ];
  // The slot held an effect whose parameter went further.
  lanes[4] = { ...lanes[4]!, points: [{ timeBeats: 0, value: 20_000 }] };
  const clip = testClip(1, { ravoscript: notesAt("1:1") });
  const equalized = testTrack(1, { effects: { insertOrder: ["eq"] } });
  const { plan } = await build([equalized, testTrack(2)], [clip], {}, lanes);
  expect(plan.automationLanes?.map(({ laneId }) => laneId)).toEqual(["slot", "volume", "master"]);
  // The lane's 20,000 lies far outside the range of an equalizer gain, so it is held to the upper
  // end, 24.
  expect(plan.automationLanes![0]!.points[0]!.value).toBe(24);
  expect(plan.tracks[0]!.effects).toHaveLength(8);
});

it("tells the musician which limit the song passes, and where", async () => {
  const many = (count: number) => Array.from({ length: count }, (_, index) => note(index / 4));
  // Nine tracks are needed for the song's limit: eight full ones of 8,192 notes make exactly
  // 65,536, which doesn't pass it.
  const tracks = Array.from({ length: 9 }, (_, index) => testTrack(index + 1, { name: `Part ${index + 1}` }));
  const fallback = (count: number) => Object.fromEntries(tracks.map(({ id }) => [id, many(count)]));
  await expect(build(tracks, [], { notesByTrackFallback: { [tracks[2]!.id]: many(8193) } })).rejects.toThrow(
    "“Part 3” has 8,193 notes, and one track can play 8,192. Move some of its clips to another track. A long one can be split first.",
  );
  // 9 × 7,300 is 65,700, too many for the song although each track is within its own limit. The
  // tracks are equally full, and the message names the first.
  await expect(build(tracks, [], { notesByTrackFallback: fallback(7300) })).rejects.toThrow(
    /^This song has 65,700 notes and regions, .* 65,536 can be played\. Most are on “Part 1”: 7,300\. Remove some notes, or .+ to another project\.$/,
  );
  // An engine that has room for two tracks. A silent one may be left out.
  const full = new ExportRoutingBuilder();
  const routingBuilder = {
    buildRoutings: (request: RoutingRequest) => full.buildRoutings(request).slice(0, 2),
  };
  const play = (count: number) =>
    build(tracks.slice(0, 3), [], { notesByTrackFallback: fallback(count), routingBuilder });
  // With one note each, the three tracks would all be heard, and leaving one out silently would
  // change the song. So the build is rejected.
  await expect(play(1)).rejects.toThrow(
    "This song has 3 tracks, and 2 can be played. Delete some that you don't need,",
  );
  // Without notes the same three tracks need no room, so the limit of two doesn't matter and the
  // plan is simply empty.
  expect((await play(0)).plan.tracks).toEqual([]);
});

/*
 * Checks that remembering parts of a plan never changes what is played. Random edits are applied
 * to one song step by step, and after each the plan is compared with that of a deep copy, which
 * shares no objects with earlier builds. A further build of the unchanged song must then give the
 * very same packed lanes. The edits therefore have to leave untouched tracks and clips as the same
 * objects, or there would be nothing to reuse.
 */
import type { PackedJson, PlaybackPlan } from "@corvane/agent";
import type { AppView } from "@corvane/page/appState";
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import { testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import * as fc from "fast-check";
import { expect, it, vi } from "vitest";
import { packedPlan } from "../../host/client/packedPlan.ts";
import { fetchInstalledSampleShape } from "../../library/index.ts";
import { sampleBufferRegistry } from "../../sampler/index.ts";
import { instrumentOf, routeToHost } from "../../sampler/testing/instrument.ts";
import { ExportRoutingBuilder } from "../offline/exportRoutingBuilder.ts";
import { buildPlaybackProjectSnapshot } from "../project/buildPlaybackProjectSnapshot.ts";
import { notesAt, playerOf } from "../testing/plannedSong.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import { buildPlaybackPlanFromProject } from "./buildPlaybackPlanFromProject.ts";

// Only the two lookups of samples are replaced; the rest of the library stays real.
vi.mock("../../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

/**
 * All that an edit can change. `planOf` makes project state, settings and the omitted recordings
 * out of it.
 */
interface Song {
  readonly tracks: readonly TrackRecord[];
  readonly clips: readonly ClipRecord[];
  readonly lanes: readonly AutomationLaneRecord[];
  readonly settings: Partial<AppView["activeCompositionSettings"]>;
  readonly omittedAssetIds: readonly string[];
}

const TRACKS = [1, 2, 3, 4].map((number) => uuid("a", number));
const [, PIANO, DRUMS, AUDIO] = TRACKS as [string, string, string, string];

/**
 * Nine note clips go round the first three tracks, so the first track has those at beats 0, 9 and
 * 18. Each is 5 beats long, so a track's clips overlap only once edits move, stretch or reassign
 * them. The fourth track has two recordings, at beats 0 and 5.
 */
const SONG: Song = {
  tracks: [
    testTrack(1),
    testTrack(2, { presetId: "Test:default" }),
    testTrack(3, { presetId: "Test:default" }),
    testTrack(4, { trackKind: "audio" }),
  ],
  clips: [
    ...Array.from({ length: 9 }, (_, index) =>
      testClip(index + 1, {
        trackId: TRACKS[index % 3]!,
        startBeat: 3 * index,
        lengthBeats: 5,
        ravoscript: `${notesAt("1:1", "1:3", "2:1")}\nN: E4 @1:${1 + (index % 4)} → 0.5 ~${60 + index}`,
      }),
    ),
    ...[10, 11].map((number) =>
      testAudioClip(
        number,
        { sourceStartSeconds: 0, sourceDurationSeconds: 2 },
        {
          trackId: AUDIO,
          startBeat: 5 * (number - 10),
          asset: { ...testAsset, sampleRate: 48_000, durationSeconds: 4 },
        },
      ),
    ),
  ],
  lanes: [],
  settings: {},
  omittedAssetIds: [],
};

type Edit = (song: Song) => Song;

/**
 * The place wraps round, so it hits an entity however many are left: place 20 of 11 clips changes
 * the one at index 9. All others stay the same objects. An empty list stays empty.
 */
const changeOne = <Entity>(all: readonly Entity[], place: number, change: (entity: Entity) => Partial<Entity>) =>
  all.map((each, index) => (index === place % all.length ? { ...each, ...change(each) } : each));

const editClip = (change: (clip: ClipRecord, by: number) => Partial<ClipRecord>) =>
  fc.tuple(fc.nat(20), fc.integer({ min: 1, max: 8 })).map(([place, by]): Edit => {
    return (song) => ({ ...song, clips: changeOne(song.clips, place, (clip) => change(clip, by)) });
  });

const editTrack = (change: (track: TrackRecord) => Partial<TrackRecord>) =>
  fc.nat(3).map(
    (place): Edit =>
      (song) => ({ ...song, tracks: changeOne(song.tracks, place, change) }),
  );

/**
 * Edits of length, notes or track leave recordings as they are, so note clips stay on the first
 * three tracks and recordings on the fourth.
 */
const isAudio = ({ asset }: ClipRecord) => Boolean(asset);

const dynamics = {
  id: "dynamics",
  trackId: PIANO,
  points: [{ timeBeats: 0, value: 0.2 }],
  target: { kind: "instrument", trackId: PIANO, param: "dynamics" },
} as unknown as AutomationLaneRecord;

/**
 * Reversing clips or tracks changes only their order, and removing a clip does nothing if its
 * place is past the end. Tempo, meter and automated dynamics change what tracks play without
 * touching any clip.
 */
const edits = fc.oneof(
  editClip((_, by) => ({ startBeat: by })),
  editClip((clip, by) => (isAudio(clip) ? {} : { lengthBeats: by })),
  editClip((clip, by) => (isAudio(clip) ? {} : { ravoscript: notesAt(`1:${1 + (by % 4)}`, "2:2") })),
  editClip((clip, by) => (isAudio(clip) ? {} : { trackId: TRACKS[by % 3]! })),
  fc.nat(20).map(
    (place): Edit =>
      (song) => ({ ...song, clips: song.clips.filter((_, index) => index !== place) }),
  ),
  fc.constant<Edit>((song) => ({ ...song, clips: song.clips.toReversed() })),
  fc.constant<Edit>((song) => ({ ...song, tracks: song.tracks.toReversed() })),
  editTrack(({ muted }) => ({ muted: !muted })),
  editTrack(() => ({ effects: { insertOrder: ["delay"], delay: { enabled: true } } as TrackRecord["effects"] })),
  fc.constantFrom(90, 120, 171).map(
    (tempo): Edit =>
      (song) => ({ ...song, settings: { ...song.settings, tempo } }),
  ),
  fc.constantFrom("4/4", "3/4", "6/8").map(
    (timeSignature): Edit =>
      (song) => ({
        ...song,
        settings: { ...song.settings, timeSignature },
      }),
  ),
  fc.constant<Edit>((song) => ({ ...song, lanes: song.lanes.length > 0 ? [] : [dynamics] })),
  fc.constantFrom([], [testAsset.assetId]).map(
    (omittedAssetIds): Edit =>
      (song) => ({ ...song, omittedAssetIds }),
  ),
  // A new host holds no samples.
  fc.constant<Edit>((song) => {
    // Changes no song, only the registry, so what was remembered has to notice that its samples
    // are gone.
    sampleBufferRegistry.invalidate();
    return song;
  }),
);

it("plays after any edits what a plan that is built anew plays, and packs only what they have changed", async () => {
  // Each sample is given the shape of one second: 48000 frames at 48000 per second.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const allKeys = { keyLow: 0, keyHigh: 127 };
  const piano = await instrumentOf([allKeys, { ...allKeys, articulation: "release" }]);
  const drums = await instrumentOf([allKeys], "percussion");
  for (const instrument of [piano, drums]) routeToHost(instrument);
  const player = playerOf({ [PIANO]: piano, [DRUMS]: drums });

  // Snapshot and routing builder are new for each plan, and only the player and the song's own
  // objects are shared. What is reused must therefore be found through those objects.
  const planOf = async ({ tracks, clips, lanes, settings, omittedAssetIds }: Song) => {
    const state = projectState(tracks, clips, lanes);
    const activeCompositionSettings = { ...state.activeCompositionSettings, ...settings };
    const project = buildPlaybackProjectSnapshot({ ...state, activeCompositionSettings }, ownedState());
    const routingBuilder = new ExportRoutingBuilder();
    const input = { project, routingBuilder, player, omittedAssetIds, notesByTrackFallback: {} };
    return packedPlan((await buildPlaybackPlanFromProject(input)).plan);
  };
  await fc.assert(
    fc.asyncProperty(fc.array(edits, { minLength: 1, maxLength: 12 }), async (made) => {
      let song = SONG;
      // Built before any edit, so that the first edit already meets remembered parts.
      await planOf(song);
      for (const edit of made) {
        song = edit(song);
        // Read before both builds below. If either of them registers samples, the revision differs
        // and the check for identical lanes is skipped for this edit.
        const { revision } = sampleBufferRegistry;
        const edited = await planOf(song);
        // A copy has nothing in common with what was built before.
        expect(received(edited)).toEqual(received(await planOf(structuredClone(song))));
        // The samples that the host has just been given may be played by any track.
        if (sampleBufferRegistry.revision !== revision) continue;
        // The outer object is new, but its tracks, clips and lanes are the same. Equal contents
        // wouldn't be enough here: `===` shows that the lanes weren't packed again.
        const again = await planOf({ ...song });
        expect(again.tracks.every(({ eventLanes }, index) => eventLanes === edited.tracks[index]!.eventLanes)).toBe(
          true,
        );
      }
    }),
    { numRuns: 60 },
  );
});

/** What arrives at the other end. */
const received = (plan: PlaybackPlan): PlaybackPlan => ({
  ...JSON.parse(JSON.stringify(plan)),
  lanes: plan.tracks.map(({ eventLanes }) => {
    // In a packed plan the lanes are JSON as bytes, despite their type. They are decoded so that
    // the comparison is of what they say.
    const { bytes } = eventLanes as unknown as PackedJson;
    return JSON.parse(new TextDecoder().decode(bytes));
  }),
});

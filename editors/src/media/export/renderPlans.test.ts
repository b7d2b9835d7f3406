/*
 * These tests check how long render plans last, which tracks they take in and how missing
 * instruments are named. shortSong builds a port with a fixed two-track project of generation 1,
 * which the requests have to match. Each test first sets a shared player, since no plan is built
 * without one, and it is taken away afterwards.
 */
import { DEFAULT_COMPOSITION_SETTINGS } from "@corvane/page/appState";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { instrumentInstallService } from "@corvane/playback/library";
import { setSharedMultiTrackPlayer } from "@corvane/playback/plans";
import { workingGeneration } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, expect, it, vi } from "vitest";
import { buildMixRenderPlan, buildStemRenderPlans, type ExportProjectPort } from "./renderPlans.ts";

afterEach(() => {
  setSharedMultiTrackPlayer(null);
  vi.restoreAllMocks();
});

/** A song of one bar and of two, in 4/4 at 120 BPM. */
function shortSong(second: Parameters<typeof testTrack>[1] = {}, first: typeof second = {}): ExportProjectPort {
  // The first parameter changes track 2 and the second one track 1.
  const tracks = [testTrack(1, first), testTrack(2, second)];
  const note = { ravoscript: "N: C4 @1:1 → 1" };
  // The clips fill beats 0 to 4 and 4 to 8. A beat lasts half a second at 120 BPM, so the tracks
  // end after 2 and 4 seconds.
  const clips = [
    testClip(1, { ...note, trackId: uuid("a", 1), startBeat: 0, lengthBeats: 4 }),
    testClip(2, { ...note, trackId: uuid("a", 2), startBeat: 4, lengthBeats: 4 }),
  ];
  const snapshot = {
    projectId: "song",
    activeCompositionSettings: DEFAULT_COMPOSITION_SETTINGS,
    compositionLength: DEFAULT_COMPOSITION_SETTINGS.compositionLength,
    entities: {
      tracks: new Map(tracks.map((track) => [track.id, track])),
      clips: new Map(clips.map((clip) => [clip.id, clip])),
      automationLanes: new Map(),
    },
    lists: {
      tracksByProject: new Map([["song", tracks.map(({ id }) => id)]]),
      clipsByTrack: new Map(clips.map(({ id, trackId }) => [trackId, [id]])),
      automationLanesByTrack: new Map(),
      masterAutomationLaneIds: [],
    },
  };
  return {
    getSnapshot: () => snapshot as unknown as AgentProjectSnapshot,
    getWorkingGeneration: () => workingGeneration(1),
  };
}

it("renders a song to the end of its clips, without the silent bars behind", async () => {
  setSharedMultiTrackPlayer({ prepareTrack: async () => {}, getTrackState: () => undefined } as never);
  const request = { projectId: "song", workingGeneration: workingGeneration(1) };
  expect(await buildMixRenderPlan(shortSong(), request)).toMatchObject({ durationSeconds: 4 });
  const stems = await buildStemRenderPlans(shortSong(), request);
  // A stem ends with its own last clip, but still starts with the song: track 2 keeps its 2 silent
  // seconds in front and lasts 4.
  expect(stems.map(({ plan }) => plan.durationSeconds)).toEqual([2, 4]);
});

it("renders a mix without the instrument of a track that isn't heard in it", async () => {
  setSharedMultiTrackPlayer({ prepareTrack: async () => {}, getTrackState: () => undefined } as never);
  const request = { projectId: "song", workingGeneration: workingGeneration(1) };
  // Track 2 is muted and needs an instrument that can't be had here, so a mix succeeds only if the
  // track is dropped before instruments are looked up.
  const port = shortSong({ presetId: "GrandPiano:default", deviceKind: "sampler", muted: true });
  const { playbackPlan, durationSeconds } = await buildMixRenderPlan(port, request);
  // The muted clip still counts for the length: track 1 alone would give 2 seconds.
  expect([playbackPlan.tracks.map(({ trackId }) => trackId), durationSeconds]).toEqual([[uuid("a", 1)], 4]);
  // Stems take in muted tracks too, so here the same instrument is needed and lacking.
  await expect(buildStemRenderPlans(port, request)).rejects.toThrow("can't be exported");
});

it("names all instruments that an export lacks, and not only the first", async () => {
  setSharedMultiTrackPlayer({ prepareTrack: async () => {}, getTrackState: () => undefined } as never);
  // Node has no database for downloaded instruments.
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  vi.spyOn(instrumentInstallService, "getCatalogSnapshot").mockResolvedValue(undefined);
  const request = { projectId: "song", workingGeneration: workingGeneration(1) };
  const device = { deviceKind: "sampler" } as const;
  // The piano goes to track 2 and the bass to track 1, so the build meets the bass first.
  const port = shortSong(
    { ...device, presetId: "GrandPiano:default" },
    { ...device, presetId: "AcousticBass:default" },
  );
  for (const build of [buildMixRenderPlan, buildStemRenderPlans]) {
    // The pattern is anchored at both ends: the error of the first instrument leads, and the other
    // is added once.
    await expect(build(port, request)).rejects.toThrow(/^“AcousticBass” isn't .+ Also missing: “GrandPiano”\.$/);
  }
});

/*
 * Follows the samples of a small song from the project to a stubbed audio host. A request is built
 * from the project and a player, then leased, which registers its samples with the host and puts
 * the host's buffer ids into the plan. The tests refuse samples, closings or the whole task at
 * chosen points, and look at the error and at whether the lease was closed. The last ones take the
 * capture's ids and the cache of results by themselves.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { PlaybackSamplerEvent } from "@corvane/agent";
import { testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { fetchInstalledSampleShape, instrumentInstallService } from "../../library/index.ts";
import { instrumentOf } from "../../sampler/testing/instrument.ts";
import { buildPlaybackProjectSnapshot } from "../project/buildPlaybackProjectSnapshot.ts";
import { notesAt, playerOf } from "../testing/plannedSong.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import { AnalysisResourceCapture } from "./analysisResourceCapture.ts";
import { AudioAnalysisSessionCache } from "./audioAnalysisSessionCache.ts";
import { buildAnalysisRenderRequest } from "./buildAnalysisRenderRequest.ts";
import { leaseAnalysisResources } from "./leaseAnalysisResources.ts";

vi.mock("../../library/index.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getPresetSampleEntries: vi.fn(),
  fetchInstalledSampleShape: vi.fn(),
}));

beforeEach(() => {
  // One second of sound for each sample, without a file being read.
  vi.mocked(fetchInstalledSampleShape).mockResolvedValue({ length: 48_000, sampleRate: 48_000 });
  for (const level of ["warn", "info"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  // Takes the stubbed host away, or the next test would find it.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const PIANO = uuid("a", 1);
const ALL_KEYS = { keyLow: 0, keyHigh: 127 };

/** A piano with a sound for keys that go up, and a recording. */
async function measuredSong() {
  // The two sounds cover the same keys and differ in articulation alone. The tests below refuse
  // them by file name: 0.wav is the note's own sound, 1.wav that of the key going up.
  const piano = await instrumentOf([ALL_KEYS, { ...ALL_KEYS, articulation: "release" }]);
  const tracks = [testTrack(1, { presetId: "Test:default" }), testTrack(2, { trackKind: "audio" })];
  const clips = [testClip(1, { ravoscript: notesAt("1:1") }), testAudioClip(2, {}, { trackId: uuid("a", 2) })];
  const project = buildPlaybackProjectSnapshot(projectState(tracks, clips), ownedState());
  return { project, player: playerOf({ [PIANO]: piano }) };
}

/**
 * closesAt is the number of the closing that succeeds: with 3, the first two fail. refuses is the
 * end of the path of an instrument sample that the host won't take.
 */
function stubHost({ closesAt = 1, refuses = "" } = {}) {
  const ok = { ok: true, data: {} };
  const failure = { ok: false, error: { code: "no", message: "no" } };
  const audioSidecar = {
    openAnalysisLease: vi.fn(async () => ({ ok: true, data: { leaseToken: "lease" } })),
    closeAnalysisLease: vi.fn(async () =>
      audioSidecar.closeAnalysisLease.mock.calls.length < closesAt ? failure : ok,
    ),
    registerProjectSampleAsset: vi.fn(async (_: object) => ok),
    registerSampleAsset: vi.fn(async ({ absolutePath }: { absolutePath: string }) =>
      refuses && absolutePath.endsWith(refuses) ? failure : ok,
    ),
    // The path keeps the file's name at its end, which is what the refusal above looks at.
    materializeInstrumentSampleCache: async ({ relativeSamplePath }: { relativeSamplePath: string }) => ({
      ok: true,
      data: { absolutePath: `/cache/${relativeSamplePath}` },
    }),
  };
  vi.stubGlobal("corvaneDesktop", { audioSidecar });
  return audioSidecar;
}

it("makes the same request of the same project, and lends the host its samples", async () => {
  const song = await measuredSong();
  const request = await buildAnalysisRenderRequest(song);
  // Buffer ids start from a hash of what a sample is, not from chance or a count kept between
  // requests, so a second build can equal the first.
  expect(await buildAnalysisRenderRequest(song)).toEqual(request);
  // Only the sound of the key going up may be missing.
  expect(request.resourceManifest.map(({ kind, optional }) => [kind, optional])).toEqual([
    ["projectAsset", false],
    ["instrumentSample", false],
    ["instrumentSample", true],
  ]);

  const host = stubHost({ closesAt: 3 });
  const { playbackPlan, release } = await leaseAnalysisResources(request);
  const events = playbackPlan.tracks.flatMap(({ eventLanes }) => eventLanes.flatMap((lane) => lane.events));
  // Ids in the request start at 600,000,000 plus a remainder below 300,000,000. One above
  // 1,000,000,000 therefore shows that the host's id has taken its place, here for the recording,
  // the note and its release.
  expect(events.map((event) => "bufferId" in event && event.bufferId > 1_000_000_000)).toEqual([true, true, true]);
  expect(host.registerProjectSampleAsset.mock.calls[0]).toMatchObject([
    { assetId: testAsset.assetId, usage: "clip", analysisLeaseToken: "lease" },
  ]);
  await release();
  // Two closings are refused and the third succeeds. The count stays at three over both calls, so
  // a lease that is closed isn't closed again.
  await release();
  expect(host.closeAnalysisLease).toHaveBeenCalledTimes(3);
});

it("measures without the sound of keys going up, and with nothing else missing", async () => {
  const request = await buildAnalysisRenderRequest(await measuredSong());
  stubHost({ refuses: "1.wav" });
  const { playbackPlan } = await leaseAnalysisResources(request);
  const events = playbackPlan.tracks[0]!.eventLanes[0]!.events as PlaybackSamplerEvent[];
  // The note is left, and the release event has gone from the plan along with its sample.
  expect(events.map(({ releaseOf }) => releaseOf)).toEqual([undefined]);

  // The note's own sound isn't optional, so the same refusal now fails the whole lease, which must
  // still be closed.
  const host = stubHost({ refuses: "0.wav" });
  await expect(leaseAnalysisResources(request)).rejects.toMatchObject({
    message: "Audio analysis could not prepare captured audio resources.",
    retryable: true,
  });
  expect(host.closeAnalysisLease).toHaveBeenCalledOnce();

  // With three closings refused, the failed cleanup is reported in place of the missing sample.
  stubHost({ refuses: "0.wav", closesAt: 4 });
  await expect(leaseAnalysisResources(request)).rejects.toThrow("Audio analysis native resource cleanup failed.");
  const canceled = stubHost();
  // Turns false as soon as the recording is registered, so the task is canceled with the lease
  // already open.
  const isCurrent = () => canceled.registerProjectSampleAsset.mock.calls.length === 0;
  await expect(leaseAnalysisResources(request, isCurrent)).rejects.toMatchObject({ code: "AUDIO_ANALYSIS_CANCELED" });
  expect(canceled.closeAnalysisLease).toHaveBeenCalledOnce();
});

it("says what a measurement lacks", async () => {
  const { project, player } = await measuredSong();
  const missing = (message: string, retryable: boolean) => ({ message: expect.stringContaining(message), retryable });
  // The player has no instrument and no install is under way, so trying again is not offered.
  await expect(buildAnalysisRenderRequest({ project, player: playerOf({}) })).rejects.toMatchObject(
    missing(`track "${project.tracksById[PIANO]!.name}" uses the "Test" instrument, which is not downloaded`, false),
  );
  const request = await buildAnalysisRenderRequest({ project, player });
  const host = stubHost();
  // The first two codes share one message about the recording, and the last gets the general one.
  // All three can be tried again.
  for (const [code, message] of [
    ["runtime_error", "isn't on this computer"],
    ["asset_unreadable", "isn't on this computer"],
    ["sidecar_exited", "could not prepare"],
  ] as const) {
    host.registerProjectSampleAsset.mockResolvedValue({ ok: false, error: { code } } as never);
    await expect(leaseAnalysisResources(request)).rejects.toMatchObject(missing(message, true));
  }
  // The player still holds the piano, so the install record alone turns the request away, and the
  // message takes its name from that record.
  const record = { displayName: "Tester", status: "installing" } as never;
  vi.spyOn(instrumentInstallService, "getInstallRecord").mockReturnValue(record);
  await expect(buildAnalysisRenderRequest({ project, player })).rejects.toMatchObject(
    missing('uses the "Tester" instrument, which is still downloading', true),
  );
});

it("tells samples apart whose hashes are the same, and knows each again", () => {
  const capture = new AnalysisResourceCapture();
  const idOf = (assetId: string) =>
    capture.addProjectAsset("p", { assetId, contentHash: "h", byteLength: 1 }, "clip").logicalBufferId;
  // Both start from the same id, so the second to come is moved up by one.
  const [one, other] = ["a17958", "a35280"].map(idOf);
  expect(other).toBe(one + 1);
  // Asked in the other order, a35280 finds its first place held by a17958 and goes on to the one
  // that it was given before.
  expect(["a35280", "a17958"].map(idOf)).toEqual([other, one]);
});

it("remembers the latest measurements", () => {
  const cache = new AudioAnalysisSessionCache<{ id: number }, string>(2);
  for (const id of [1, 2]) cache.set({ id }, `${id}`);
  // Reading counts as use: 1 becomes the latest, so adding 3 to a cache of two drops 2.
  cache.get({ id: 1 });
  cache.set({ id: 3 }, "3");
  expect([1, 2, 3].map((id) => cache.get({ id }))).toEqual(["1", undefined, "3"]);
  expect(cache.size).toBe(2);
});

it("holds no songs that were measured", () => {
  // The flag reaches only contexts made after it is set, hence the new one that gc is taken from.
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc") as () => void;
  const heldMegabytes = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed / 2 ** 20;
  };
  const cache = new AudioAnalysisSessionCache<{ id: number; plan: string }, number>();
  // Two million characters. Twenty keys kept as whole text would take some 40 MB, well over the
  // limit of 10 below.
  const plan = "note ".repeat(400_000);
  const before = heldMegabytes();
  for (let id = 0; id < 20; id++) cache.set({ id, plan }, id);
  expect(heldMegabytes() - before).toBeLessThan(10);
  // The object is a new one, so the entry is found by content and not by reference.
  expect(cache.get({ id: 7, plan })).toBe(7);
});

/*
 * Feeds playback reports and file transfer events to an opened project and checks which clips are
 * planned anew and which assets are announced as unavailable. A test sets `files` to decide what a
 * read of an asset's record answers, then calls `report` or `transfer`. The outcome gathers in
 * `planned` and `missing`, which are compared after `settle` because the reads are asynchronous.
 * Listeners set up once in `beforeAll` look these variables up at each call, so `beforeEach` can
 * replace them. The last two tests call plain functions and need no events.
 */
import { normalizeSynthPatch } from "@corvane/sound-catalog";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { reportPlaybackAssets } from "../../../appState/playbackAssetReport.ts";
import type { StampedProjectionChange } from "../../../appState/projectView.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { assetPlayability, onAssetUnavailable, type UnavailableAsset } from "./assetPlayability.ts";
import { bindProjectionChangeConsumer } from "./assetPlayabilityTracking.ts";
import { drumPadSignature, listDrumPads } from "./drumPads.ts";

const [VOCALS, KICK, PIANO, SNARE] = [51, 52, 53, 54].map(testId);
/**
 * All assets share this hash, so they differ by id alone.
 */
const HASH = "ab".repeat(32);
const asset = (assetId: string) => ({ assetId, contentHash: HASH, byteLength: 9, durationSeconds: 2 });
/**
 * The number gives both the id and the start beat. Clip 11 covers beats 11 to 12 and clip 12
 * starts at 12, so neighbours on a track don't overlap.
 */
const audioClip = (number: number, track: number, assetId?: string) =>
  testClip(number, track, { startBeat: number, lengthBeats: 1, ...(assetId && { asset: asset(assetId) }) });
const SNARE_SOURCE = {
  mode: "sample",
  sampleRef: { kind: "projectAsset", asset: asset(SNARE) },
  rootMidiNote: 60,
  pitchTracking: true,
} as const;
const SNARE_PATCH = normalizeSynthPatch({ oscB: { enabled: true, source: SNARE_SOURCE } });

let page: StudioPage;
let projectId: string;
let projectNumber = 300_000;
let files: Record<string, string>;
let missing: UnavailableAsset[];
let planned: (readonly string[])[];
let sendTransfer: (event: object) => void;

beforeAll(async () => {
  page = await openStudioPage();
  // Replacing `on` captures the listener the page registers, which lets `transfer` deliver events
  // by hand. Once unsubscribed, events go nowhere instead of throwing.
  const bridge = globalThis.corvaneDesktop!.localProject as unknown as { on: unknown };
  bridge.on = (_channel: string, listener: typeof sendTransfer) => {
    sendTransfer = listener;
    return () => {
      sendTransfer = () => {};
    };
  };
  page.intercept(async (channel, [, assetId], send) => {
    if (!channel.endsWith("get-project-asset")) return send();
    // An asset without an entry counts as missing here and never uploaded, so it can't arrive.
    // "missing available" splits into a local and a remote state.
    const [localState, remoteState] = (files[String(assetId)] ?? "missing local_only").split(" ");
    return { ok: true, data: { localState, remoteState } };
  });
  onAssetUnavailable((event) => missing.push(event));
});
afterAll(() => page.close());

beforeEach(async () => {
  [files, missing, planned] = [{}, [], []];
  // A fresh project id for each test keeps reports and transfers of an earlier one from matching.
  projectNumber += 1;
  projectId = testId(projectNumber);
  const tracks = [
    testTrack(1, { trackKind: "audio" }),
    testTrack(2, { instrumentSource: { drumPads: { 36: { asset: asset(KICK), label: "Kick" } } } }),
    testTrack(3, { presetId: "Saw Wave", deviceKind: "synth", instrumentSource: { synthPatch: SNARE_PATCH } }),
  ];
  const session = await openProject(
    testProject(projectId, tracks, [
      audioClip(11, 1, VOCALS),
      audioClip(12, 1, PIANO),
      audioClip(21, 2),
      audioClip(22, 2),
      audioClip(31, 3),
    ]),
  );
  expect(session.projectId).toBe(projectId);
  // Vitest runs a function returned from `beforeEach` as cleanup after the test. Changes without
  // geometry leave `planned` untouched.
  return bindProjectionChangeConsumer({
    apply: ({ geometry }: StampedProjectionChange) => void (geometry && planned.push(geometry.clipIds)),
  });
});

const report = (omittedAssetIds: string[], overCapacityAssetIds: string[] = [], reported = projectId) =>
  reportPlaybackAssets({ projectId: reported, omittedAssetIds, overCapacityAssetIds });
const transfer = (assetId: string, transferState: string, fields = {}) =>
  sendTransfer({
    projectId,
    assetId,
    transferState,
    direction: "download",
    bytesTransferred: 1,
    byteLength: 1,
    ...fields,
  });
/** Until the reads that a report or a transfer causes are over. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 20));

it("has the clips planned anew whose sound has arrived, and says once which is missing", async () => {
  files = { [KICK]: "missing available" };
  report([KICK, VOCALS]);
  await settle();
  // VOCALS was announced by the first report and must not be again; only PIANO is new. KICK can
  // still be downloaded, so it isn't announced at all.
  report([KICK, VOCALS], [PIANO]);
  report([VOCALS], [], testId(1));
  await settle();
  expect(missing).toEqual([
    { projectId, assetId: VOCALS, reason: "missing" },
    { projectId, assetId: PIANO, reason: "engine-capacity" },
  ]);
  expect(planned).toEqual([]);

  files = { [KICK]: "present available" };
  // None of these three may plan anything, though the file is already present: one is unfinished,
  // one is an upload, one belongs to another project.
  transfer(KICK, "active");
  transfer(KICK, "completed", { direction: "upload" });
  transfer(KICK, "completed", { projectId: testId(1) });
  await settle();
  expect(planned).toEqual([]);
  transfer(KICK, "completed");
  transfer(VOCALS, "failed");
  await settle();
  // A kit's samples are heard in all clips of its track.
  expect(planned).toEqual([[testId(21), testId(22)]]);
  // KICK's clips were planned after the first completion, so a second adds nothing. PIANO is no
  // longer over capacity in the new report, which plans clip 12.
  transfer(KICK, "completed");
  report([VOCALS]);
  await settle();
  expect(planned.slice(1)).toEqual([[testId(12)]]);
  expect(missing).toHaveLength(2);
});

it("has a synthesizer's clips planned anew when the sample of its oscillator has arrived", async () => {
  files = { [SNARE]: "missing available" };
  report([SNARE]);
  await settle();
  files = { [SNARE]: "present available" };
  transfer(SNARE, "completed");
  await settle();
  expect(planned).toEqual([[testId(31)]]);
});

it("plans again with a file that is here, but not for ever", async () => {
  files = { [VOCALS]: "present local_only" };
  // Six reports of a file that is present yield three plans; after that the asset is announced as
  // missing, once.
  for (let plan = 0; plan < 6; plan++) {
    report([VOCALS]);
    await settle();
  }
  expect(planned).toEqual([[testId(11)], [testId(11)], [testId(11)]]);
  expect(missing).toMatchObject([{ assetId: VOCALS, reason: "missing" }]);
});

it("goes on after a read that failed", async () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  // The getter throws inside the intercepted read of KICK. VOCALS, reported right after, must
  // still be handled.
  Object.defineProperty(files, KICK, {
    get() {
      throw new Error("The bridge broke");
    },
  });
  report([KICK]);
  report([VOCALS]);
  await settle();
  expect(error.mock.calls.join()).toContain("[assetPlayability] playability update failed");
  expect(missing).toMatchObject([{ assetId: VOCALS }]);
  error.mockRestore();
});

it("tells from a record whether the file is here or can come", () => {
  const state = (localState: string, remoteState: string) => assetPlayability({ localState, remoteState } as never);
  expect([state("present", "deleted"), state("missing", "uploading"), state("missing", "failed")]).toEqual([
    "present",
    "pending",
    "unavailable",
  ]);
  // The same states without `isGivenUp` are those of a download still to come, as with KICK in the
  // first test.
  expect(assetPlayability({ localState: "missing", remoteState: "available", isGivenUp: true })).toBe("unavailable");
  expect([state("invalid", "available"), assetPlayability(null)]).toEqual(["unavailable", "unavailable"]);
});

it("lists a kit's pads from low to high", () => {
  const pad = (assetId: string) => ({ asset: asset(assetId), label: assetId });
  // Only 36 and 38 are listed: 128 lies above the highest MIDI note, 127, "kick" is no number, and
  // 40 holds no pad.
  const drumPads = {
    38: pad(SNARE),
    128: pad(PIANO),
    "": pad(PIANO),
    kick: pad(PIANO),
    36: pad(KICK),
    40: null as never,
  };
  expect(listDrumPads({ drumPads }).map(({ midiNote }) => midiNote)).toEqual([36, 38]);
  expect(drumPadSignature({ drumPads })).toBe(`36:${KICK}:${HASH}|38:${SNARE}:${HASH}`);
  expect(drumPadSignature(undefined)).toBe("");
});

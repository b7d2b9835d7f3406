import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { DEFAULT_SYNTH_PATCH } from "@corvane/sound-catalog";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { instrumentInstallService } from "../../library/index.ts";
import { curatedSynthSampleSource } from "../../sampler/synth/curatedSynthSamples.ts";
import { buildPlaybackProjectSnapshot } from "../project/buildPlaybackProjectSnapshot.ts";
import { createSamplePathResolver } from "../samplePaths/createSamplePathResolver.ts";
import { notesAt, playerOf } from "../testing/plannedSong.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import { buildExportRenderRequest } from "./buildExportRenderRequest.ts";
import { ExportSampleSpace } from "./exportSampleSpace.ts";
import { tempoMapBeatsToSeconds } from "./renderDuration.ts";

const player = playerOf({});

// The service is shared by the tests, so a status faked in one would otherwise reach the next.
afterEach(() => vi.restoreAllMocks());

it("renders as long as the composition is, and a moment at least", async () => {
  const project = buildPlaybackProjectSnapshot(projectState([]), ownedState());
  // A bar lasts two seconds here, which makes four bars 8 seconds.
  const request = await buildExportRenderRequest(project, { player, compositionLengthBars: 4 });
  expect(request).toMatchObject({ durationSeconds: 8, playbackPlan: { revisionId: "plan-song-v7-export" } });
  // Without tracks, the setup is the master, its limiter and the transport. The stem below turns
  // the limiter off and loses the second command.
  expect(request.setupBatch.commands.map(({ type }) => type)).toEqual([
    "set_master",
    "set_output_effect",
    "set_transport",
  ]);
  // A bar of four beats at 999 bpm would last about 0.24 seconds, so the shortest render of half a
  // second takes over.
  const quick = { ...project, tempoBpm: 999 };
  const stem = { player, compositionLengthBars: 1, masterOutputLimiter: false };
  expect(await buildExportRenderRequest(quick, stem)).toMatchObject({
    durationSeconds: 0.5,
    setupBatch: { commands: [{ type: "set_master" }, { type: "set_transport" }] },
  });
  // Gives the message as a value, so that the cases below can compare it directly.
  const tooLong = (compositionLengthBars: number, sampleRate: number) =>
    buildExportRenderRequest(project, { player, compositionLengthBars, sampleRate }).catch(({ message }) => message);
  // 301 bars are 602 seconds, two more than any export can last. No rate helps, so the advice is
  // to shorten the song.
  expect(await tooLong(301, 48_000)).toBe(
    "This song lasts 10:02, and an export can last 10:00. Shorten it, or duplicate the project and keep one part in each, moved to its start.",
  );
  const at96 = "and at 96 kHz an export can last 5:47";
  // 180 bars are 360 seconds and the size allows 347 at this rate, so a lower rate is offered.
  expect(await tooLong(180, 96_000)).toBe(`This song lasts 6:00, ${at96}. It fits at 88.2 kHz.`);
  // 600 seconds are exactly the limit of time, which still counts as fitting, but need a lower
  // rate than the song above.
  expect(await tooLong(300, 96_000)).toBe(`This song lasts 10:00, ${at96}. It fits at 48 kHz.`);
  const tempoMap = [
    { startBeat: 0, bpm: 120 },
    { startBeat: 4, bpm: 60 },
  ];
  // The first four beats take 2 seconds at 120 bpm. The two after them take a second each at 60,
  // which makes 4.
  expect([2, 4, 6].map((beats) => tempoMapBeatsToSeconds(beats, tempoMap))).toEqual([1, 2, 4]);
});

it("keeps the solo of a track that plays nothing, which silences the others here too", async () => {
  // The second and third track have no clips and stay in the plan for their solo. The fourth has
  // neither clip nor solo and drops out, so three tracks are expected.
  const tracks = [testTrack(1), testTrack(2, { solo: true }), testTrack(3, { solo: true, trackKind: "audio" })];
  const clip = testClip(1, { trackId: uuid("a", 1), ravoscript: notesAt("1:1") });
  const project = buildPlaybackProjectSnapshot(projectState([...tracks, testTrack(4)], [clip]), ownedState());
  const { playbackPlan } = await buildExportRenderRequest(project, { player });
  expect(playbackPlan.tracks.map(({ solo, eventLanes }) => [solo, eventLanes.length])).toEqual([
    [false, 1],
    [true, 0],
    [true, 0],
  ]);
});

it("names the instrument that an export lacks, and waits for one that is being downloaded", async () => {
  const track = testTrack(1, { name: "Keys", presetId: "GrandPiano:default" });
  // Has no clip, so its instrument is neither waited for nor named in the message.
  const silent = testTrack(2, { presetId: "Violin:default" });
  const clip = testClip(1, { trackId: uuid("a", 1), ravoscript: notesAt("1:1") });
  const project = buildPlaybackProjectSnapshot(projectState([track, silent], [clip]), ownedState());
  // The spies read this object at each call, so changing its status later is enough to end the
  // download.
  const record = { displayName: "Grand Piano", status: "installing" };
  vi.spyOn(instrumentInstallService, "getInstallRecord").mockImplementation(() => record as never);
  vi.spyOn(instrumentInstallService, "getStatus").mockImplementation(() => record.status as never);
  const listeners = new Set<() => void>();
  vi.spyOn(instrumentInstallService, "subscribe").mockImplementation((listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  });
  // Not awaited yet: the export is to hang on the download. The catch is attached at once, so the
  // rejection is handled whenever it comes.
  const result = buildExportRenderRequest(project, { player }).catch(({ message }) => message);
  // The export has to be listening before the status changes, or the call to the listeners below
  // would reach nobody.
  await vi.waitFor(() => expect(listeners.size).toBe(1));
  // A failed download ends the waiting, and the instrument then counts as missing.
  record.status = "failed";
  for (const listener of listeners) listener();
  expect(await result).toBe(
    "“Grand Piano” isn't downloaded, so “Keys” can't be exported. Download it in the track's list of sounds first.",
  );
  // The export has to unsubscribe once its waiting is over.
  expect(listeners.size).toBe(0);
});

it("says that an instrument couldn't be loaded, and doesn't ask for patience", async () => {
  const track = testTrack(1, { name: "Drums", presetId: "StandardKit1:default" });
  const clip = testClip(1, { trackId: uuid("a", 1), ravoscript: notesAt("1:1") });
  const project = buildPlaybackProjectSnapshot(projectState([track], [clip]), ownedState());
  // Installed, yet the player has no loaded sampler for the track. That is what sets this message
  // apart from the one about a download.
  vi.spyOn(instrumentInstallService, "getInstallRecord").mockReturnValue({ status: "installed" } as never);
  vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
  await expect(buildExportRenderRequest(project, { player })).rejects.toThrow(
    "“Drums” can't be exported: its instrument couldn't be loaded. Make sure that your disk has room, then try again.",
  );
});

it("names the track whose synthesizer lacks a sample", async () => {
  // The options hold no resolver for paths, so the curated sample can't be found and the error has
  // to name the track.
  const oscA = { ...DEFAULT_SYNTH_PATCH.oscA, enabled: true, source: curatedSynthSampleSource("kick-transient") };
  const instrumentSource = { synthPatch: { ...DEFAULT_SYNTH_PATCH, oscA } };
  const track = testTrack(1, { name: "Lead", presetId: "Sine Wave", instrumentSource });
  const clip = testClip(1, { trackId: uuid("a", 1), ravoscript: notesAt("1:1") });
  const project = buildPlaybackProjectSnapshot(projectState([track], [clip]), ownedState());
  await expect(buildExportRenderRequest(project, { player })).rejects.toThrow(
    "A sample of the synthesizer on “Lead” isn't on this computer, so it can't be exported. Check your connection, then export again.",
  );
});

it("tells a full disk from a sample that isn't there", async () => {
  // Registered before the first stub, so the globals come back even if an expectation fails.
  // Restoring mocks doesn't undo them.
  onTestFinished(() => void vi.unstubAllGlobals());
  // A new response for each match, because a body can be read just once.
  vi.stubGlobal("caches", { open: async () => ({ match: async () => new Response("sound") }) });
  const write = vi.fn();
  // The host refuses both times: a request without bytes is a lookup that misses, one with bytes
  // is a write whose message the test picks.
  const reply = async ({ bytes }: { bytes?: Uint8Array }) => ({
    ok: false,
    error: { message: bytes ? write() : "miss" },
  });
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { materializeInstrumentSampleCache: reply } });
  const resolve = createSamplePathResolver();
  const sample = { bufferKey: "C4", sampleUrl: "/instruments/Piano/C4.ogg", instrumentId: "Piano", presetId: "Piano" };
  // A full disk has to reject, with the text in front of the cause cut off, since trying other
  // samples wouldn't help.
  write.mockReturnValueOnce('Failed to materialize instrument sample "C4": ENOSPC: no space left on device, write');
  await expect(resolve(sample)).rejects.toThrow(/^ENOSPC: no space left/);
  // Another failed write concerns this one sample and resolves to undefined, as if the file
  // weren't there.
  write.mockReturnValueOnce("Instrument sample bytes must be non-empty");
  expect(await resolve(sample)).toBeUndefined();
});

it("gives each sample of an export one buffer, for whatever plays it", async () => {
  const space = new ExportSampleSpace("song", async ({ sampleUrl }) => (sampleUrl === "gone" ? null : `/${sampleUrl}`));
  const asset = { assetId: "voice", contentHash: "hash", byteLength: 3 };
  const sample = { instrumentId: "Piano", presetId: "Piano:default", bufferKey: "c4" };
  // All six are asked for at once, so the repeated ones meet a registration that is still under
  // way.
  const [clip, pad, one, same, gone, unreadable] = await Promise.all([
    space.projectAsset(asset, "clip"),
    space.projectAsset(asset, "instrument"),
    space.instrumentSample({ ...sample, sampleUrl: "c4.wav" }),
    space.instrumentSample({ ...sample, sampleUrl: "c4.wav" }),
    space.instrumentSample({ ...sample, sampleUrl: "gone" }),
    space.instrumentSample({ ...sample, sampleUrl: "c4.txt" }),
  ]);
  // The sample without a path and the one whose file type can't be registered both give undefined,
  // and don't reject.
  expect([pad, same, gone, unreadable]).toEqual([clip, one, undefined, undefined]);
  expect(clip).toBeGreaterThan(2_000_000_000);
  // Two registrations remain of six requests. The recording counts as an instrument's although the
  // clip asked first, and it leads the list because its number was drawn before any path was
  // resolved.
  expect(space.sampleRegistrations()).toMatchObject([
    { kind: "projectAsset", assetId: `project-audio-content-${clip}-hash`, usage: "instrument" },
    { assetId: expect.stringMatching(/^Export_/), absolutePath: "/c4.wav", format: "wav", bufferId: one },
  ]);
  expect(() => space.assetIdForBufferId(1)).toThrow("Export buffer 1 has no registration");
});

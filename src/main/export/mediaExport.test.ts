/*
 * Runs whole exports against the real project store, audio host and encoder, and checks the
 * answers, the files on disk and what is left of temporary renders. Before each test a studio is
 * built with a seeded song and an empty folder. A test sets user.picks to answer the destination
 * dialog, sends a request through run, and then reads asked, page.heard or leftovers. The last
 * tests send malformed requests, and call the registered handlers from a page of another address.
 */
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  buildProjectAudioContentAssetId,
  type ExportRenderPlan,
  type MediaExportRequest,
  type MediaExportResult,
  type MediaExportSummary,
  type MixSampleRegistration,
  type ProjectMixSampleRegistration,
} from "@corvane/agent";
import type { Desktop, FileFilter, PageRequest } from "@corvane/desktop";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { openPage } from "../audioSidecar/testing/openPage.ts";
import { openService } from "../audioSidecar/testing/openService.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { closeLocalProjectRepository, getLocalProjectRepository } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID } from "../localProject/testing/projects.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { createDialogDestinationChooser } from "./destinationChooser.ts";
import { MediaExportCoordinator } from "./mediaExportCoordinator.ts";
import { resolveRavoEncodePath } from "./ravoEncodePath.ts";
import { registerMediaExportIpc } from "./registerMediaExportIpc.ts";
import { exportRequest, renderPlan, song } from "./testing/song.ts";

const root = join(import.meta.dirname, "..", "..", "..");

/** The real store, audio host and encoder; only the user who answers the dialogs is played. */
async function openStudio() {
  const { service, userDataPath } = openService();
  // Registered before the repository is first used, so it is closed even when seeding the song
  // fails.
  onTestFinished(closeLocalProjectRepository);
  await getLocalProjectRepository().seedProjectStateIfAbsent(song);
  const folder = temporaryDirectory();
  const asked: { title?: string; startPath?: string; filters?: FileFilter[] }[] = [];
  // The dialogs look this up on the object at each call, so a test can replace picks after the
  // studio is built. A null stands for a user who closes the dialog.
  const user = { picks: async (_startPath: string): Promise<string | null> => folder };
  const pick = async (options: (typeof asked)[number]) => {
    asked.push(options);
    return user.picks(options.startPath!);
  };
  const page = openPage();
  const coordinator = new MediaExportCoordinator({
    getMainWindow: () => null,
    chooser: createDialogDestinationChooser(
      {
        // A dialog for several paths answers with a list, so a dismissed one has to become an
        // empty list instead of one that holds null.
        openFiles: async (options) => [await pick(options)].filter((path) => path !== null),
        saveFile: pick,
      },
      folder,
    ),
    getSurroundings: () => ({
      repo: getLocalProjectRepository(),
      audioHost: service,
      userDataPath,
      encoderPath: resolveRavoEncodePath({ isPackaged: false, appPath: root, resourcesPath: root, env: {} }),
    }),
  });
  // The request is cloned, so nothing the coordinator does to it can reach the object a test sends
  // again or compares with.
  const run = (request: MediaExportRequest) => coordinator.runWithChooser(page, structuredClone(request));
  // The names of the renders still in the work folder. An export is expected to clear its own,
  // whether it succeeds or stops halfway.
  const leftovers = () => readdirSync(join(userDataPath, "audio-offline-renders"));
  return { service, coordinator, page, run, folder, asked, user, leftovers };
}

let studio: Awaited<ReturnType<typeof openStudio>>;
// A new studio each time keeps the counts apart: asked, page.heard and the folder start out empty
// in each test.
beforeEach(async () => {
  studio = await openStudio();
});

/** The samples of a WAV file of floats. */
function samplesOf(path: string): Float32Array {
  const file = readFileSync(path);
  // The search starts at 12, after the RIFF tag, the size and the WAVE tag. Four bytes of tag and
  // four of length come before the samples, hence the 8 below.
  const data = file.indexOf("data", 12, "latin1");
  // Copying into a new Uint8Array makes the bytes start at offset 0 of their own buffer. A
  // Float32Array right on the file's buffer would need an offset divisible by four, and would have
  // to leave out whatever else that buffer holds.
  return new Float32Array(new Uint8Array(file.subarray(data + 8, data + 8 + file.readUInt32LE(data + 4))).buffer);
}

const updateProject = (updates: { tempo: number } | { loopEnabled: boolean }) =>
  getLocalProjectRepository().applyLocalMutation({
    projectId: PROJECT_ID,
    clientOpId: "update",
    ops: [{ type: "project.update", updates }],
  });

/**
 * The level of the loudest sample, so 0.5 gives about -6. The floor of 1e-12 makes silence -240
 * instead of minus infinity.
 */
const decibels = (samples: Float32Array) =>
  20 * Math.log10(samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 1e-12));

describe("an export", () => {
  it("writes what the audio host plays, and stems that add up to it", async () => {
    const { run, folder, user, service, page, asked, leftovers } = studio;
    // Accepts the path that the dialog offers, which shows that the suggested name is the one
    // written.
    user.picks = async (path) => path;
    const mixed = await run(exportRequest("export_mix", "mix"));
    expect(asked[0]).toMatchObject({ title: "Export mix", startPath: join(folder, "Wait.wav") });
    const levels = { peakDbfs: expect.any(Number), clippedSamples: 0 };
    expect(mixed).toMatchObject({
      status: "success",
      export: { destination: { kind: "file", displayName: "Wait.wav" }, files: [{ fileName: "Wait.wav", levels }] },
    });
    // Neither the answer nor the progress events may contain the folder's path; the page gets the
    // display name alone.
    expect(JSON.stringify([mixed, page.heard])).not.toContain(folder);
    expect(page.heard).toEqual([
      { requestId: "request-mix", clientOpId: "mix", projectId: PROJECT_ID, phase: "committing" },
    ]);

    const mix = samplesOf(join(folder, "Wait.wav"));
    // Two channels for two seconds at 48,000 samples a second, interleaved: 192,000 values.
    expect(mix).toHaveLength(2 * 2 * 48_000);
    // A range instead of an exact level: loud enough to prove that something sounds, and below
    // full scale.
    expect(decibels(mix)).toBeGreaterThan(-30);
    expect(decibels(mix)).toBeLessThan(-1);
    // The same plan is rendered once more without the export, as the reference that the written
    // file is compared with.
    const { pcmPath } = await service.renderOfflineToPcmFile({ ...renderPlan(), channels: 2 });
    const heard = new Float32Array(new Uint8Array(readFileSync(pcmPath)).buffer);
    const renderDifference = decibels(mix.map((sample, index) => sample - heard[index]));

    user.picks = async () => folder;
    const stems = await run(exportRequest("export_stems", "stems"));
    expect(stems).toMatchObject({ export: { files: [{ fileName: "Bass.wav" }, { fileName: "Lead.wav" }] } });
    const [bass, lead] = ["Bass.wav", "Lead.wav"].map((name) => samplesOf(join(folder, name)));
    expect([bass.length, lead.length]).toEqual([mix.length, mix.length]);
    // Index 96,000 is the start of the second second, as each moment takes two values. The bass
    // has ended by then, so its stem must be padded with exact zeros to the length of the mix.
    expect(bass.subarray(2 * 48_000).every((sample) => sample === 0)).toBe(true);
    const stemDifference = decibels(mix.map((sample, index) => sample - bass[index] - lead[index]));
    // Identical samples would give -240. A limit of -90, a difference of about 0.00003, leaves
    // room for rounding when the stems are added up.
    expect(renderDifference).toBeLessThan(-90);
    expect(stemDifference).toBeLessThan(-90);
    // The one left is the reference render made above, which the test asked for itself; those of
    // the two exports must be gone.
    expect(leftovers()).toHaveLength(1);
  });

  it("says how long its files are, and which are silent", async () => {
    // The bass track is muted inside its own plan, so its stem renders as pure silence and still
    // has to be written at full length.
    const muted = renderPlan(0);
    const [bass] = muted.playbackPlan.tracks;
    const stemPlans = [
      {
        trackId: "bass",
        name: "Bass",
        plan: { ...muted, playbackPlan: { ...muted.playbackPlan, tracks: [{ ...bass, mute: true }] } },
      },
      { trackId: "lead", name: "Lead", plan: renderPlan(1) },
    ];
    const stems = await studio.run(exportRequest("export_stems", "stems", { stemPlans }));
    const levels = { peakDbfs: expect.any(Number), clippedSamples: 0 };
    const byteLength = expect.any(Number);
    expect(stems).toMatchObject({ status: "success" });
    // A silent file is marked isSilent and has no levels, while one that sounds has levels and no
    // isSilent.
    expect((stems as { export: MediaExportSummary }).export.files).toEqual([
      { fileName: "Bass.wav", byteLength, isSilent: true, durationSeconds: 2 },
      { fileName: "Lead.wav", byteLength, levels, durationSeconds: 2 },
    ]);
  });

  it("plays the project's own sounds, and leaves them with the audio host no longer than that", async () => {
    const { run, folder, user, service } = studio;
    user.picks = async () => join(folder, "Song.mp3");
    const sourcePath = join(folder, "tone.wav");
    writeTone(sourcePath);
    const tone = { projectId: PROJECT_ID, assetId: "tone", sourcePath, mediaType: "audio/wav" };
    const { contentHash, byteLength } = await getLocalProjectRepository().importCollectedAsset(tone);
    const bufferId = 2_000_000_001;
    // The asset id is built from the content hash and the buffer id, so it must agree with both
    // fields beside it; the second bad registration below breaks just that.
    const sample: ProjectMixSampleRegistration = {
      kind: "projectAsset",
      assetId: buildProjectAudioContentAssetId(contentHash!, bufferId),
      projectAssetId: "tone",
      contentHash: contentHash!,
      byteLength,
      bufferId,
      usage: "clip",
    };
    // Spied on without being replaced: the audio host still releases the sound, and the test can
    // count how often.
    const release = vi.spyOn(service, "releaseSampleAsset");
    const mix = (clientOpId: string, ...sampleRegistrations: ExportRenderPlan["sampleRegistrations"]) =>
      run(
        exportRequest("export_mix", clientOpId, {
          mixPlan: { ...renderPlan(), sampleRegistrations },
          encoding: { format: "mp3", bitrateKbps: 192, sampleRate: 48_000 },
        }),
      );
    expect(await mix("good", sample)).toMatchObject({ export: { files: [{ fileName: "Song.mp3" }] } });
    expect(release.mock.calls).toEqual([[sample.assetId]]);

    // Names a file by its path instead of an asset of the project. The file exists and is the very
    // tone that was imported, so it can't be refused for being unreadable.
    const secret = { ...sample, kind: undefined, assetId: "Export_secret", absolutePath: sourcePath, format: "wav" };
    // Each differs from the good sample in one way: a byte length that isn't the stored one, an id
    // that isn't built from the hash, and a path in place of a project asset.
    const bad = [{ ...sample, byteLength: 1 }, { ...sample, assetId: "tone" }, secret as MixSampleRegistration];
    for (const [index, registration] of bad.entries()) {
      expect(await mix(`bad ${index}`, sample, registration)).toMatchObject({ code: "asset_failed" });
      // The good sample goes first in each of these exports and must be released though the next
      // one is refused. With one release from the successful export, the totals are 2, 3 and 4.
      expect(release).toHaveBeenCalledTimes(2 + index);
    }
  });

  it("says before it renders a song that its folder can't be used", async () => {
    const { run, service, folder, user } = studio;
    const render = vi.spyOn(service, "renderOfflineToPcmFile");
    // The folder named gone was never made, so the destination can't be written to. Finding that
    // out before rendering spares the user a long wait for nothing.
    user.picks = async () => join(folder, "gone", "Song.wav");
    expect(await run(exportRequest("export_mix", "mix"))).toMatchObject({ status: "failure", code: "write_failed" });
    expect(render).not.toHaveBeenCalled();
  });

  it("goes on when only the loop is switched on meanwhile", async () => {
    const { run, service } = studio;
    // Bound before the spy takes the method's place; looked up later, it would be the mock, which
    // would then call itself.
    const render = service.renderOfflineToPcmFile.bind(service);
    vi.spyOn(service, "renderOfflineToPcmFile").mockImplementationOnce(async (...request) => {
      // The project changes while the first stem renders, but the loop has no part in what is
      // exported, so the export must go on.
      await updateProject({ loopEnabled: true });
      return render(...request);
    });
    expect(await run(exportRequest("export_stems", "stems"))).toMatchObject({ status: "success" });
  });

  it("stops and writes nothing when the project changes meanwhile", async () => {
    const { run, service, folder, leftovers } = studio;
    const render = service.renderOfflineToPcmFile.bind(service);
    let renders = 0;
    vi.spyOn(service, "renderOfflineToPcmFile").mockImplementation(async (request, signal) => {
      // The first stem is already rendered when the tempo changes, so the test also covers
      // clearing up a finished render. Waiting for the abort proves that the change itself stops
      // the export: without it the test would run into its time limit.
      if (++renders === 2) {
        await updateProject({ tempo: 90 });
        await once(signal!, "abort");
      }
      return render(request, signal);
    });
    expect(await run(exportRequest("export_stems", "stems"))).toMatchObject({
      status: "failure",
      code: "readiness_blocked",
    });
    // Two renders were begun, nothing reached the user's folder, and no temporary render stayed
    // behind, not even the finished first one.
    expect([renders, readdirSync(folder), leftovers()]).toEqual([2, [], []]);
    // A new clientOpId, but still the revision from before the tempo change. It is refused before
    // the dialog, so only the first export has asked for a folder.
    expect(await run(exportRequest("export_stems", "later"))).toMatchObject({
      message: "The project revision changed before export",
    });
    expect(studio.asked).toHaveLength(1);
  });
});

describe("an export of MIDI", () => {
  it("is written once, however often it is asked for", async () => {
    const { run, folder, asked } = studio;
    const request = exportRequest("export_midi", "midi");
    // Both have the same clientOpId and differ in requestId, and the second arrives while the
    // first is running. It must join that run instead of opening a second dialog.
    const [first, joined] = await Promise.all([run(request), run({ ...request, requestId: "again" })]);
    expect(first).toMatchObject({ export: { files: [{ fileName: "Bass.mid" }, { fileName: "Lead.mid" }] } });
    const { export: written } = first as Extract<MediaExportResult, { status: "success" }>;
    expect(joined).toEqual({ status: "success", export: { ...written, idempotent: true } });
    // Asked again after the end, the export is answered from its stored result, marked replayed as
    // well as idempotent, and nothing new is written.
    expect(await run(request)).toEqual({ status: "success", export: { ...written, idempotent: true, replayed: true } });
    // The same clientOpId with another action is refused, since the stored MIDI result can't
    // answer a request for a mix.
    expect(await run(exportRequest("export_mix", "midi"))).toMatchObject({
      kind: "mix",
      message: "clientOpId was reused with a different export action or revision",
    });
    expect([asked.length, readdirSync(folder)]).toEqual([1, ["Bass.mid", "Lead.mid"]]);
  });

  it("ends where it is cancelled before there is a destination, and may be tried again", async () => {
    const { run, folder, user, asked, coordinator, page } = studio;
    const request = exportRequest("export_midi", "midi");
    const cancel = () => coordinator.cancel({ requestId: request.requestId });
    // A cancel may arrive before its request has started. It is accepted and remembered, so the
    // run that follows ends without a dialog.
    expect([coordinator.cancel({}), cancel()]).toEqual([{ ok: false, error: "requestId is required" }, { ok: true }]);
    expect(await run(request)).toEqual({ status: "cancelled", kind: "midi" });
    expect(asked).toEqual([]);

    // The cancel comes while the dialog is open and a folder is chosen all the same. The earlier
    // cancel is used up by now, or the dialog would not open at all.
    user.picks = async () => {
      cancel();
      return folder;
    };
    expect(await run(request)).toEqual({ status: "cancelled", kind: "midi" });
    expect([page.heard, readdirSync(folder)]).toEqual([[], []]);

    user.picks = async () => folder;
    // The same request with the same clientOpId goes through, so a cancelled run is not kept as a
    // result to replay.
    expect(await run(request)).toMatchObject({ status: "success" });
  });

  it("puts its files beside those that are there, and none when one can't be written", async () => {
    const { run, folder } = studio;
    writeFileSync(join(folder, "bass.mid"), "mine");
    const note = { pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 };
    const track = (trackId: string, name?: string, notes = [note]) => ({ trackId, name, notes });
    // One track without a name, one whose name has only forbidden characters, one without notes,
    // and two names that differ in case alone.
    const tracks = [track("5"), track("4", "???"), track("3", "empty", []), track("2", "bass"), track("1", "Bass")];
    // The order names track 2 twice and an unknown x; both are passed over, and tracks it leaves
    // out follow in their own order: 2, 1, 5, 4. Track 3 has no notes and gets no file.
    const midi = { tracks, tempo: 120, trackOrder: ["2", "x", "1", "2"] };
    // Names are compared without regard to case. The folder has bass.mid, so bass becomes bass
    // (2). Bass is the second of its name in the export and so Bass (2), which now clashes with
    // bass (2) and gets another number. Tracks 5 and 4 have no usable name and are called by their
    // place, third and fourth.
    const names = ["bass (2).mid", "Bass (2) (2).mid", "Track 3.mid", "Track 4.mid"];
    // A tempo of 0 can't be turned into a MIDI file, and the folder must then look as it did
    // before.
    const failed = await run(exportRequest("export_midi", "bad", { midi: { ...midi, tempo: 0 } }));
    expect(failed).toMatchObject({ code: "render_failed", message: "The export could not be rendered." });
    expect(readdirSync(folder)).toEqual(["bass.mid"]);

    const { export: written } = (await run(exportRequest("export_midi", "good", { midi }))) as { export: object };
    expect(written).toMatchObject({ files: names.map((fileName) => ({ fileName })) });
    expect(readFileSync(join(folder, "bass.mid"), "utf8")).toBe("mine");
  });
});

// Each fault is spread over a request for a mix that is valid otherwise, so the message can come
// from that fault alone. All are refused before a dialog opens.
it.each<[object, string]>([
  [{ action: "export_video" }, "Unsupported export action"],
  [{ workingGeneration: -1 }, "workingGeneration is required"],
  [{ clientOpId: " " }, "clientOpId is required"],
  [{ projectId: "other" }, "readiness project binding mismatch"],
  [{ action: "export_stems" }, "readiness kind binding mismatch"],
  [{ encoding: { format: "flac", bitDepth: "32f", sampleRate: 48_000 } }, "encoding is invalid"],
  [{ encoding: { format: "wav", bitDepth: 16, sampleRate: 48_000, bitrateKbps: 128 } }, "encoding is invalid"],
  [
    { encoding: { format: "wav", bitDepth: 16, sampleRate: 44_100 } },
    "render plan sample rate does not match encoding",
  ],
  [{ bounce: { trackId: "" } }, "bounce.trackId is required"],
])("refuses a request with %j", async (fault, message) => {
  const { run, asked } = studio;
  const answer = await run({ ...exportRequest("export_mix", "mix"), ...fault } as MediaExportRequest);
  expect(answer).toMatchObject({ status: "failure", code: "destination_invalid", message });
  expect(asked).toEqual([]);
});

it("answers a stranger with a failure of what it asked for", async () => {
  const handlers = new Map<string, (request: PageRequest, input: unknown) => unknown>();
  registerMediaExportIpc({
    desktop: {
      requests: { handle: (name: string, handler: () => unknown) => void handlers.set(name, handler) },
      app: { path: () => studio.folder },
    } as unknown as Desktop,
    getMainWindow: () => null,
    assertTrustedSender: assertTrustedRendererSender,
  });
  const request = { sender: openPage("https://elsewhere.example/") };
  const ask = (name: string, input: unknown) => handlers.get(`media-export/${name}`)!(request, input);
  // The kind is taken from the request, but the message gives no reason, and the answer is a
  // normal failure instead of a rejected call.
  expect(await ask("run-with-chooser", exportRequest("export_midi", "midi"))).toEqual({
    status: "failure",
    kind: "midi",
    code: "write_failed",
    message: "Export failed",
  });
  expect(await ask("cancel", { requestId: "1" })).toMatchObject({ ok: false });
});

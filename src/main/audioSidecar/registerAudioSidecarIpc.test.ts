/*
 * Calls the IPC handlers of the audio sidecar as a page would, with the shared service and a host
 * process behind them. The handlers are caught in a map while they are registered; one helper
 * calls them and answers with the whole result, another unwraps its data or throws. Each test gets
 * its own data folder and page, and ends with the service shut down and the repository closed. The
 * tests go from refused calls through the device, playback and samples to a shutdown with a host
 * that hangs.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  type AudioIoPreferences,
  type AudioSidecarIpcResult,
  audioSidecarEdge,
  audioSidecarSubscriptionEdge,
  playbackPlanSimpleSynthClip as plan,
  type SidecarDiagnostics,
  type SidecarEventLine,
  type SidecarVersionPayload,
} from "@corvane/agent";
import type { PageRequest } from "@corvane/desktop";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { closeLocalProjectRepository, getLocalProjectRepository } from "../localProject/localProjectRepository.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID } from "../localProject/testing/projects.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { registerAudioSidecarIpc } from "./registerAudioSidecarIpc.ts";
import { getAudioSidecarService, shutdownAudioSidecarService } from "./sharedService.ts";
import { openPage } from "./testing/openPage.ts";
import { quietHost } from "./testing/quietHost.ts";
import { writeTone } from "./testing/writeTone.ts";

const config = {
  version: 4,
  sampleRate: 48_000,
  blockSize: 128,
  maxTracks: 256,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
};
/**
 * The plan is installed under this fence, and the transport command names the same one, so that
 * both speak of one plan.
 */
const fence = { rendererEpoch: "page-1", audioGeneration: 1 };
const envelope = { ...fence, sessionId: "session" };
const channels = { ...audioSidecarEdge, ...audioSidecarSubscriptionEdge };

let userData: string;
let page: ReturnType<typeof openPage>;
/**
 * It outlives a test, but each registration puts its new handlers over the old ones of the same
 * names.
 */
const handlers = new Map<string, (request: PageRequest, ...args: unknown[]) => unknown>();

beforeEach(() => {
  quietHost();
  userData = temporaryDirectory();
  // The checks of sample paths ask for this folder by a function, not by an argument, so it has to
  // be set before a handler is called.
  setUserDataDirectory(userData);
  page = openPage();
  registerAudioSidecarIpc({
    desktop: {
      app: { isPackaged: false } as never,
      requests: { handle: (name: string, handler: never) => void handlers.set(name, handler) } as never,
    },
    assertTrustedSender: assertTrustedRendererSender,
  });
  // The service and the repository are shared, so without this a test's host and open store would
  // reach into the next one.
  onTestFinished(async () => {
    await shutdownAudioSidecarService();
    closeLocalProjectRepository();
  });
});

async function ask(method: keyof typeof channels, ...args: unknown[]): Promise<AudioSidecarIpcResult> {
  // Cloning both ways stands in for the passage between processes: what can't be cloned fails
  // here, and neither side gets hold of the other's objects.
  const answer = await handlers.get(channels[method].name)!({ sender: page } as never, ...structuredClone(args));
  return structuredClone(answer) as AudioSidecarIpcResult;
}

/**
 * For calls that should succeed. A refusal ends the test with its method, code and message,
 * instead of a puzzling undefined later on.
 */
async function get<Data>(method: keyof typeof channels, ...args: unknown[]): Promise<Data> {
  const answer = await ask(method, ...args);
  if (!answer.ok) throw new Error(`${method}: ${answer.error.code}: ${answer.error.message}`);
  return answer.data as Data;
}

it("answers only the studio's page, and says what went wrong", async () => {
  const stranger = openPage("https://example.com/");
  // The handler is called directly, because the helper would send the test's own page along. The
  // refusal is an answer with a code, not a thrown error.
  const answer = await handlers.get("audio-sidecar/version")!({ sender: stranger } as never);
  const binaryPath = expect.stringMatching(/ravo-audio-host$/);
  const failure = { code: "runtime_error", recoverable: false, binaryPath };
  expect(answer).toEqual({ ok: false, error: { ...failure, message: "Untrusted IPC sender for audio sidecar" } });
  expect(await ask("unregisterSampleAsset", "unknown")).toMatchObject({ ok: false, error: { code: "unknown_asset" } });
  expect((await get<SidecarVersionPayload>("ensureStarted")).engineAbiVersion).toBe(4);
});

// Each row holds a method, its arguments and the message. An empty list of arguments means that
// the handler finds no payload at all. The wrong part is in the arguments themselves, so no host
// is needed to notice it.
it.each<[keyof typeof channels, unknown[], string]>([
  ["configure", [{}], "Invalid AudioEngineConfig shape or ABI version"],
  ["commandBatch", [{}], "Invalid AudioEngineCommandBatch shape or ABI version"],
  ["setAudioIoPreferences", [{ bufferFrames: 5 }], "bufferFrames must be one of 128, 256, or 512"],
  ["resolveProjectAssetPath", [], "resolve_project_asset_path requires a payload object"],
  ["resolveProjectAssetPath", [{ projectId: "p" }], "resolve_project_asset_path requires assetId"],
  ["registerSampleAsset", [{}], "register_sample_asset requires a valid registration payload"],
  ["registerProjectSampleAsset", [{}], "Project sample registration requires trusted asset identity"],
  ["materializeInstrumentSampleCache", [{ relativeSamplePath: "a/b.wav" }], "Instrument sample cache miss: a/b.wav"],
  ["forgetInstrumentSampleCache", [["../x.wav"]], 'Relative path escapes project root: "../x.wav"'],
  ["unregisterSampleAsset", ["../x"], 'Unsafe asset id "../x"'],
  ["renderOffline", [], "render_offline requires a request payload object"],
  ["analyzeOffline", ["x".repeat(257), {}], "analyze_offline requires a bounded request id"],
  ["installPlaybackPlan", [{}, envelope], "install_playback_plan requires a valid playback plan"],
  ["clearPlaybackPlan", [{}], expect.stringContaining("clear_playback_plan requires a playback plan envelope")],
  ["closeAnalysisLease", [""], "Audio analysis lease token is invalid."],
])("refuses a wrong call of %s before there is a host (%#)", async (method, args, message) => {
  expect(await ask(method, ...args)).toMatchObject({ ok: false, error: { message } });
  // A wrong call must not have started the host on its way to being refused.
  expect(getAudioSidecarService().host.isProcessAlive).toBe(false);
});

describe("the device", () => {
  it("is opened anew when its settings change, and only then", async () => {
    // Only the offset is given, and the buffer size is filled in with its default of 256.
    const settings = await get<AudioIoPreferences>("setAudioIoPreferences", { recordingOffsetMs: 12 });
    expect(settings).toMatchObject({ recordingOffsetMs: 12, bufferFrames: 256 });
    // The offset doesn't concern the device, so nothing had to be started for it.
    expect(getAudioSidecarService().host.isProcessAlive).toBe(false);
    // The buffer size does concern it: the host now runs and its device is open, without a call to
    // open it.
    await get("setAudioIoPreferences", { bufferFrames: 512 });
    expect(await get("getDiagnostics")).toMatchObject({ deviceOpen: true, bufferFrames: 512 });

    // The old choice must not come back as the default's.
    const openDevice = vi.spyOn(getAudioSidecarService(), "openDevice").mockRejectedValueOnce(new Error("unplugged"));
    // The opening fails just once, and the failure has to reach the page. From the next line on
    // each opening succeeds without touching a device.
    expect(await ask("setAudioIoPreferences", { outputDeviceId: "gone" })).toMatchObject({ ok: false });
    openDevice.mockResolvedValue({} as never);
    await get("setAudioIoPreferences", { outputDeviceId: "speakers" });
    await get("setAudioIoPreferences", { outputDeviceId: null });
    // Null stands for the default device. The last opening must carry it, and neither "gone" nor
    // "speakers", while the 512 frames set earlier are kept.
    expect(openDevice).toHaveBeenLastCalledWith({ deviceId: null, bufferFrames: 512, sampleRate: null });
    expect(await get("getAudioIoPreferences")).toMatchObject({ outputDeviceId: null, recordingOffsetMs: 12 });
  });
});

it("silences what a page played that has gone", async () => {
  // Comes first, because the page's list of heard events is what shows below that it plays.
  await get("subscribeEvents");
  await get("openDevice", { deviceId: null });
  await get("configure", config);
  await get("installPlaybackPlan", plan, envelope);
  const commands = [{ type: "set_transport", playing: true, positionBeats: 0, planFence: fence }];
  await get("commandBatch", { version: 4, sequence: 7, commands });
  const isHeard = () =>
    (page.heard as SidecarEventLine[]).some(({ payload }) => (payload as SidecarDiagnostics).playing);
  // The host tells of its playing by an event, some time after the batch was answered.
  await vi.waitFor(() => expect(isHeard()).toBe(true));

  // One more batch of the page's arrives after the host was asked for the last one's number.
  const { host } = getAudioSidecarService();
  // Taken before the spy is set, so that the late batch reaches the host without being counted
  // among the spy's calls.
  const requestRunning = host.requestRunning.bind(host);
  const late = vi.spyOn(host, "requestRunning").mockImplementationOnce(async (...request) => {
    const reply = await requestRunning(...request);
    await requestRunning("command_batch", { batch: { version: 4, sequence: 8, commands: [] } });
    return reply;
  });
  page.close();
  // Clearing the plan is the last request of the clean-up, so the batches can be counted once it
  // is seen.
  await vi.waitFor(() => expect(late.mock.calls.at(-1)?.[0]).toBe("clear_playback_plan"));
  // Both are the service's own. The number it had asked for was 7, but the late batch took 8 in
  // the meantime, so one attempt wasn't enough.
  expect(late.mock.calls.filter(([type]) => type === "command_batch")).toHaveLength(2);
  // Asks the service itself, since the page has gone. The voices are looked at too: a transport
  // that stands still doesn't prove silence.
  const diagnostics = () => getAudioSidecarService().getDiagnostics();
  await vi.waitFor(async () => {
    expect(await diagnostics()).toMatchObject({ playing: false, activePlaybackSynthVoiceCount: 0 });
  });
});

describe("samples", () => {
  // Asks the host anew each time, so it shows what is really held there and not what the service
  // remembers.
  const count = async () => (await get<SidecarDiagnostics>("getDiagnostics")).sampleBufferCount;

  it("of instruments are registered from their cache alone", async () => {
    const source = join(temporaryDirectory(), "c4.wav");
    writeTone(source);
    const file = { relativeSamplePath: "piano/c4.wav", bytes: new Uint8Array(readFileSync(source)) };
    const { absolutePath } = await get<{ absolutePath: string }>("materializeInstrumentSampleCache", file);
    // Without bytes the call only looks the file up. Here it is found, so nothing is written; a
    // miss would be an error.
    const found = await get("materializeInstrumentSampleCache", { relativeSamplePath: "piano/c4.wav" });
    expect(found).toEqual({ absolutePath, materialized: false });
    await get("materializeInstrumentSampleCache", { ...file, relativeSamplePath: "piano/d4.wav" });
    // Only the first of the two was ever written. The second is passed over without an error and
    // isn't counted.
    const removed = ["piano/d4.wav", "piano/e4.wav"];
    expect(await get("forgetInstrumentSampleCache", removed)).toEqual({ forgotten: 1 });
    expect(readdirSync(dirname(absolutePath))).toEqual(["c4.wav"]);

    const sample = { assetId: "piano-c4", format: "wav", bufferId: 7, usage: "instrument" };
    expect(await get("registerSampleAsset", { ...sample, absolutePath })).toMatchObject({ decoded: true });
    expect(await count()).toBe(1);

    // The page writes a damaged one anew when it isn't there any more.
    const cut = { relativeSamplePath: "piano/f4.wav", bytes: file.bytes.subarray(0, file.bytes.length / 2) };
    // The cache takes the half file as it is. That it is cut off shows only when the host decodes
    // it.
    const damaged = await get<{ absolutePath: string }>("materializeInstrumentSampleCache", cut);
    const refused = await ask("registerSampleAsset", { ...sample, ...damaged, bufferId: 9 });
    expect(refused).toMatchObject({ error: { code: "decode_failed" } });
    // The refused file was removed from the cache, and the good one beside it stayed.
    expect(readdirSync(dirname(absolutePath))).toEqual(["c4.wav"]);

    // The sound itself is good, but it lies in a temporary folder outside the studio's data.
    expect(await ask("registerSampleAsset", { ...sample, absolutePath: source })).toMatchObject({
      error: { message: `Sample asset path is outside approved cache roots: ${source}` },
    });
    // This file was never written: its place is enough to refuse it. The projects folder is an
    // allowed root, so the path passes the confinement and is stopped by the check after it.
    const inProject = join(userData, "projects", "song", "take.wav");
    expect(await ask("registerSampleAsset", { ...sample, absolutePath: inProject })).toMatchObject({
      error: { message: "Project sample assets must be registered through trusted catalog authority" },
    });
  });

  it("of an analysis go with its lease, or with the page", async () => {
    const { assetId, contentHash, byteLength } = await importTake();
    const asset = { projectId: PROJECT_ID, assetId, contentHash, byteLength };
    const { leaseToken } = await get<{ leaseToken: string }>("openAnalysisLease");
    const registration = { ...asset, usage: "clip", analysisLeaseToken: leaseToken };
    await get("registerProjectSampleAsset", { ...registration, bufferId: 8 });
    // The buffer id is still taken under this lease. The first registration isn't harmed by the
    // second, as the count of one shows.
    expect(await ask("registerProjectSampleAsset", { ...registration, bufferId: 8 })).toMatchObject({
      error: { code: "analysis_lease_collision" },
    });
    expect(await count()).toBe(1);
    expect(await get("closeAnalysisLease", leaseToken)).toEqual({ released: 1 });
    // Closing a lease twice is no error; there is just nothing left to release.
    expect(await get("closeAnalysisLease", leaseToken)).toEqual({ released: 0 });
    expect(await count()).toBe(0);

    const next = await get<{ leaseToken: string }>("openAnalysisLease");
    // The buffer id 8 is free again, because the first lease gave it back.
    await get("registerProjectSampleAsset", { ...registration, bufferId: 8, analysisLeaseToken: next.leaseToken });
    // The page doesn't close its lease this time. Nobody waits for the release that follows, hence
    // the polling.
    page.reload();
    await vi.waitFor(async () => expect(await count()).toBe(0));
  });
});

it("ends in time although the host hangs and samples are still to be released", async () => {
  const { contentHash, byteLength } = await importTake();
  const { leaseToken } = await get<{ leaseToken: string }>("openAnalysisLease");
  const asset = { projectId: PROJECT_ID, assetId: "take", contentHash, byteLength, usage: "clip", bufferId: 8 };
  // Stays registered under an open lease, so that the shutdown finds something to release.
  await get("registerProjectSampleAsset", { ...asset, analysisLeaseToken: leaseToken });
  const pid = getAudioSidecarService().host.processId!;
  // A stopped process still exists but answers nothing, and an ordinary request to terminate stays
  // pending.
  process.kill(pid, "SIGSTOP");
  // What waits beside something else counts once. By the clock, a busy machine would add to it.
  let waitedMs = 0;
  // Kept from before the spy, which would otherwise call itself without end.
  const start = setTimeout;
  const waiting = vi.spyOn(globalThis, "setTimeout").mockImplementation(((
    end: (...args: unknown[]) => void,
    ms = 0,
    ...args: unknown[]
  ) => {
    // Two timers of 3000 ms that start together both end at 3000, not at 6000. One of 2000 ms that
    // starts after them ends at 5000.
    const endsAt = waitedMs + ms;
    return start(() => {
      // Raised before the callback runs, so that a timer set within it counts from here. A timer
      // that is cleared never gets this far and adds nothing.
      waitedMs = Math.max(waitedMs, endsAt);
      end(...args);
    }, ms);
  }) as typeof setTimeout);
  await shutdownAudioSidecarService();
  waiting.mockRestore();
  // The studio gives ten seconds to this step of its end.
  expect(waitedMs).toBeGreaterThan(0);
  // Leaves a second of the ten to spare.
  expect(waitedMs).toBeLessThan(9000);
  // Signal 0 is not delivered; it only asks whether the process exists. The error says that the
  // stopped host is really gone.
  expect(() => process.kill(pid, 0)).toThrow("ESRCH");
});

/**
 * The tone is written outside the studio's data and brought in by the repository, whose answer
 * holds the hash and length that a registration has to state.
 */
async function importTake() {
  const sourcePath = join(temporaryDirectory(), "take.wav");
  writeTone(sourcePath);
  return getLocalProjectRepository().importCollectedAsset({
    projectId: PROJECT_ID,
    assetId: "take",
    sourcePath,
    mediaType: "audio/wav",
  });
}

/*
 * Drives a real client and transport over a stubbed bridge, to see which bridge calls the client's
 * requests become and what comes back. It also covers events, closing, and the device and
 * preference readers that use the same bridge. The mocks are shared by the tests, so their
 * recorded calls are cleared after each one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listAudioOutputDevices, readOutputIoPreferences } from "./audioIo.ts";
import { createBridgeSidecarTransport } from "./bridgeSidecarTransport.ts";
import { SidecarClient } from "./sidecarClient.ts";

const done = async () => ({ ok: true, data: {} });
const host = {
  onEvent: vi.fn(),
  ensureStarted: vi.fn(done),
  getVersion: vi.fn(async () => ({ ok: true, data: { engineAbiVersion: 4 } })),
  openDevice: vi.fn(done),
  getDiagnostics: vi.fn(done),
  clearPlaybackPlan: vi.fn(done),
  configure: vi.fn(),
  listOutputDevices: vi.fn(),
  getAudioIoPreferences: vi.fn(),
};
beforeEach(() => void vi.stubGlobal("corvaneDesktop", { audioSidecar: host }));
afterEach(() => {
  vi.unstubAllGlobals();
  // Clears the calls but keeps the implementations, which later tests still need for starting the
  // host and asking its version.
  vi.clearAllMocks();
});

test("each request is one call of the bridge, with the host started before it", async () => {
  const client = new SidecarClient({ transport: createBridgeSidecarTransport()! });
  await client.openDevice({ deviceId: " desk ", bufferFrames: 128 });
  // The id and type of the request aren't passed on, and the spaces around the device's id are
  // gone.
  expect(host.openDevice.mock.calls).toEqual([[{ deviceId: "desk", bufferFrames: 128 }]]);
  // The transport starts the host before any request but "version", so two such requests have gone
  // out by now, the opening of the device among them.
  expect(host.ensureStarted).toHaveBeenCalledTimes(2);
  const envelope = { rendererEpoch: "page", audioGeneration: 1, sessionId: "s" };
  await client.clearPlaybackPlan(envelope);
  expect(host.clearPlaybackPlan.mock.calls).toEqual([[envelope]]);

  // A refusal without code or message: the caller gets the defaults, and the unknown field with
  // its path is left behind.
  host.configure.mockResolvedValueOnce({ ok: false, error: { binaryPath: "/secret" } });
  const refusal = await client.configure({} as never);
  expect(refusal).toEqual({
    ok: false,
    error: { code: "runtime_error", message: expect.any(String), recoverable: false },
  });
  // A call that rejects is a failure of the transport, so the client rejects instead of answering
  // with a refusal.
  host.configure.mockRejectedValueOnce(new Error("The studio is closing."));
  await expect(client.configure({} as never)).rejects.toThrow("The studio is closing.");
});

test("hears the host's events until it is closed, and leaves the host running", async () => {
  const unsubscribe = vi.fn();
  host.onEvent.mockReturnValue(unsubscribe);
  const transport = createBridgeSidecarTransport()!;
  const client = new SidecarClient({ transport });
  await client.ensureStarted();
  const applied = { rendererEpoch: "page", audioGeneration: 1, sessionId: "s", revisionId: null, continuity: null };
  // Calls the listener that the transport registered when it was built, as the bridge would.
  host.onEvent.mock.lastCall![0]({ type: "event", event: "playback_plan_applied", payload: applied });
  expect(client.getLatestPlanApplied()).toEqual(applied);

  await client.shutdown();
  // Closing ends the subscription. The stub has no method to stop the host, so an attempt to call
  // one would fail.
  expect(unsubscribe).toHaveBeenCalledOnce();
  await expect(transport.send({ id: "1", type: "diagnostics" })).rejects.toThrow("closed");
});

test("lists devices that can be named, and reads what the user has chosen", async () => {
  // The first entry has no name and is dropped. The second stays, without the rate that is no
  // number, and its textual "true" doesn't make it the default.
  const devices = [{ id: "a" }, { id: "b", name: "Desk", isDefault: "true", supportedSampleRates: [48000, "fast"] }];
  host.listOutputDevices.mockResolvedValue({ ok: true, data: { devices } });
  expect(await listAudioOutputDevices()).toEqual([
    { id: "b", name: "Desk", isDefault: false, supportedSampleRates: [48000], currentSampleRate: null },
  ]);
  host.getAudioIoPreferences.mockResolvedValueOnce({
    ok: true,
    data: { outputDeviceId: "b", inputDeviceId: null, recordingOffsetMs: 0, bufferFrames: 256, sampleRate: null },
  });
  expect(await readOutputIoPreferences()).toEqual({ deviceId: "b", bufferFrames: 256, sampleRate: null });

  host.listOutputDevices.mockResolvedValue({ ok: false, error: {} });
  expect(await listAudioOutputDevices()).toEqual([]);
  // Without a bridge the list is empty, just as after a refusal, but there is no transport at all.
  vi.unstubAllGlobals();
  expect(await listAudioOutputDevices()).toEqual([]);
  expect(createBridgeSidecarTransport()).toBeNull();
});

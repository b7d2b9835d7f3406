/*
 * Runs the bootstrap against the native host and counts how often it opens the device and
 * configures the engine. A wanted output that changes between calls shows which steps a change
 * costs. The first test is one sequence on one client and one state, so every step builds on the
 * rates and flags that the steps before it left. The second covers a host that fails to start.
 */
import { expect, it, vi } from "vitest";
import type { OutputIoPreferences } from "../../host/client/audioIo.ts";
import { SidecarClient } from "../../host/client/sidecarClient.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { BridgeState } from "../bridgeState.ts";
import { partsWith } from "../testing/partsWith.ts";
import { DeviceBootstrap } from "./deviceBootstrap.ts";

/** The real host, on a computer that may have no sound card. */
function startBootstrap() {
  let io: OutputIoPreferences = { deviceId: null, bufferFrames: 256, sampleRate: null };
  const want = (change: Partial<OutputIoPreferences>) => {
    io = { ...io, ...change };
  };
  const client = new SidecarClient({ transport: new NativeHostTransport() });
  const [openDevice, configure] = [vi.spyOn(client, "openDevice"), vi.spyOn(client, "configure")];
  const state = new BridgeState();
  const options = { resolveOutputIo: async () => io };
  const commandBatch = { syncNextBatchSequenceFromDiagnostics: () => {} };
  const bootstrap = new DeviceBootstrap(partsWith({ client, commandBatch, options, state }));
  /** How often the device was opened and the engine configured for it. */
  const ready = async () => {
    // Cleared before every call, so that a pair such as [1, 0] counts this call alone.
    openDevice.mockClear();
    configure.mockClear();
    expect(await bootstrap.ensureDeviceReady()).toBe(true);
    return [openDevice.mock.calls.length, configure.mock.calls.length];
  };
  return { client, bootstrap, state, want, ready, openDevice };
}

it("opens the device that is wanted, and leaves one alone that is ready", async () => {
  const { client, state, want, ready, openDevice } = startBootstrap();
  expect(await ready()).toEqual([1, 1]);
  const { lastError, sampleRate } = client.getLatestDiagnostics()!;
  expect(state.configuredSampleRate).toBe(sampleRate);
  // A card may have been switched on meanwhile.
  const looksForCard = lastError ? 1 : 0;
  expect(await ready()).toEqual([looksForCard, 0]);

  want({ bufferFrames: 512 });
  expect(await ready()).toEqual([1, 0]);
  // The device id and the rate are still null here, and null members are left out of the options.
  expect(openDevice).toHaveBeenCalledWith({ bufferFrames: 512 });
  want({ sampleRate: 96_000 });
  // Read after the call: a device that took 96000 had its engine configured anew, one that stayed
  // at its old rate did not.
  expect(await ready()).toEqual([1, state.configuredSampleRate === 96_000 ? 1 : 0]);
  state.mustConfigure = true;
  expect(await ready()).toEqual([looksForCard, 1]);
});

it("says no when the host can't be asked", async () => {
  const { client, bootstrap } = startBootstrap();
  vi.spyOn(client, "ensureStarted").mockRejectedValue(new Error("no host"));
  expect(await bootstrap.initialize()).toBe(false);
});

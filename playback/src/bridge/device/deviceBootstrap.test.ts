import { expect, it, vi } from "vitest";
import type { OutputIoPreferences } from "../../host/client/audioIo.ts";
import { SidecarClient } from "../../host/client/sidecarClient.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { DeviceBootstrap } from "./deviceBootstrap.ts";

/** The real host, on a computer that may have no sound card. */
function startBootstrap() {
  const client = new SidecarClient({ transport: new NativeHostTransport() });
  const [openDevice, configure] = [vi.spyOn(client, "openDevice"), vi.spyOn(client, "configure")];
  const state = {
    rate: null as number | null,
    mustConfigure: false,
    io: { deviceId: null, bufferFrames: 256, sampleRate: null } as OutputIoPreferences,
  };
  const bootstrap = new DeviceBootstrap({
    client,
    commandBatch: { syncNextBatchSequenceFromDiagnostics: () => {} },
    getConfiguredSampleRate: () => state.rate,
    setConfiguredSampleRate(rate) {
      state.rate = rate;
      state.mustConfigure = false;
    },
    mustConfigure: () => state.mustConfigure,
    resolveOutputIo: async () => state.io,
  });
  /** How often the device was opened and the engine configured for it. */
  const ready = async () => {
    openDevice.mockClear();
    configure.mockClear();
    expect(await bootstrap.ensureDeviceReady()).toBe(true);
    return [openDevice.mock.calls.length, configure.mock.calls.length];
  };
  return { client, bootstrap, state, ready, openDevice };
}

it("opens the device that is wanted, and leaves one alone that is ready", async () => {
  const { client, state, ready, openDevice } = startBootstrap();
  expect(await ready()).toEqual([1, 1]);
  const { lastError, sampleRate } = client.getLatestDiagnostics()!;
  expect(state.rate).toBe(sampleRate);
  // A card may have been switched on meanwhile.
  const looksForCard = lastError ? 1 : 0;
  expect(await ready()).toEqual([looksForCard, 0]);

  state.io = { ...state.io, bufferFrames: 512 };
  expect(await ready()).toEqual([1, 0]);
  expect(openDevice).toHaveBeenCalledWith({ bufferFrames: 512 });
  state.io = { ...state.io, sampleRate: 96_000 };
  expect(await ready()).toEqual([1, state.rate === 96_000 ? 1 : 0]);
  state.mustConfigure = true;
  expect(await ready()).toEqual([looksForCard, 1]);
});

it("says no when the host can't be asked", async () => {
  const { client, bootstrap } = startBootstrap();
  vi.spyOn(client, "ensureStarted").mockRejectedValue(new Error("no host"));
  expect(await bootstrap.initialize()).toBe(false);
});

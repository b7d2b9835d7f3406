/*
 * Tests the way out for a build that failed to start: finding a release, reading the chosen
 * channel and handing over to the installer. A temporary folder serves as the user-data folder,
 * and an emitter with a mocked quit stands for the app. Fake timers let the deadlines pass without
 * real waiting.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopApp } from "@corvane/desktop";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createFeedUpdater } from "./feedUpdater.ts";
import { findStartupRecoveryUpdate, handOffToInstaller, recoveryUpdateChannel } from "./startupRecovery.ts";
import { startJsonServer } from "./testing/jsonServer.ts";
import { testUpdater } from "./testing/testUpdater.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "recovery-test-"));
  for (const method of ["warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

const failedApp = () =>
  Object.assign(new EventEmitter(), {
    version: "1.2.0",
    isPackaged: false,
    path: () => folder,
    quit: vi.fn(),
  }) as unknown as DesktopApp;

it("finds the release of the chosen channel, and none where this build can't install it", async () => {
  const feed = await startJsonServer({
    "/latest.json": { version: "1.2.0" },
    "/nightly.json": { version: "1.3.0-nightly.1" },
  });
  vi.stubEnv("UPDATE_URL", feed.url);
  const find = (canInstall: boolean) =>
    findStartupRecoveryUpdate({ app: failedApp(), updater: { ...createFeedUpdater("1.2.0"), canInstall } });
  // Without a channel file the stable feed is read, and its 1.2.0 is the version that is running,
  // so there is nothing to offer.
  expect(await find(true)).toBeNull();
  writeFileSync(join(folder, "update-channel.json"), '{ "channel": "nightly" }');
  expect((await find(true))?.version).toBe("1.3.0-nightly.1");
  expect(await find(false)).toBeNull();
});

it("doesn't wait for a data folder that doesn't answer", async () => {
  const app = failedApp();
  const readChannelFile = vi.fn(async () => '{ "channel": "nightly" }');
  expect(await recoveryUpdateChannel({ app, readChannelFile })).toBe("nightly");
  expect(await recoveryUpdateChannel({ app, readChannelFile, userDataReachable: async () => false })).toBe("stable");
  // Still one call, from the first reading: an unreachable folder must not be touched at all.
  expect(readChannelFile).toHaveBeenCalledOnce();
  vi.useFakeTimers();
  // This promise never settles, so only the deadline of 2000 ms can end the reading. The fake
  // timers have to be in place before it is set.
  const channel = recoveryUpdateChannel({ app, readChannelFile: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(2000);
  expect(await channel).toBe("stable");
  expect(console.warn).toHaveBeenLastCalledWith("[updates] Using the packaged update channel:", "unreadable");
});

it("lets nothing end the studio on Windows before the installer has taken over", async () => {
  vi.useFakeTimers();
  const app = failedApp();
  const { updater } = testUpdater();
  // Plays an attempt to quit and tells whether a listener prevented it.
  const isHeld = () => {
    const preventDefault = vi.fn();
    (app as unknown as EventEmitter).emit("before-quit", { preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  const handOff = handOffToInstaller(updater, app, "win32");
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
  // At 2999 ms quitting is still held back; the last millisecond releases it, and the studio then
  // quits by itself.
  await vi.advanceTimersByTimeAsync(2999);
  expect([isHeld(), vi.mocked(app.quit).mock.calls.length]).toEqual([true, 0]);
  await vi.advanceTimersByTimeAsync(1);
  await handOff;
  expect([isHeld(), vi.mocked(app.quit).mock.calls.length]).toEqual([false, 1]);
});

it("leaves time to read why the installer failed", async () => {
  vi.useFakeTimers();
  const app = failedApp();
  const { updater, emit } = testUpdater();
  const handOff = handOffToInstaller(updater, app, "linux");
  // The hand-over runs up to its first await before it returns, so its listener already hears
  // this.
  emit("failed", new Error("no room on the disk"));
  await expect(handOff).rejects.toThrow("no room on the disk");
  // Well past the fallback of 10 seconds, which would have quit the app if the failure hadn't
  // cleared it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(app.quit).not.toHaveBeenCalled();
});

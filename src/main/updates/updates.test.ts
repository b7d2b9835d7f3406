/*
 * Runs the whole update service against a made-up desktop and follows what the page receives, what
 * the message boxes say and what lands on the disk. The tests about looking for releases mostly
 * use the real feed updater with a local server, while those about a downloaded update drive the
 * fake updater through its events. Every test gets a fresh folder as user-data folder, and start
 * builds a studio on it; starting twice in one test shows what survives a restart.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PageRequest } from "@corvane/desktop";
import Database from "better-sqlite3";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { checkLocalProfile, writeSchemaMeta } from "../localProject/profileGuard.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { initUpdates, requestManualDesktopUpdateCheck, type UpdatesOptions } from "./initUpdates.ts";
import { startJsonServer } from "./testing/jsonServer.ts";
import { testUpdater } from "./testing/testUpdater.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "updates-test-"));
  setUserDataDirectory(folder);
  // The default feed is a local port where no answer is expected; a test that needs answers sets
  // its own address before it calls start.
  vi.stubEnv("UPDATE_URL", "http://127.0.0.1:9");
  for (const method of ["warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
});
// Timers, environment and spies are shared by the whole process, so whatever a test has changed is
// put back here.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** Version 1.2.0 with its page, which asks for its updates as soon as it can. */
function start({ isPackaged = false, ...options }: Partial<UpdatesOptions> & { isPackaged?: boolean } = {}) {
  const handlers = new Map<string, (request: PageRequest, ...args: unknown[]) => unknown>();
  const sent: { status: string }[] = [];
  // The message mock returns the new length of this list as the pressed button. For the first box
  // that is 1, which is "Close" next to "Try again", so a failed check isn't repeated.
  const boxes: object[] = [];
  const quit = vi.fn();
  const page = { send: (_channel: string, event: { status: string }) => sent.push(event) };
  const desktop = {
    app: { version: "1.2.0", isPackaged, path: () => folder, quit },
    requests: { handle: (channel: string, handler: never) => handlers.set(channel, handler) },
    dialogs: { message: async (box: object) => boxes.push(box) },
    focusedWindow: () => null,
  };
  const prepareShutdown = vi.fn(async () => {});
  // Not awaited: tests may ask right after start, so the handlers have to be registered before
  // initUpdates first waits. The options come last and replace any default above them.
  const running = initUpdates({
    desktop: desktop as never,
    getMainWindow: () => ({ isDestroyed: () => false, page }) as never,
    // A request with a sender counts as the studio's own page; askAsStranger sends null in its
    // place.
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("not the studio");
    },
    prepareShutdown,
    onChannelChange() {},
    siteUrl: () => "",
    ...options,
  });
  // Being async, it turns an error that a handler throws at once into a rejection, which the tests
  // can expect.
  const ask = async (channel: string, ...args: unknown[]) =>
    handlers.get(`updates/${channel}`)!({ sender: {} } as never, ...args);
  return {
    ask,
    askAsStranger: async (channel: string) => handlers.get(`updates/${channel}`)!({ sender: null }),
    state: async () => ((await ask("get-state")) as { event: object }).event,
    running,
    sent,
    boxes,
    quit,
    prepareShutdown,
  };
}

const UP_TO_DATE = { type: "info", message: "Corvane Studio is up to date (1.2.0)." };

const failure = (detail: string) => ({ type: "error", message: "Couldn't check for updates", detail });

describe("looking for updates", () => {
  it("offers a newer release, and says that it is installed from outside", async () => {
    // The database version is text here, which has to count like the number 21.
    const release = { version: "1.3.0", dbVersion: "21", files: [{ url: "studio.zip" }] };
    const feed = await startJsonServer({ "/latest.json": release });
    vi.stubEnv("UPDATE_URL", feed.url);
    const { sent, boxes } = start();
    const error = "Corvane Studio 1.3.0 is available. This build is updated by its package.";
    const events = [
      { status: "CHECKING" },
      { status: "AVAILABLE", info: release },
      { status: "ERROR", info: release, error },
    ];
    // The studio's own first check sends these. The last event is an error that carries the
    // release, since this updater can find it but not install it.
    await vi.waitFor(() => expect(sent).toEqual(events));
    // Because the error carries a release, the box is of the type "info" and has no "Try again".
    await requestManualDesktopUpdateCheck({ notify: true });
    expect(boxes).toEqual([{ title: "Corvane Studio", buttons: ["Close"], type: "info", message: error }]);
  });

  // Each row holds what the feed answers, the status after a manual check and the box that the
  // person sees. A number is sent as a bare HTTP status. The nightly of 1.2.0 counts as older than
  // 1.2.0 itself.
  it.each([
    ["the running release", { version: "1.2.0" }, "IDLE", UP_TO_DATE],
    ["an older release", { version: "1.2.0-nightly.9" }, "IDLE", UP_TO_DATE],
    ["a release for an older database", { version: "1.3.0", dbVersion: 19 }, "IDLE", UP_TO_DATE],
    ["a channel without releases", 404, "IDLE", UP_TO_DATE],
    ["a broken feed", 500, "ERROR", failure("The update feed answered with the status 500.")],
    ["a page in the feed's place", [], "ERROR", failure("The update feed's answer names no release.")],
  ])("tells who asks of %s", async (_, answer, status, result) => {
    const feed = await startJsonServer({ "/latest.json": answer });
    vi.stubEnv("UPDATE_URL", feed.url);
    const { running, sent, state, boxes } = start();
    await running;
    // The first check ends in IDLE even for a broken feed, as nobody has asked for it. Waiting for
    // that end keeps it apart from the manual check below, which is the one that may leave ERROR
    // behind.
    await vi.waitFor(() => expect(sent).toEqual([{ status: "CHECKING" }, { status: "IDLE" }]));
    await requestManualDesktopUpdateCheck({ notify: true });
    expect(await state()).toMatchObject({ status });
    expect(boxes).toMatchObject([result]);
  });

  it("tells who asks why a feed can't be reached", async () => {
    const { boxes } = start();
    await requestManualDesktopUpdateCheck({ notify: true });
    expect(boxes).toMatchObject([
      failure("The update server can't be reached. Check your connection, then try again."),
    ]);
  });

  it("offers nothing that couldn't open what a newer build has made of the profile", async () => {
    const path = join(folder, "ravo-local.db");
    checkLocalProfile(path, "1.2.0");
    const db = new Database(path);
    // Plays a newer build that has raised the database to 23. The second look at the profile
    // notices it, and from then on a release has to support at least 23.
    writeSchemaMeta(db, "db_version", "23");
    db.close();
    checkLocalProfile(path, "1.2.0");
    const feed = await startJsonServer({ "/latest.json": { version: "1.3.0", dbVersion: 22 } });
    vi.stubEnv("UPDATE_URL", feed.url);
    const { ask, sent } = start();
    await ask("check");
    expect(sent).not.toContainEqual(expect.objectContaining({ status: "AVAILABLE" }));
    // The server looks its answers up for each request, so the same studio now finds a release
    // that goes with the profile.
    feed.answers["/latest.json"] = { version: "1.3.0", dbVersion: 23 };
    await ask("check");
    expect(sent).toContainEqual(expect.objectContaining({ status: "AVAILABLE" }));
    // Looks at the profile once more without the raised file, so that the tests that follow don't
    // find a status that still demands 23.
    rmSync(path);
    checkLocalProfile(path, "1.2.0");
  });

  it.each([
    ["no feed", ""],
    ["a feed that anybody on the way could be", "url: http://updates.example/studio"],
  ])("never begins in an installed studio with %s", async (_, config) => {
    if (config) writeFileSync(join(folder, "app-update.yml"), config);
    // This updater could install, so the refusal can only come from the lack of a usable feed.
    const { updater } = testUpdater();
    const { ask, running, state, boxes } = start({ isPackaged: true, updater });
    await running;
    // The page gets the error itself; the menu's way, below, turns the same error into a box with
    // a full stop at its end.
    await expect(ask("check")).rejects.toThrow("Nothing was looked up");
    await requestManualDesktopUpdateCheck({ notify: true });
    const message = "Nothing was looked up: this build is updated by its package.";
    expect(boxes).toMatchObject([{ type: "info", message }]);
    expect(updater.check).not.toHaveBeenCalled();
    expect(await state()).toEqual({ status: "IDLE" });
  });
});

describe("the update channel", () => {
  // Reads the file and not the service, to see what the next start will find.
  const saved = () => JSON.parse(readFileSync(join(folder, "update-channel.json"), "utf8")).channel;

  it("is known to a page that asks at once, and outlives the studio", async () => {
    const feed = await startJsonServer({ "/nightly.json": { version: "1.3.0-nightly.1" } });
    vi.stubEnv("UPDATE_URL", feed.url);
    const first = start();
    // Asked before start has finished, so the answer has to wait until the channel is loaded.
    expect(await first.ask("get-state")).toEqual({ channel: "stable", event: { status: "IDLE" }, canInstall: false });
    // The stable channel goes by the name "latest" in the feed.
    await vi.waitFor(() => expect(feed.asked).toEqual(["/latest.json"]));
    // Choosing the channel that is already in use must not start a check: the feed has been asked
    // just twice by the end, once for each channel.
    expect(await first.ask("set-channel", "stable")).toMatchObject({ channel: "stable" });
    expect(await first.ask("set-channel", "nightly")).toMatchObject({ channel: "nightly" });
    await vi.waitFor(() => expect(feed.asked).toEqual(["/latest.json", "/nightly.json"]));
    expect(saved()).toBe("nightly");

    const onChannelChange = vi.fn();
    let siteUrl = "http://127.0.0.1:8787";
    const second = start({ onChannelChange, siteUrl: () => siteUrl });
    // The address changes after start, and the snapshot has to show the new one, because it is
    // read anew for each answer.
    siteUrl = "https://site.example";
    const releaseNotesUrl = "https://site.example/docs/release-notes#v1-2-0";
    expect(await second.ask("get-state")).toMatchObject({ channel: "nightly", releaseNotesUrl });
    // Called once, with the saved channel: the packaged one is never announced in between.
    expect(onChannelChange.mock.calls).toEqual([["nightly"]]);
  });

  it("changes only at the page's wish, to one that there is, and when that can be kept", async () => {
    const { ask, askAsStranger } = start();
    await expect(askAsStranger("set-channel")).rejects.toThrow("not the studio");
    await expect(ask("set-channel", "beta")).rejects.toThrow("Unknown update channel");
    // The first start has written the packaged channel, and the refused "beta" hasn't replaced it.
    expect(saved()).toBe("stable");
    rmSync(folder, { recursive: true });
    // A plain file in the folder's place makes the store fail, and a channel that can't be kept
    // must not be used either.
    writeFileSync(folder, "in the way");
    await expect(ask("set-channel", "nightly")).rejects.toThrow();
    expect(await ask("get-state")).toMatchObject({ channel: "stable" });
  });

  it("is the package's own until another is chosen", async () => {
    writeFileSync(
      join(folder, "app-update.yml"),
      "provider: generic\nurl: https://updates.example\nchannel: nightly\n",
    );
    const { updater } = testUpdater();
    const { running } = start({ isPackaged: true, updater });
    await running;
    // Automatic here, so the updater downloads by itself what it finds.
    expect(updater.configure.mock.calls).toEqual([[{ url: "https://updates.example", automatic: true }]]);
    expect(updater.setChannel.mock.calls).toEqual([["nightly"]]);
    // The packaged channel is written down at the first start, so a later package of another
    // channel doesn't change it.
    expect(saved()).toBe("nightly");
  });
});

describe("a downloaded update", () => {
  it("is final once it is staged", async () => {
    const { updater, emit } = testUpdater();
    // Darwin 22 is older than the 23 that the release below asks for, and 23 stands for macOS 14.
    const { running, sent, ask, boxes } = start({ updater, system: { platform: "darwin", kernelVersion: "22.0.0" } });
    await running;
    emit("not-available", { version: "2.0.0", minimumSystemVersion: "23.0.0" });
    // More than 100 percent is cut to 100, while the other fields pass through unchanged.
    emit("progress", { percent: 140, bytesPerSecond: 9 });
    // On macOS this alone sends nothing, since the system's installer still has to take the
    // download over; READY follows with "staged".
    emit("downloaded", { version: "1.3.0" });
    expect(sent).toEqual([
      { status: "UNSUPPORTED_OS", info: { version: "2.0.0", minimumSystemVersion: "23.0.0" }, minimumMacOS: "14" },
      { status: "DOWNLOADING", progress: { percent: 100, bytesPerSecond: 9 } },
    ]);
    emit("staged");
    // Comes after READY, so the event is dropped and the page keeps the finished update.
    emit("failed", new Error("too late"));
    expect(sent.slice(2)).toEqual([{ status: "READY", info: { version: "1.3.0" } }]);
    // Earlier checks of the studio itself may be counted already, so only the difference matters:
    // once an update is ready, neither way of asking reaches the updater.
    const checks = updater.check.mock.calls.length;
    await ask("check");
    await requestManualDesktopUpdateCheck({ notify: true });
    expect(updater.check).toHaveBeenCalledTimes(checks);
    const message = "An update to 1.3.0 is ready. Restart to update will install it.";
    expect(boxes).toMatchObject([{ type: "info", message }]);
  });

  it("takes the studio's place after one orderly shutdown, and the studio ends whatever the installer does", async () => {
    const { updater, emit } = testUpdater();
    const system = { platform: "linux", kernelVersion: "6.1" };
    const { ask, askAsStranger, running, prepareShutdown, quit } = start({ updater, system });
    await running;
    // Nothing is ready yet, so this restart ends without an error and without taking anything
    // down.
    await ask("restart");
    expect(prepareShutdown).not.toHaveBeenCalled();
    // Outside macOS the download alone makes the update ready.
    emit("downloaded", { version: "1.3.0" });
    await expect(askAsStranger("restart")).rejects.toThrow("not the studio");

    // A shutdown that fails clears the stored restart; without that, each later request would get
    // the same old error.
    prepareShutdown.mockRejectedValueOnce(new Error("still busy"));
    await expect(ask("restart")).rejects.toThrow("still busy");
    expect(updater.quitAndInstall).not.toHaveBeenCalled();
    // Has to come before the restart, which sets the timer that ends the studio.
    vi.useFakeTimers();
    await Promise.all([ask("restart"), ask("restart")]);
    // Two in all: the one that failed and the one that both simultaneous requests share.
    expect(prepareShutdown).toHaveBeenCalledTimes(2);
    expect(updater.quitAndInstall).toHaveBeenCalledOnce();
    // The mocked installer does nothing, so it is the fallback after 10 seconds that quits.
    vi.advanceTimersByTime(10_000);
    expect(quit).toHaveBeenCalledOnce();
  });

  it("is only shown when a developer pretends that there is one", async () => {
    // The blanks around the version have to be trimmed, as the state below shows.
    vi.stubEnv("RAVO_DEV_UPDATE_READY_VERSION", " 9.9.9 ");
    const { updater } = testUpdater();
    const { ask, state, running, prepareShutdown } = start({ updater });
    expect(await state()).toMatchObject({ status: "READY", info: { version: "9.9.9" } });
    await running;
    await ask("restart");
    // The status is READY, yet a pretended update must not take the studio down.
    expect(prepareShutdown).not.toHaveBeenCalled();
    expect(updater.check).not.toHaveBeenCalled();
  });
});

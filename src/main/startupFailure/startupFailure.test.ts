/*
 * Tests the handling of a failed start from the dialogs down to the tags of the crash report. The
 * first group goes through the real entry point with a made-up desktop; the later ones call the
 * handler, the messages or the tags directly. Causes that lie on the disk are set up for real in a
 * temporary folder, while Windows paths and drives that don't answer are played by probe
 * functions. Time limits run on fake timers, so no test waits for them.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Desktop, MessageBox } from "@corvane/desktop";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { startJsonServer } from "../updates/testing/jsonServer.ts";
import { startupFailureMessage } from "./failureMessages.ts";
import { startupFailureTags } from "./failureTags.ts";
import { handleStartupFailure, type StartupFailureSteps } from "./handleStartupFailure.ts";
import { onStartupFailure } from "./onStartupFailure.ts";

let folder: string;
beforeEach(() => {
  // Each test gets its own folder, as some leave files or dead links in it that would change the
  // cause found by the next.
  folder = mkdtempSync(join(tmpdir(), "failure-test-"));
  // The code under test logs the failures it handles, which would fill the output here.
  for (const method of ["warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => {
  // Undone here, not at the end of a test, so that a failed expectation doesn't leave fake timers
  // or variables to the next one.
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The text for an error with no cause found on the disk. It appears only if the folder is no dead
 * link, can be written to and has at least 1 MiB free, so the temporary folder must meet all
 * three.
 */
const WHAT_FAILED = (error: string, folder: string) =>
  `Error: ${error}\n\nData folder: ${folder}\n\n` +
  "If the error names this folder, check that it exists and that security software or folder protection lets " +
  "Corvane Studio write to it, then open Corvane Studio again.";

describe("a start that has failed", () => {
  /** Whoever reads the dialogs presses the button with this number each time. */
  async function fail(button: number, windowOpened = false) {
    // Questions and error boxes go into one list, so a test sees what was shown and in which
    // order.
    const boxes: MessageBox[] = [];
    const exit = vi.fn();
    const dialogs = {
      async message(box: MessageBox) {
        boxes.push(box);
        return button;
      },
      // Recorded in the form of a message box. Its single OK button tells it from the question
      // about an update, which has two.
      error: async (title: string, detail: string) =>
        void boxes.push({ type: "error", title, message: title, detail, buttons: ["OK"] }),
    };
    // The path is the same whatever folder is asked for. As exit only records its call, the code
    // after it goes on, unlike in a real process.
    const app = { version: "1.2.0", isPackaged: false, path: () => folder, exit };
    const desktop = { app, dialogs } as unknown as Desktop;
    await onStartupFailure(new Error("no room"), { desktop, windowOpened, siteUrl: "https://site.example/" });
    // Holds the exit codes in order: [1] means one exit with status 1, and an empty list that the
    // studio went on.
    return { boxes, exits: exit.mock.calls.flat() };
  }

  it("is explained before the studio ends", async () => {
    vi.stubEnv("UPDATE_URL", "http://127.0.0.1:9");
    const title = "Corvane Studio could not start";
    const detail = WHAT_FAILED("no room", folder);
    const box = { type: "error", title, message: title, detail, buttons: ["OK"] };
    expect(await fail(0)).toEqual({ boxes: [box], exits: [1] });
  });

  it("offers no release that this build can't install", async () => {
    // The feed names 1.3.0 while the app is at 1.2.0, but isPackaged is false. A single box with
    // only an OK button shows that no install question came up.
    const feed = await startJsonServer({ "/latest.json": { version: "1.3.0" } });
    vi.stubEnv("UPDATE_URL", feed.url);
    expect(await fail(0)).toMatchObject({ boxes: [{ buttons: ["OK"] }], exits: [1] });
  });

  it("is no reason to end a studio that has its window", async () => {
    // With a window open the handler returns after the report, before it looks for an update or
    // shows anything.
    expect(await fail(0, true)).toEqual({ boxes: [], exits: [] });
  });
});

it.skipIf(process.platform !== "linux")("is put down to the disk when that is full", () => {
  // A disk without any room.
  const message = startupFailureMessage({ error: new Error("disk I/O error"), userDataPath: "/proc" });
  // For /proc the system reports no free blocks, so the free space comes to 0 bytes, below the 1
  // MiB that a start needs.
  expect(message).toContain("is full. Make room on it");
});

it("is put down to a folder that can't be written to, whatever the error says", () => {
  // A file stands where a parent folder should be. Access then fails with ENOTDIR, not ENOENT, so
  // the check stops at this path instead of climbing to a parent that can be written to. This also
  // holds for root, whom file permissions wouldn't stop.
  writeFileSync(join(folder, "file"), "");
  const userDataPath = join(folder, "file", "data");
  expect(startupFailureMessage({ error: new Error("ENOENT: no such file"), userDataPath })).toMatch(
    /may not write to: .*data\n\nCheck who may change this folder/,
  );
});

it("is put down to a disk that isn't connected, where the folder is a link to it", () => {
  const userDataPath = join(folder, "link");
  // The target isn't created. Looking for the folder follows the link and finds nothing, while
  // reading the link itself still works, and that difference marks a dead link.
  symlinkSync(join(folder, "disk", "studio"), userDataPath);
  expect(startupFailureMessage({ error: new Error("ENOENT: no such file"), userDataPath })).toMatch(
    /isn’t there now: .*link leads to .*studio\n\n.* connect the disk/,
  );
});

it("is put down to a database that can't be written to", () => {
  writeFileSync(join(folder, "other"), "");
  // Root may change whatever there is, but nothing lies in a file.
  symlinkSync(join(folder, "other", "data"), join(folder, "ravo-local.db-wal"));
  // The folder itself can be written to, so the search moves on to the database files. It finds
  // the link by its name, and the access check then follows it and fails.
  expect(startupFailureMessage({ error: new Error("unable to open database file"), userDataPath: folder })).toMatch(
    /kept in a file that Corvane Studio may not write to: .*ravo-local.db-wal\n\nCheck who may change this file/,
  );
});

describe("the way out", () => {
  // By default no update is found and every step succeeds. The changes are spread last, so a test
  // names only the steps that matter to it.
  const steps = (changed: Partial<StartupFailureSteps>) => ({
    windowOpened: false,
    userDataPath: () => folder,
    siteUrl: "",
    report: vi.fn(async () => {}),
    findUpdate: async () => null,
    askToInstallUpdate: vi.fn(async () => true),
    showErrorBox: vi.fn(async () => {}),
    quit: vi.fn(),
    ...changed,
  });

  it("may be a newer release, or the reason why that can't be installed", async () => {
    const install = async () => {
      throw new Error("no network");
    };
    // Of the site's address only the host reaches the message: site.example, without the protocol
    // or the slash.
    const given = steps({ siteUrl: "https://site.example/", findUpdate: async () => ({ version: "1.3.0", install }) });
    await handleStartupFailure(new Error("no room"), given);
    const title = "Corvane Studio could not start";
    expect(given.askToInstallUpdate).toHaveBeenCalledWith(
      title,
      `${WHAT_FAILED("no room", folder)}\n\nCorvane Studio 1.3.0 is available and may fix this. Install it now? ` +
        "Corvane Studio downloads the update, then restarts.",
    );
    expect(given.showErrorBox).toHaveBeenCalledWith(
      title,
      `${WHAT_FAILED("no room", folder)}\n\nCorvane Studio 1.3.0 could not be installed (no network). ` +
        "Download the latest version from site.example.",
    );
    // A failed install ends in the error box, which quits when it is closed. A second call would
    // mean that two branches had ended the studio.
    expect(given.quit).toHaveBeenCalledOnce();
  });

  it("doesn't wait for an update that isn't found in time", async () => {
    vi.useFakeTimers();
    // This promise doesn't settle, so only the time limit can end the search.
    const way = steps({ findUpdate: () => new Promise(() => {}) });
    const end = handleStartupFailure("broken", way);
    // One millisecond short of the default 8000. Together with the next step it pins the limit
    // exactly: nothing is shown at 7999, and the box follows at 8000.
    await vi.advanceTimersByTimeAsync(7999);
    expect(way.showErrorBox).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    await end;
    expect(way.showErrorBox).toHaveBeenCalledWith(expect.anything(), WHAT_FAILED("broken", folder));
    expect(way.quit).toHaveBeenCalledOnce();
  });

  it("is left to the installer when that has taken over", async () => {
    const install = vi.fn(async () => {});
    const way = steps({ findUpdate: async () => ({ version: "1.3.0", install }) });
    await handleStartupFailure("broken", way);
    expect(install).toHaveBeenCalledOnce();
    // Once the install resolves, the handler simply returns. Quitting at this point would be a
    // second end beside the installer's.
    expect(way.quit).not.toHaveBeenCalled();
  });

  it("is found whatever else fails", async () => {
    const broken = async () => {
      throw new Error("broken too");
    };
    const way = steps({
      userDataPath: () => {
        throw new Error("nowhere");
      },
      report: broken,
      findUpdate: broken,
      showErrorBox: vi.fn(broken),
    });
    // The error box fails as well, and the handler passes that on after quitting. The rejection is
    // dropped here because only the calls made on the way matter.
    await handleStartupFailure("broken", way).catch(() => {});
    // The folder lookup threw, so "unknown" stands in for the path. It is then checked like a
    // relative path, which leads to the working directory.
    expect(way.showErrorBox).toHaveBeenCalledWith(expect.anything(), WHAT_FAILED("broken", "unknown"));
    expect(way.quit).toHaveBeenCalledOnce();
    // A question that can't be shown counts as a no: the studio quits without trying the install.
    const asked = steps({
      findUpdate: async () => ({ version: "1.3.0", install: broken }),
      askToInstallUpdate: broken,
    });
    await handleStartupFailure("broken", asked);
    expect(asked.quit).toHaveBeenCalledOnce();
  });
});

describe("what a crash report tells of the path", () => {
  const places = { userData: "/home/jane/data", database: "/home/jane/data/ravo-local.db" };
  const onWindows = (...existing: string[]) => ({
    platform: "win32",
    homeDirectory: "C:\\Users\\Jane",
    // Matches the exact text, including case and a closing backslash, so the rows below must list
    // places just as the code asks for them.
    exists: async (path: string) => existing.includes(path),
  });

  it("is its shape, found on the disk", async () => {
    const { access } = await import("node:fs/promises");
    mkdirSync(join(folder, "data"));
    writeFileSync(join(folder, "data", "ravo-local.db"), "");
    const exists = (path: string) =>
      access(path).then(
        () => true,
        () => false,
      );
    const corrupt = Object.assign(new Error("malformed"), { code: "SQLITE_CORRUPT" });
    // The error has no path of its own but an SQLite code, so the database is examined and the
    // empty userData plays no part.
    const database = join(folder, "data", "ravo-local.db");
    const surroundings = { platform: "linux", homeDirectory: folder, exists };
    expect(await startupFailureTags(corrupt, { userData: "", database }, surroundings)).toEqual({
      path_source: "local-db",
      path_kind: "posix",
      path_root_exists: "true",
      path_missing_segments: "0",
      path_length: String(database.length),
      path_non_ascii: "false",
      path_onedrive: "false",
      path_redirected: "false",
      error_code: "SQLITE_CORRUPT",
      sqlite_code: "SQLITE_CORRUPT",
    });
    // Neither folder exists but the one above them does, so the climb takes two steps. With /else
    // as home the path also counts as redirected.
    const userData = join(folder, "gone", "too");
    expect(
      await startupFailureTags("odd", { userData, database }, { ...surroundings, homeDirectory: "/else" }),
    ).toMatchObject({ path_source: "user-data", path_missing_segments: "2", path_redirected: "true" });
  });

  it.each([
    ["c:\\users\\jane\\OneDrive\\Müsik", "drive", ["c:\\", "c:\\users"], "true", "3", "false"],
    ["\\\\server\\share\\music", "unc", ["\\\\server\\share\\"], "true", "1", "true"],
    [
      "\\\\?\\UNC\\server\\share\\music",
      "extended",
      ["\\\\server\\share\\", "\\\\?\\UNC\\server\\share"],
      "true",
      "1",
      "true",
    ],
    ["\\\\?\\C:\\Users\\Jane\\Music", "extended", ["C:\\", "\\\\?\\C:\\Users"], "true", "2", "false"],
    ["D:\\Music", "drive", [], "false", "2", "true"],
    ["Music", "relative", ["."], "unknown", "1", "true"],
  ])("is that of %s on Windows", async (path, kind, existing, rootExists, missing, isRedirected) => {
    // The error names its path, so the places passed along are ignored.
    const error = Object.assign(new Error("denied"), { path, code: "EACCES", syscall: "mkdir" });
    expect(await startupFailureTags(error, places, onWindows(...existing))).toMatchObject({
      path_source: "error",
      path_kind: kind,
      path_root_exists: rootExists,
      path_missing_segments: missing,
      path_onedrive: String(path.includes("OneDrive")),
      path_non_ascii: String(path.includes("ü")),
      path_redirected: isRedirected,
      error_code: "EACCES",
      error_syscall: "mkdir",
    });
  });

  it("is unknown where a drive doesn't answer, and never holds the path itself", async () => {
    vi.useFakeTimers();
    // Colons, backslashes and spaces fit neither pattern, so both the code and the syscall are
    // left out of the tags.
    const error = { path: "Z:\\Jane", code: "Z:\\Jane", syscall: "open Z:\\Jane" };
    const tags = startupFailureTags(error, places, { ...onWindows(), exists: () => new Promise(() => {}) });
    // The root's probe takes up all 3000 ms. The climb then finds no time left and gives up at
    // once, so a single step of the clock is enough.
    await vi.advanceTimersByTimeAsync(3000);
    expect(await tags).toMatchObject({ path_root_exists: "unknown", path_missing_segments: "unknown" });
    expect(JSON.stringify(await tags)).not.toContain("Jane");
  });
});

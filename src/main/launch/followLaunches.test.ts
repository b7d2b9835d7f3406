/*
 * Drives followLaunches with a plain EventEmitter as the app, and checks what is sent to a fake
 * page and what the launch channels answer. The handlers are registered once for all tests and
 * share the module-level launch intent with followLaunches, so that intent has to be emptied
 * between tests. A link travels two ways, as a message and in the request the page asks for, while
 * a project file is only announced and then taken.
 */
import { EventEmitter } from "node:events";
import type { DesktopApp, DesktopWindow } from "@corvane/desktop";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { followLaunches } from "./followLaunches.ts";
import { takeProjectFile } from "./launchIntent.ts";
import { registerLaunchIpc } from "./registerLaunchIpc.ts";

const link = (name: string) => `zuruvoravevuru://project/${name}`;

const app = new EventEmitter();
const comeForward = vi.fn();
let window: DesktopWindow | null = null;
let isClosing = false;

/**
 * To be called after start, whose listeners would otherwise miss "page-created" and never hear
 * this page's "load-finished".
 */
function openWindow() {
  const page = Object.assign(new EventEmitter(), { send: vi.fn() });
  window = { page } as unknown as DesktopWindow;
  app.emit("page-created", page);
  return page;
}

const handlers = new Map<string, (...args: unknown[]) => unknown>();
const importProjectFile = vi.fn();
registerLaunchIpc({
  requests: { handle: (channel, handler) => void handlers.set(channel, handler as never) },
  assertTrustedSender({ sender }) {
    if (!sender) throw new Error("not the studio");
  },
  getUserDataPath: () => "/data",
  importProjectFile,
  importFailureOf: (error) => ({ status: "failure", code: "import_failed", message: String(error) }),
});
const ask = async (channel: string, input?: unknown) => handlers.get(`launch/${channel}`)!({ sender: {} }, input);

beforeEach(async () => {
  vi.spyOn(console, "info").mockReturnValue();
  vi.clearAllMocks();
  window = null;
  // Each start adds listeners to the same app; old ones left in place would handle later events a
  // second time.
  app.removeAllListeners();
  // Taking the file here and the links in the next line empties the intent, which outlasts a
  // single test.
  takeProjectFile();
  await ask("get-request");
});

const start = (...args: string[]) =>
  followLaunches({
    app: app as unknown as DesktopApp,
    args,
    getMainWindow: () => window,
    comeForward,
    isClosing: () => isClosing,
  });

describe("links", () => {
  it("wait for the window's page, which also finds each once in its request", async () => {
    // The first link comes twice: the queue for the window keeps both, the request holds it once.
    // The https address isn't the studio's and is dropped from both.
    start(link("a"), "--flag", "https://example.org/", `${link("b")}?claim=secret`, link("a"));
    const page = openWindow();
    page.emit("load-finished");
    await vi.waitFor(() =>
      expect(page.send.mock.calls).toEqual([
        ["deep-link", link("a")],
        ["deep-link", `${link("b")}?claim=secret`],
        ["deep-link", link("a")],
      ]),
    );
    // The first flush emptied the queue, so a reload has nothing left to send.
    page.emit("load-finished");
    expect(page.send).toHaveBeenCalledTimes(3);
    expect(await ask("get-request")).toEqual({ projectUrls: [link("a"), `${link("b")}?claim=secret`] });
    expect(await ask("get-request")).toEqual({ projectUrls: [] });
    // The link's query may hold a claim, which must reach the page but not the log.
    expect(JSON.stringify(vi.mocked(console.info).mock.calls)).not.toContain("secret");
  });

  it("go to the page at once when it is there, and bring it forward", async () => {
    start();
    const page = openWindow();
    const event = { preventDefault: vi.fn() };
    app.emit("second-instance", event, [link("a")]);
    // Here the default is prevented only while closing; "open-url" prevents it each time, which
    // accounts for the single call counted below.
    expect(event.preventDefault).not.toHaveBeenCalled();
    app.emit("open-url", event, link("b"));
    await vi.waitFor(() =>
      expect(page.send.mock.calls).toEqual([
        ["deep-link", link("a")],
        ["deep-link", link("b")],
      ]),
    );
    expect(event.preventDefault).toHaveBeenCalledOnce();
    expect(comeForward).toHaveBeenCalledTimes(2);
  });

  it("are left to the next studio when this one is closing", async () => {
    start();
    isClosing = true;
    const event = { preventDefault: vi.fn() };
    app.emit("second-instance", event, [link("a"), "/song.corbundle"]);
    // Reset before the expectations, as the flag is shared and beforeEach leaves it alone; a
    // failing check would otherwise pass it on to later tests.
    isClosing = false;
    expect(event.preventDefault).toHaveBeenCalledOnce();
    expect(await ask("get-request")).toEqual({ projectUrls: [] });
    expect(await ask("has-project-file")).toBe(false);
  });

  it("are remembered up to the last eight", async () => {
    const links = Array.from({ length: 9 }, (_, index) => link(String(index)));
    start(...links);
    // Nine links against a limit of eight: the oldest, "0", falls out, and "1" to "8" stay in
    // order.
    expect(await ask("get-request")).toEqual({ projectUrls: links.slice(1) });
    // Empties the queue of links waiting for a window, which beforeEach doesn't do; they would go
    // to the next page that finishes loading.
    openWindow().emit("load-finished");
  });
});

describe("project files", () => {
  // The ending counts in capitals too, but only at the very end of the path. A leading dash marks
  // a flag and "://" a link, whatever the ending.
  it.each([
    ["/music/song.CorBundle", true],
    ["C:\\music\\song.ravobundle", true],
    ["/music/song.zip", false],
    ["/music.corbundle/song", false],
    ["-song.corbundle", false],
    ["https://example.org/song.corbundle", false],
  ])("%s: %s", async (path, isTaken) => {
    start("--flag", path);
    expect(await ask("has-project-file")).toBe(isTaken);
  });

  it("are announced to the page, which takes the latest, once", async () => {
    start("/first.corbundle");
    const page = openWindow();
    app.emit("open-file", { preventDefault() {} }, "/second.corbundle");
    // No bundle, so it is neither announced nor put in place of the second file, yet the window
    // still comes forward.
    app.emit("open-file", { preventDefault() {} }, "/notes.txt");
    await vi.waitFor(() => expect(page.send.mock.calls).toEqual([["launch/project-file"]]));
    expect(comeForward).toHaveBeenCalledTimes(2);

    importProjectFile.mockResolvedValueOnce({ projectId: "new" });
    // An owner id of 129 characters isn't accepted: the import is called with null instead.
    expect(await ask("take-project-file", { ownerUserId: "o".repeat(129) })).toEqual({
      status: "success",
      catalog: { projectId: "new" },
    });
    expect(importProjectFile).toHaveBeenCalledWith({
      filePath: "/second.corbundle",
      userDataPath: "/data",
      ownerUserId: null,
    });
    expect(await ask("take-project-file")).toEqual({ status: "none" });
  });

  it("are gone after an import that failed", async () => {
    start("/song.corbundle");
    // The rejection is answered through importFailureOf, and the file is used up all the same, so
    // the next request finds none.
    importProjectFile.mockRejectedValueOnce("locked");
    expect(await ask("take-project-file", { ownerUserId: "me" })).toMatchObject({ code: "import_failed" });
    expect(await ask("take-project-file")).toEqual({ status: "none" });
  });
});

it("answers only the studio's page", async () => {
  for (const handler of handlers.values()) {
    // The async wrapper turns a handler's synchronous throw into a rejection that the matcher can
    // catch.
    await expect((async () => handler({ sender: null }))()).rejects.toThrow("not the studio");
  }
});

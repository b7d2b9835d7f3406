/*
 * Runs the whole studio as a child process and checks it from outside: through its page, its
 * output, its message boxes, its exit code and the files it leaves. Each test gets a fresh folder,
 * and the studios that `launch` starts in it share one data folder, so a later launch meets either
 * a running studio or what an earlier one has stored. Requests travel over IPC and are matched to
 * their answers by number, while message boxes arrive unasked and are collected. Tests wait for
 * `shown` before they rely on the page.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DriverRequest } from "./testing/drivenStudio.ts";

/**
 * Keeps a trace of what the studio tells it. `heard` and `isShown` live in the page's memory and
 * start afresh with a new page, while "last words" goes to localStorage, where the next studio can
 * still find it.
 */
const PAGE = `<!doctype html><title>Studio</title><script>
  const heard = [];
  corvaneDesktop.onDeepLink((url) => heard.push(url));
  corvaneDesktop.launch.onProjectFile(() => heard.push("project file"));
  let isShown = false;
  corvaneDesktop.onMaximizedChange(() => (isShown = true));
  corvaneDesktop.onFlushPendingSync(() => localStorage.setItem("last words", "saved"));
</script>`;

/**
 * Answers the catalog when the profile is open. In a locked profile the same call is rejected, as
 * nobody handles it.
 */
const LIST_PROJECTS = `corvaneDesktop.localProject.invoke("localproject/list-catalog-projects")`;

let folder: string;
/**
 * Studios that haven't ended yet. Each one leaves the set at its exit, so what remains after a
 * test is what a failure left behind.
 */
const running = new Set<ChildProcess>();
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "studio-test-"));
  // Only `built` is made here. Tests differ in what they put at `data`: nothing, a folder or a
  // plain file.
  mkdirSync(join(folder, "built", "renderer"), { recursive: true });
  writeFileSync(join(folder, "built", "renderer", "index.html"), PAGE);
});
afterEach(async () => {
  for (const studio of running) studio.kill("SIGKILL");
  // The kill above doesn't wait for the processes to end, and they may still hold or write files,
  // so removing the folder is tried again until it works.
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }));
});

// Whole studios start here, some of them several times.
vi.setConfig({ testTimeout: 400_000 });

/** The real application in a process of its own, as on a machine without display, message bus or key ring. */
function launch(args: string[] = [], shownBy = "headless browser", more: NodeJS.ProcessEnv = {}) {
  // A developer's own display and bus must not reach the studio, or the tests would run
  // differently there than on a bare machine.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DBUS_SESSION_BUS_ADDRESS: ___, ...inherited } = process.env;
  // `more` comes last, so that a test can put back a variable that was just taken out, such as
  // DISPLAY.
  const env = { ...inherited, ...more };
  const program = join(import.meta.dirname, "testing", "drivenStudio.ts");
  // The empty `execArgv` keeps the test runner's Node flags out of the child. The "ipc" entry is
  // what `send` and the "message" event need.
  const child = fork(program, [shownBy, join(folder, "data"), join(folder, "built"), ...args], {
    env,
    execArgv: [],
    stdio: ["ignore", "pipe", "pipe", "ipc"],
  });
  running.add(child);
  // Both streams are read all the time: a pipe that nobody empties could fill up and stall the
  // studio.
  let output = "";
  child.stdout?.on("data", (text) => (output += text));
  child.stderr?.on("data", (text) => (output += text));
  // Listened for from the start, so that an early exit isn't missed. The code is null when a
  // signal ended the process, so a 0 after `quit` shows that the studio took the SIGTERM and left
  // by itself.
  const ended = once(child, "exit").then(([code]) => {
    running.delete(child);
    return code as number;
  });
  const dialogs: { message: string; detail: string }[] = [];
  type Message = { id: number; value?: unknown; error?: string; dialog?: { message: (typeof dialogs)[0] } };
  const waiting = new Map<number, (message: Message) => void>();
  // A message box answers no request, so it is told apart by its `dialog` field before any number
  // is looked up.
  child.on("message", (message: Message) => {
    if (message.dialog) dialogs.push(message.dialog.message);
    else waiting.get(message.id)?.(message);
  });

  let asked = 0;
  const ask = (request: Omit<DriverRequest, "id">) =>
    new Promise<unknown>((resolve, reject) => {
      // Counted up before use, so the first request is number 1 and requests under way at the same
      // time never share a number.
      asked += 1;
      waiting.set(asked, ({ value, error }) => (error ? reject(new Error(error)) : resolve(value)));
      child.send({ id: asked, ...request });
    });
  return {
    dialogs,
    ended,
    ask,
    // A function, because the string is replaced as output comes in. `dialogs` can be handed out
    // directly, as the same array keeps growing.
    output: () => output,
    inPage: (expression: string) => ask({ expression }),
    /** Once the studio has told the page of its window. */
    shown: () => vi.waitFor(async () => expect(await ask({ expression: "isShown" })).toBe(true), { timeout: 100_000 }),
    quit() {
      child.kill("SIGTERM");
      return ended;
    },
  };
}

it("starts, serves its page, hears of later launches, quits in order and comes back as it was", async () => {
  // This link arrives before there is a page to hear it, so it has to be kept until the page
  // listens.
  const first = launch(["zuruvoravevuru://project/one"]);
  await first.shown();
  expect(await first.inPage("corvaneDesktop.getAppVersion()")).toBe("1.2.3");
  expect(await first.inPage("corvaneDesktop.getProfileStatus()")).toEqual({ locked: false });
  expect(await first.inPage("corvaneDesktop.getSupportRuntimeInfo()")).toMatchObject({
    engineVersion: expect.stringMatching(/^\w+\/\d+\./),
  });
  expect(await first.inPage(`corvaneDesktop.writeClipboardText("")`)).toEqual({ success: false });
  expect(await first.inPage("corvaneDesktop.updates.getState()")).toMatchObject({ channel: "stable" });
  expect(await first.inPage("corvaneDesktop.userPresets.list()")).toEqual({ ok: true, value: [] });
  await first.inPage(`corvaneDesktop.localProject.invoke("localproject/create-local-project", { name: "Song" })`);
  // The answer is the state after the toggle: false here means that the window was maximized at
  // first. After the restart the same call answers true, because the window came back unmaximized.
  const { isMaximized } = (await first.inPage("corvaneDesktop.windowToggleMaximize()")) as { isMaximized: boolean };
  expect(isMaximized).toBe(false);

  const song = join(folder, "song.corbundle");
  writeFileSync(song, "");
  const second = launch(["zuruvoravevuru://project/two", song]);
  // The second launch hands its link and its file to the running studio and ends without an error.
  expect(await second.ended).toBe(0);
  const heard = ["zuruvoravevuru://project/one", "zuruvoravevuru://project/two", "project file"];
  // The exit of the second launch doesn't mean that the page has heard of it yet, hence the
  // polling. The order counts, too: the link of the first launch comes first.
  await vi.waitFor(async () => expect(await first.inPage("heard")).toEqual(heard));
  expect(await first.quit(), first.output()).toBe(0);
  // Nobody has set an update feed, so there is nothing to say of one.
  expect(first.output()).not.toContain("[updates]");

  const next = launch();
  await next.shown();
  expect(await next.inPage(LIST_PROJECTS)).toMatchObject({ ok: true, data: [{ name: "Song" }] });
  // Only the page's flush handler writes this, so finding it shows that the page was asked before
  // the quit and that its storage reached the disk.
  expect(await next.inPage(`localStorage.getItem("last words")`)).toBe("saved");
  expect(await next.inPage("corvaneDesktop.windowToggleMaximize()")).toEqual({ isMaximized: true });
  expect(await next.quit(), next.output()).toBe(0);
});

it.skipIf(process.platform !== "linux")(
  "prints a link where there is no display, and another one when it is started again",
  async () => {
    // With the `g` flag, `match` gives every whole link, so its length counts them. Without any
    // link it gives null, which fails the expectation and lets `waitFor` try again.
    const link = /^ {2}http:\/\/app\.corvaneapp\.localhost:\d+\S+$/gm;
    // An earlier session had a display, and its window a place there.
    const placement = { windows: { main: { x: 7, y: 8, width: 1000, height: 700, maximized: false } } };
    // The window's place ends at 7 + 1000 = 1007 and 8 + 700 = 708, well inside this area, so it
    // gives no reason to move the window.
    const area = { x: 0, y: 0, width: 1400, height: 900 };
    mkdirSync(join(folder, "data", "browser"), { recursive: true });
    writeFileSync(join(folder, "data", "window-state.json"), JSON.stringify(placement));
    const screen = { displays: [{ bounds: area, workArea: area }], window: null };
    writeFileSync(join(folder, "data", "browser", "screen.json"), JSON.stringify(screen));

    // The environment names a display that isn't there.
    const studio = launch([], "any browser", { DISPLAY: ":4711" });
    await vi.waitFor(() => expect(studio.output().match(link)).toHaveLength(1), { timeout: 100_000 });
    const second = launch([], "any browser");
    expect(await second.ended).toBe(0);
    // The exit can be reported before the last output has been read from the pipe.
    await vi.waitFor(() => expect(second.output().match(link)).toHaveLength(1));
    expect(studio.output()).not.toContain(second.output().match(link)![0]);
    expect(await studio.quit(), studio.output()).toBe(0);
    // A run without a window must leave the remembered place as it was.
    expect(JSON.parse(readFileSync(join(folder, "data", "window-state.json"), "utf8"))).toEqual(placement);
  },
);

it("says so when its page or its browser was killed, and opens them again", async () => {
  const studio = launch();
  for (const [index, command] of ["Page.crash", "Browser.crash"].entries()) {
    await studio.shown();
    // A mark in the old page's memory. When `heard` is empty again below, another page has taken
    // its place.
    await studio.inPage("heard.push('before')");
    await studio.ask({ command, nextAnswer: 0 });
    // The boxes of the whole run are counted: one after the page's crash, two after the browser's.
    await vi.waitFor(() => expect(studio.dialogs).toHaveLength(index + 1));
    expect(studio.dialogs[index].message).toBe("The studio's window has stopped working");
    await vi.waitFor(async () => expect(await studio.inPage("heard")).toEqual([]));
  }
  // The answer 0 opened the window again; the answer 1 ends the studio, in good order.
  await studio.ask({ command: "Browser.crash", nextAnswer: 1 });
  expect(await studio.ended, studio.output()).toBe(0);
});

it("goes on when it was started again while it still asked what to do", async () => {
  const studio = launch();
  await studio.shown();
  // "late" leaves the box open until `lateAnswer` is sent, so the next launch falls into the time
  // of the question.
  await studio.ask({ command: "Browser.crash", nextAnswer: "late" });
  await vi.waitFor(() => expect(studio.dialogs).toHaveLength(1));
  expect(await launch().ended).toBe(0);
  await studio.shown();
  // The window is back by now, so the answer that would have ended the studio must no longer
  // count.
  await studio.ask({ lateAnswer: 1 });
  // That nothing happens can't be polled for, so a wrong quit gets a second to show itself.
  await setTimeout(1000);
  expect(await studio.inPage("isShown")).toBe(true);
  expect(await studio.quit(), studio.output()).toBe(0);
});

it("says in a box that it can't have its folder", async () => {
  // A plain file stands where the data folder should be, so the folder can't be made.
  writeFileSync(join(folder, "data"), "");
  const studio = launch();
  expect(await studio.ended).toBe(1);
  expect(studio.dialogs.map(({ message }) => message)).toEqual(["Corvane Studio could not start"]);
});

it("opens without the database of a newer build, and not at all on a broken one", async () => {
  mkdirSync(join(folder, "data"));
  const file = join(folder, "data", "ravo-local.db");
  const database = new Database(file);
  // Only the version is stored, not the build that wrote it. That is why `lastAppVersion` is null
  // and the log speaks of an unknown build.
  database.exec(`CREATE TABLE schema_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
    INSERT INTO schema_meta VALUES ('db_version', '21')`);
  database.close();
  const locked = launch();
  await locked.shown();
  expect(await locked.inPage("corvaneDesktop.getProfileStatus()")).toEqual({
    locked: true,
    storedDbVersion: 21,
    lastAppVersion: null,
  });
  await expect(locked.inPage(LIST_PROJECTS)).rejects.toThrow("No handler is registered");
  expect(locked.output()).toContain("last opened by an unknown build. The profile stays closed.");
  expect(await locked.quit()).toBe(0);

  // 1500 bytes of plain text without the header of an SQLite file, and no copy beside it to fall
  // back on.
  writeFileSync(file, "not a database ".repeat(100));
  const broken = launch();
  expect(await broken.ended).toBe(1);
  await vi.waitFor(() => expect(broken.dialogs).toHaveLength(1));
  expect(broken.dialogs[0].message).toBe("Your projects can’t be opened");
  expect(broken.dialogs[0].detail).toContain("is damaged. There is no good copy of it.");
});

it("says it once when the projects turn out to be damaged while it runs, and asks at the next start how to go on", async () => {
  // The name goes unescaped into a quoted string in the page, so it must not contain quotes or
  // backslashes.
  const create = (name: string) =>
    `corvaneDesktop.localProject.invoke("localproject/create-local-project", { name: "${name}" })`;
  const studio = launch();
  await studio.shown();
  await studio.inPage(create("Song"));
  const database = new Database(join(folder, "data", "ravo-local.db"));
  // Without this, better-sqlite3 refuses to change the schema table by hand.
  database.unsafeMode(true);
  // Points the catalog table at a wrong page. The new schema version makes the studio's open
  // connection read the schema again; otherwise it would go on with the one it remembers.
  database.exec(`PRAGMA writable_schema = ON;
    UPDATE sqlite_schema SET rootpage = 3 WHERE name = 'local_project_catalog';
    PRAGMA schema_version = 1000`);
  database.close();
  // Both calls fail, yet only the first may bring up the box.
  for (const name of ["One", "Two"]) await expect(studio.inPage(create(name))).rejects.toThrow("is damaged, so");
  expect(studio.dialogs.map(({ message }) => message)).toEqual(["Your projects’ file is damaged"]);
  expect(await studio.quit(), studio.output()).toBe(0);

  // The damage is in the file itself, so it outlives the studio that found it.
  const next = launch();
  expect(await next.ended).toBe(1);
  expect(next.dialogs.map(({ message }) => message)).toEqual(["Your projects can’t be opened"]);
});

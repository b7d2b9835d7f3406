/*
 * Runs the preference channels against a real file in a temporary folder, from a page's request
 * down to the disk. Each simulated start loads the modules anew, so two starts in one test share
 * preferences only through the file. Several tests spoil that file, with a link to itself, a
 * folder in its place or damaged text, and then look at the answers as well as at what is left on
 * the disk.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MACHINE_PREFERENCES_DEFAULTS } from "@corvane/agent";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "preferences-test-"));
  file = join(folder, "user-preferences.json");
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "debug").mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** The channels of a process that has just started. */
async function start() {
  // The opened store, the unsaved changes and the last fault live in module variables. Without the
  // reset a second start would answer from the first one's memory. The folder's module is imported
  // after it too, so that the store sees the folder set here.
  vi.resetModules();
  const { setUserDataDirectory } = await import("../localProject/userDataDirectory.ts");
  const { registerUserPreferencesIpc, writeUnsavedPreferences } = await import("./index.ts");
  // Early enough, as the store looks for its folder at the first request and not on import.
  setUserDataDirectory(folder);
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  registerUserPreferencesIpc({
    requests: { handle: (channel, handler) => void handlers.set(channel, handler as never) },
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("not the studio");
    },
  });
  const studio = { sender: {} };
  return {
    ask: async (channel: string, ...args: unknown[]) => handlers.get(`user-preferences/${channel}`)!(studio, ...args),
    end: writeUnsavedPreferences,
    askAsStranger: async (channel: string) => handlers.get(`user-preferences/${channel}`)!({ sender: null }),
  };
}

const stored = () => JSON.parse(readFileSync(file, "utf8"));

describe("machine preferences", () => {
  it("are what was set, also after a restart", async () => {
    const first = await start();
    // Undefined, not the defaults: this is how the page recognizes a first start.
    expect(await first.ask("get")).toBeUndefined();
    expect(await first.ask("set", {})).toEqual(MACHINE_PREFERENCES_DEFAULTS);
    expect(await first.ask("set", { theme: "paper", unknown: 1 })).toMatchObject({ theme: "paper" });
    const second = await start();
    expect(await second.ask("get")).toEqual({ ...MACHINE_PREFERENCES_DEFAULTS, theme: "paper" });
    await expect(second.askAsStranger("get")).rejects.toThrow("not the studio");
  });

  it("are given as they were stored until they are set", async () => {
    writeFileSync(file, JSON.stringify({ preferences: { theme: "midnight" } }));
    const { ask } = await start();
    expect(await ask("get")).toEqual({ theme: "midnight" });
    // A patch that isn't a record counts as an empty one, but the stored values are still
    // resolved: "midnight" isn't kept and becomes "studio".
    expect(await ask("set", "no patch")).toMatchObject({ theme: "studio" });
    expect(await ask("get")).toEqual({ ...MACHINE_PREFERENCES_DEFAULTS, theme: "studio" });
  });

  it("keep every change of several that are made at once, before the file is open", async () => {
    const { ask } = await start();
    // All four wait for the same opening. Each then reads, changes and saves without another
    // await, so the third still finds the metronome that the second turned on.
    await Promise.all([
      ask("set", { theme: "paper" }),
      ask("set", { metronome_enabled: true }),
      ask("set", { theme: "studio" }),
      ask("set-last-project", "user", { projectId: "project" }),
    ]);
    expect(stored().preferences).toMatchObject({ theme: "studio", metronome_enabled: true });
    expect(stored().lastOpenProjectByUser).toEqual({ user: { projectId: "project", view: null } });
  });

  it("leave a file alone that can't be read", async () => {
    // Reading a link to itself fails, but not with ENOENT, so the store doesn't open and nothing
    // may be written over the path.
    symlinkSync(file, file);
    const { ask } = await start();
    expect(await ask("get")).toBeUndefined();
    await expect(ask("set", { metronome_enabled: true })).rejects.toThrow("lost when you close the studio: their file");
    // Unlike "set", this channel doesn't report that nothing was stored; the null below shows it.
    await ask("set-last-project", "user", null);
    expect(await ask("get-last-project", "user")).toBeNull();
    expect(readlinkSync(file)).toBe(file);
  });

  it("keep a change that couldn't be written, say so, and write it with the next one or at the end", async () => {
    const { ask, end } = await start();
    await ask("set", {});
    rmSync(file);
    // A folder at the file's path makes the rename in replaceFile fail, while the store that is
    // already open goes on working from memory.
    mkdirSync(join(file, "in the way"), { recursive: true });
    await expect(ask("set", { theme: "paper" })).rejects.toThrow("lost when you close the studio");
    await expect(ask("set", { metronome_enabled: true })).rejects.toThrow("lost when you close the studio");
    expect(await ask("get")).toMatchObject({ theme: "paper", metronome_enabled: true });
    // The folder is still in the way: this attempt must neither throw nor forget the waiting
    // changes.
    end();
    rmSync(file, { recursive: true });
    // Saving under one key writes whatever waits under the others, so the preferences reach the
    // disk along with the project.
    await ask("set-last-project", "user", null);
    expect(stored().preferences).toMatchObject({ theme: "paper", metronome_enabled: true });

    rmSync(file);
    mkdirSync(join(file, "in the way"), { recursive: true });
    await ask("set", { metronome_enabled: false }).catch(() => {});
    rmSync(file, { recursive: true });
    // Here no later change helps: the end alone has to write what is waiting.
    end();
    expect(stored().preferences).toMatchObject({ theme: "paper", metronome_enabled: false });
  });

  // Text that was cut off, valid JSON that isn't a record, and an empty file.
  it.each(['{"preferences": {"the', "[]", ""])("put a damaged file aside: %j", async (text) => {
    writeFileSync(file, text);
    const { ask } = await start();
    expect(await ask("get")).toBeUndefined();
    await ask("set", { theme: "paper" });
    expect(stored().preferences.theme).toBe("paper");
    const aside = readdirSync(folder).filter((name) => name.endsWith(".damaged"));
    expect(aside.map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([text]);
  });
});

describe("the project that was open last", () => {
  const view = { rightPanelOpen: true, rightPanelTab: "diffs", viewMode: "falling-notes" };

  // Pairs of what is set and what is read back. One invalid field costs the whole view, and a null
  // project keeps no view. Null is recorded as the home screen, whereas a value that is no valid
  // record leaves nothing, which reads as null.
  it.each([
    [
      { projectId: " project ", view },
      { projectId: "project", view },
    ],
    [
      { projectId: "project", view: { ...view, rightPanelTab: "chat" } },
      { projectId: "project", view: null },
    ],
    [
      { projectId: null, view },
      { projectId: null, view: null },
    ],
    [null, { projectId: null, view: null }],
    [undefined, null],
    ["project", null],
    [[{ projectId: "project" }], null],
    [{ projectId: "p\n1" }, null],
  ])("%j is kept as %j", async (value, record) => {
    const { ask } = await start();
    // The spaces around the id are dropped, so "user" finds the record below.
    await ask("set-last-project", " user ", value);
    expect(await ask("get-last-project", "user")).toEqual(record);
  });

  it("belongs to a user with a valid id, and loses what was invalid in the file", async () => {
    writeFileSync(
      file,
      JSON.stringify({ lastOpenProjectByUser: { a: { projectId: "1" }, b: { projectId: 2 }, c: 3 } }),
    );
    const { ask } = await start();
    // One character too many for an id. Had it been accepted, the answer below would be a record
    // with a null project instead of null.
    const longId = "u".repeat(257);
    await ask("set-last-project", longId, null);
    await ask("set-last-project", 7, null);
    expect(await ask("get-last-project", longId)).toBeNull();
    // Every plain object inherits this name, so a lookup that didn't keep to the stored entries
    // would find something.
    expect(await ask("get-last-project", "constructor")).toBeNull();
    await ask("set-last-project", "__proto__", null);
    // The whole map is written back after reading, which drops the invalid "b" and "c".
    // "__proto__" stays an ordinary key, because Object.fromEntries and JSON.parse both define it
    // as an own property.
    expect(Object.keys(stored().lastOpenProjectByUser)).toEqual(["a", "__proto__"]);
  });
});

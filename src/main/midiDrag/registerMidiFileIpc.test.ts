/*
 * Runs the export and drag handlers as the page would reach them, against real files in a fresh
 * temporary folder. Registration puts the handlers into a map by channel, and each test calls them
 * from there with a made-up sender. The dialog, the page's drag and the noting of temporary files
 * are mocks, so the tests judge by answers, recorded calls and what is on disk afterwards.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { registerMidiFileIpc } from "./registerMidiFileIpc.ts";

/**
 * 14 bytes in all, the least that `isLikelyMidi` accepts.
 */
const midi = new Uint8Array([...new TextEncoder().encode("MThd"), 0, 0, 0, 6, 0, 1, 0, 1, 1, 224]);

let folder: string;
let directory: string;
const openFiles = vi.fn();
const noteTemporaryFile = vi.fn();
const handlers = new Map<string, (...args: unknown[]) => unknown>();
/**
 * Serves both `handle` and `handleSync`, so the tests find either kind of handler in the one map.
 */
const register = (channel: string, handler: unknown) => void handlers.set(channel, handler as never);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "midi-test-"));
  // Not created here: the first drag has to make it, and one test relies on its absence.
  directory = join(folder, "drags");
  // Keeps the output quiet and lets a test count the warnings.
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  registerMidiFileIpc({
    desktop: {
      app: { path: () => join(folder, "Documents") } as never,
      dialogs: { openFiles } as never,
      requests: { handle: register, handleSync: register } as never,
    },
    // A null sender plays the stranger; any object passes.
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("not the studio");
    },
    getMainWindow: () => null,
    dragFolder: { directory, noteTemporaryFile },
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  // The mocks outlive a single test, so their recorded calls must go, or a later "not called"
  // would fail.
  vi.clearAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

describe("exporting", () => {
  const exportFiles = (input: unknown, sender: unknown = {}) => handlers.get("export-midi-files")!({ sender }, input);
  const named = (...names: string[]) => names.map((fileName) => ({ fileName, bytes: midi }));

  it("writes each file beside what is there", async () => {
    const destination = join(folder, "new", "folder");
    openFiles.mockResolvedValue([destination]);
    expect(await exportFiles({ files: named("Bass.mid") })).toMatchObject({ success: true, count: 1, destination });
    writeFileSync(join(destination, "Bass.mid"), "mine");
    // "Bass.mid" is taken, so the two become (2) and (3). ".MID" counts as the ending in any case
    // and gets no second one. "..." has nothing left and becomes "file", then "file.mid", while
    // the empty name falls back to "track.mid" before it is cleaned.
    const files = named("Bass.mid", "Bass.mid", "My:Track?.MID", "...", "", "A  b/c");
    expect(await exportFiles({ files })).toMatchObject({ success: true, count: 6, destination });
    expect(readdirSync(destination).sort()).toEqual(
      ["A bc.mid", "Bass (2).mid", "Bass (3).mid", "Bass.mid", "MyTrack.MID", "file.mid", "track.mid"].sort(),
    );
    expect(readFileSync(join(destination, "Bass.mid"), "utf8")).toBe("mine");
    expect(new Uint8Array(readFileSync(join(destination, "Bass (3).mid")))).toEqual(midi);
    // Of 100 signs with three bytes each, no file system takes the name whole.
    expect(await exportFiles({ files: named("音".repeat(100)) })).toMatchObject({ success: true });
  });

  it("leaves nothing behind when a file can't be written", async () => {
    openFiles.mockResolvedValue([folder]);
    const unreadable = new Uint8Array(4);
    // The transfer detaches the buffer, so making a Buffer over it throws. By then "Bass.mid" is
    // written and "Lead.mid" opened, and both have to be removed again.
    structuredClone(unreadable, { transfer: [unreadable.buffer] });
    const files = [...named("Bass.mid"), { fileName: "Lead.mid", bytes: unreadable }];
    expect(await exportFiles({ files })).toMatchObject({ success: false });
    expect(readdirSync(folder)).toEqual([]);
  });

  it.each([
    [undefined, "Corvane MIDI"],
    ["My/Song.", "MySong"],
  ])("proposes a folder for the project %s", async (defaultFolderName, name) => {
    // An empty choice is how the dialog reports that the user cancelled.
    openFiles.mockResolvedValue([]);
    expect(await exportFiles({ files: named("a"), defaultFolderName })).toEqual({ success: false, cancelled: true });
    expect(openFiles.mock.calls[0][0]).toMatchObject({
      title: "Choose export folder",
      button: "Export Here",
      startPath: join(folder, "Documents", name),
    });
  });

  it("asks nothing for nothing, or for a stranger", async () => {
    for (const input of [undefined, { files: [] }, { files: "Bass.mid" }]) {
      expect(await exportFiles(input)).toEqual({ success: false, error: "No files to export" });
    }
    // The sender is checked first: these files would otherwise have opened the dialog.
    expect(await exportFiles({ files: named("a") }, null)).toEqual({ success: false, error: "not the studio" });
    expect(openFiles).not.toHaveBeenCalled();
  });

  it("says what went wrong", async () => {
    // A plain file stands where the folder should be, so creating the folder throws, and the error
    // comes back as an answer.
    writeFileSync(join(folder, "file"), "");
    openFiles.mockResolvedValue([join(folder, "file")]);
    expect(await exportFiles({ files: named("a") })).toMatchObject({ success: false, error: expect.any(String) });
  });
});

describe("dragging", () => {
  const startFileDrag = vi.fn();
  const drag = (input: unknown, sender: unknown = { startFileDrag }) =>
    handlers.get("drag-midi-file-sync")!({ sender }, input);

  // Unlike an export, a drag adds no ".mid" to a name. In the last case, 100 signs would take 300
  // bytes; the 81 kept take 243, and 247 with the ending.
  it.each([
    ["Bass", "Bass"],
    [" Lead: 1?.mid ", "Lead 1.mid"],
    ["", "corvane-export.mid"],
    ["..", "corvane-export.mid"],
    ["../../secret", "secret"],
    [`${"音".repeat(100)}.mid`, `${"音".repeat(81)}.mid`],
  ])("writes %j as %s and starts the drag", (fileName, name) => {
    const filePath = join(directory, name);
    expect(drag({ fileName, bytes: midi })).toEqual({ success: true, filePath });
    expect(new Uint8Array(readFileSync(filePath))).toEqual(midi);
    expect(startFileDrag).toHaveBeenCalledWith(filePath);
    expect(noteTemporaryFile).toHaveBeenCalledWith(filePath);
  });

  it("replaces the file of an earlier drag, and drags what looks like no MIDI", () => {
    drag({ fileName: "Bass", bytes: midi });
    // A string is written as its UTF-8 bytes. These four are too short for MIDI, which gives the
    // one warning; the first drag gives none.
    expect(drag({ fileName: "Bass", bytes: "text" })).toMatchObject({ success: true });
    expect(readFileSync(join(directory, "Bass"), "utf8")).toBe("text");
    expect(readdirSync(directory)).toEqual(["Bass"]);
    expect(console.warn).toHaveBeenCalledOnce();
  });

  it("writes only into a folder of its own, and over nobody's file", () => {
    const victim = join(folder, "victim");
    writeFileSync(victim, "mine");
    mkdirSync(directory);
    // Creating a folder that exists leaves its mode alone, so only the explicit chmod can bring
    // this back to 0700.
    chmodSync(directory, 0o777);
    // Writing through this link would change the victim; the link itself has to be replaced.
    symlinkSync(victim, join(directory, "Bass"));
    expect(drag({ fileName: "Bass", bytes: midi })).toMatchObject({ success: true });
    expect(readFileSync(victim, "utf8")).toBe("mine");
    if (process.platform !== "win32") expect(lstatSync(directory).mode & 0o777).toBe(0o700);

    rmSync(directory, { recursive: true });
    mkdirSync(join(folder, "elsewhere"));
    // The folder's path is now a link to a real folder. `lstatSync` looks at the link itself,
    // which is no directory, so the drag stops before writing.
    symlinkSync(join(folder, "elsewhere"), directory);
    expect(drag({ fileName: "Bass", bytes: midi })).toMatchObject({ success: false, error: expect.any(String) });
    expect(readdirSync(join(folder, "elsewhere"))).toEqual([]);
  });

  // Without `getuid`, as on Windows, the owner isn't compared and there is nothing to test.
  it.runIf(process.getuid)("refuses a folder that belongs to somebody else", () => {
    mkdirSync(directory);
    // The spy still calls through while its argument is worked out, so this is the real id plus
    // one.
    vi.spyOn(process, "getuid").mockReturnValue(process.getuid!() + 1);
    expect(drag({ fileName: "Bass", bytes: midi })).toMatchObject({ success: false });
    expect(readdirSync(directory)).toEqual([]);
  });

  it("answers a stranger, and writes nothing", () => {
    // Null has to be passed outright, since undefined would bring in the default sender.
    expect(drag({ fileName: "Bass", bytes: midi }, null)).toEqual({ success: false, error: "not the studio" });
    expect(existsSync(directory)).toBe(false);
  });
});

import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  type PathLike,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { link, rename, rm, unlink } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { ExportServiceError, type ExportTransactionRecoveryError } from "./exportErrors.ts";
import { removeKilledExports } from "./killedExports.ts";
import { probeFileIdsSurviveMove } from "./stagingFolder.ts";
import { TrustedExportDestination } from "./trustedExportDestination.ts";

vi.mock("node:fs/promises", async (load) => {
  const files = await load<typeof import("node:fs/promises")>();
  return {
    ...files,
    link: vi.fn(files.link),
    rename: vi.fn(files.rename),
    rm: vi.fn(files.rm),
    unlink: vi.fn(files.unlink),
  };
});
vi.mock("./stagingFolder.ts", async (load) => {
  const staging = await load<typeof import("./stagingFolder.ts")>();
  return { ...staging, probeFileIdsSurviveMove: vi.fn(staging.probeFileIdsSurviveMove) };
});

const { adoptUserSelectedPath } = TrustedExportDestination;
const bytes = (text: string) => new TextEncoder().encode(text);
const failWith = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }));
const realLink = vi.mocked(link).getMockImplementation()!;
const realRename = vi.mocked(rename).getMockImplementation()!;
const realRemovals = [rm, unlink].map(
  (remove) => [vi.mocked(remove), vi.mocked(remove).getMockImplementation()!] as const,
);

let folder: string;
const contents = () =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]));

beforeEach(() => {
  folder = join(temporaryDirectory(), "Songs");
  mkdirSync(folder);
  vi.spyOn(console, "error").mockReturnValue();
  vi.mocked(link).mockReset().mockImplementation(realLink);
  vi.mocked(rename).mockReset().mockImplementation(realRename);
  for (const [remove, really] of realRemovals) remove.mockReset().mockImplementation(really);
});

describe.each([
  ["with links", true, true],
  ["without links", false, true],
  ["that numbers moved files anew", true, false],
  ["with neither", false, false],
])("on a file system %s", (_kind, hasLinks, keepsIds) => {
  beforeEach(() => {
    if (!hasLinks) vi.mocked(link).mockImplementation(failWith("EPERM"));
    if (!keepsIds) vi.mocked(probeFileIdsSurviveMove).mockResolvedValueOnce(false);
  });

  it("puts all files beside what is there", async () => {
    writeFileSync(join(folder, "Drums.mid"), "mine");
    let staged = 0;
    const files = await adoptUserSelectedPath(folder, "directory").runTransaction(async (transaction) => {
      for (const name of ["Drums.mid", "Bass.mid", "bass.mid"]) {
        await transaction.stageBytes(transaction.allocateUniqueFileName(name), bytes(name));
      }
      expect(readdirSync(folder)).toEqual([expect.stringMatching(/^\.ravo-export-transaction-/), "Drums.mid"]);
      staged = statSync(join(folder, readdirSync(folder)[0]!, "stage-0")).ino;
    });
    expect(files).toEqual([
      { fileName: "Drums (2).mid", byteLength: 9 },
      { fileName: "Bass.mid", byteLength: 8 },
      { fileName: "bass (2).mid", byteLength: 8 },
    ]);
    expect(contents()).toEqual({
      "Drums.mid": "mine",
      "Drums (2).mid": "Drums.mid",
      "Bass.mid": "Bass.mid",
      "bass (2).mid": "bass.mid",
    });
    expect(statSync(join(folder, "Bass.mid")).mode & 0o777).toBe(0o600);
    // A kill would leave half a copy.
    expect(statSync(join(folder, "Drums (2).mid")).ino).toBe(staged);
  });

  it("replaces the chosen file in one step, by a whole one", async () => {
    const path = join(folder, "Song.wav");
    writeFileSync(path, "the old one");
    const destination = adoptUserSelectedPath(path, "file");
    const stage = (text: string) =>
      destination.runTransaction((transaction) => transaction.stageBytes("other.wav", bytes(text)));

    vi.mocked(rename).mockImplementation((from, to) => (to === path ? failWith("EIO")() : realRename(from, to)));
    await expect(stage("lost")).rejects.toThrow("The export could not be promoted.");
    expect(contents()).toEqual({ "Song.wav": "the old one" });

    // What somebody finds there whose studio is killed at any of these steps.
    const found = new Set<string>();
    const look = () => found.add(existsSync(path) ? readFileSync(path, "utf8") : "nothing");
    const watch = (step: typeof rename) => async (from: PathLike, to: PathLike) => {
      look();
      await step(from, to).finally(look);
    };
    vi.mocked(link).mockImplementation(watch(vi.mocked(link).getMockImplementation()!));
    vi.mocked(rename).mockImplementation(watch(realRename));
    if (!keepsIds) vi.mocked(probeFileIdsSurviveMove).mockResolvedValueOnce(false);
    expect(await stage("the new one")).toEqual([{ fileName: "Song.wav", byteLength: 11 }]);
    expect([...found]).toEqual(["the old one", "the new one"]);
    expect(contents()).toEqual({ "Song.wav": "the new one" });
  });

  it.each([
    ["replaces", "the old one"],
    ["makes", undefined],
  ])(
    "waits until a virus scanner has read each file that it %s, which can't be moved or removed before",
    async (_, old) => {
      const path = join(folder, "Song.wav");
      if (old) writeFileSync(path, old);
      const read = new Set<PathLike>();
      for (const change of [rename, rm, unlink].map((each) =>
        vi.mocked<(path: PathLike, ...more: never[]) => Promise<void>>(each),
      )) {
        const really = change.getMockImplementation()!;
        change.mockImplementation((file, ...more) => {
          if (read.has(file) || !existsSync(file)) return really(file, ...more);
          read.add(file);
          return failWith("EBUSY")();
        });
      }
      const destination = adoptUserSelectedPath(path, "file");
      await (await destination.beginTransaction()).rollback();
      await destination.runTransaction((transaction) => transaction.stageBytes("", bytes("the new one")));
      expect(contents()).toEqual({ "Song.wav": "the new one" });
    },
  );

  it("gives a file the next number when somebody else takes its name first", async () => {
    writeFileSync(join(folder, "Song.mid"), "mine");
    const destination = adoptUserSelectedPath(folder, "directory");
    const transactions = [await destination.beginTransaction(), await destination.beginTransaction()];
    for (const [index, transaction] of transactions.entries()) {
      await transaction.stageBytes(transaction.allocateUniqueFileName("Song.mid"), bytes(`export ${index}`));
    }
    // A link to nowhere has a name, too, although nothing seems to exist there.
    symlinkSync("nowhere", join(folder, "Song (3).mid"));
    const written = await Promise.all(transactions.map((transaction) => transaction.commit()));
    expect(written.map(([file]) => file!.fileName).toSorted()).toEqual(["Song (2).mid", "Song (4).mid"]);
    for (const [index, [file]] of written.entries()) {
      expect(readFileSync(join(folder, file!.fileName), "utf8")).toBe(`export ${index}`);
    }
    expect(readFileSync(join(folder, "Song.mid"), "utf8")).toBe("mine");
    expect(readdirSync(folder)).toHaveLength(4);
  });

  it("places nothing that was changed after it was written, be it without a trace", async () => {
    const run = adoptUserSelectedPath(folder, "directory").runTransaction(async (transaction) => {
      await transaction.stageBytes("Song.mid", bytes("my song"));
      const staged = join(folder, readdirSync(folder)[0]!, "stage-0");
      const { atime, mtime } = statSync(staged);
      writeFileSync(staged, "my sung");
      utimesSync(staged, atime, mtime);
    });
    await expect(run).rejects.toThrow();
    expect(contents()).toEqual({});
  });

  it("takes everything back when one file can't get its name", async () => {
    const run = adoptUserSelectedPath(folder, "directory").runTransaction(async (transaction) => {
      for (const name of ["a", "b"])
        await transaction.stageBytes(transaction.allocateUniqueFileName(name), bytes(name));
      const [staging] = readdirSync(folder);
      writeFileSync(join(folder, staging!, "stage-1"), "changed");
    });
    await expect(run).rejects.toThrow("The export could not be promoted.");
    expect(readdirSync(folder)).toEqual([]);
  });
});

describe("what can't be undone", () => {
  it("is left alone when the folder is another one by now, and said", async () => {
    const moved = `${folder} moved`;
    const run = adoptUserSelectedPath(folder, "directory").runTransaction(async (transaction) => {
      await transaction.stageBytes("a", bytes("a"));
      renameSync(folder, moved);
      mkdirSync(folder);
    });
    await expect(run).rejects.toMatchObject({
      name: "ExportTransactionRecoveryError",
      remainingFiles: [],
      cause: { message: "The selected export destination changed during export." },
    });
    expect(readdirSync(folder)).toEqual([]);
    expect(readdirSync(moved)).toHaveLength(1);
  });

  it("is never somebody else's file", async () => {
    const path = join(folder, "Song.wav");
    vi.mocked(link).mockImplementationOnce(async (from, to) => {
      await realLink(from, to);
      // Another program saves under the same name at this very moment.
      rmSync(to);
      writeFileSync(to, "another one");
    });
    const run = adoptUserSelectedPath(path, "file").runTransaction((transaction) =>
      transaction.stageBytes("", bytes("the new one")),
    );
    const error: ExportTransactionRecoveryError = await run.catch((reason) => reason);
    expect(error.destinationsLeftInPlace).toEqual(["Song.wav"]);
    expect(contents()).toEqual({ "Song.wav": "another one" });
  });
});

it("passes on why nothing could be made, and leaves nothing behind", async () => {
  const fresh = join(folder, "New");
  const failure = new ExportServiceError("The render is too short.", "render_failed");
  const run = adoptUserSelectedPath(fresh, "directory").runTransaction(async (transaction) => {
    await transaction.stageBytes("a", bytes("a"));
    await transaction.stageFile("b", async (writer) => {
      await writer.write(bytes("half"));
      throw failure;
    });
  });
  await expect(run).rejects.toBe(failure);
  expect(existsSync(fresh)).toBe(false);

  const missing = adoptUserSelectedPath(join(fresh, "deeper"), "directory").beginTransaction();
  await expect(missing).rejects.toThrow("The export transaction could not be created.");
});

it("writes long files whole, and notices when one is changed before it gets its name", async () => {
  const content = Buffer.alloc(2_500_000, "a long song ");
  const stage = (meddle = () => {}) =>
    adoptUserSelectedPath(folder, "directory").runTransaction(async (transaction) => {
      await transaction.stageFile("Song.wav", async (writer) => {
        const chunk = Buffer.alloc(70_000);
        for (let start = 0; start < content.length; start += chunk.length) {
          // The producer's own buffer, used again and again.
          await writer.write(chunk.subarray(0, content.copy(chunk, 0, start)));
        }
      });
      meddle();
    });
  const overwrite = () => writeFileSync(join(folder, readdirSync(folder)[0]!, "stage-0"), content.toReversed());
  await expect(stage(overwrite)).rejects.toThrow("The export could not be promoted.");
  expect(readdirSync(folder)).toEqual([]);
  await stage();
  expect(readFileSync(join(folder, "Song.wav")).equals(content)).toBe(true);
});

it("refuses a name that is too long before anything is made for it", async () => {
  const destination = adoptUserSelectedPath(join(folder, `${"x".repeat(300)}.wav`), "file");
  await expect(destination.assertWritable()).rejects.toMatchObject({ cause: { code: "ENAMETOOLONG" } });
  expect(readdirSync(folder)).toEqual([]);
});

it("ends once", async () => {
  const transaction = await adoptUserSelectedPath(folder, "directory").beginTransaction();
  expect(await transaction.commit()).toEqual([]);
  await transaction.rollback();
  await expect(transaction.commit()).rejects.toThrow("The export transaction is no longer writable.");
  expect(readdirSync(folder)).toEqual([]);
});

it.each([
  ["at once when the studio ends before it", "process.exit()"],
  ["by the next start when the studio is killed", 'process.kill(process.pid, "SIGKILL")'],
])("is undone %s", async (_when, end) => {
  const userData = temporaryDirectory();
  const module = (name: string) => JSON.stringify(new URL(name, import.meta.url));
  const program = `
    import files from "node:fs/promises";
    import { syncBuiltinESMExports } from "node:module";
    const { TrustedExportDestination } = await import(${module("trustedExportDestination.ts")});
    const { removeKilledExports } = await import(${module("killedExports.ts")});
    const [userData, path] = process.argv.slice(1);
    await removeKilledExports(userData);
    files.link = () => ${end};
    syncBuiltinESMExports();
    await TrustedExportDestination.adoptUserSelectedPath(path, "file").runTransaction((transaction) =>
      transaction.stageBytes("", new Uint8Array(1000)),
    );`;
  const args = ["--input-type=module", "--eval", program, userData, join(folder, "Song.wav")];
  const { signal } = spawnSync(process.execPath, args);
  expect(readdirSync(folder)).toHaveLength(signal ? 1 : 0);
  await removeKilledExports(userData);
  expect(readdirSync(folder)).toEqual([]);
  expect(readFileSync(join(userData, "unfinished-exports.json"), "utf8")).not.toContain(folder);
});

it("leaves nothing on a stick that was pulled out meanwhile and is back at the next start", async () => {
  const [userData, pulledOut] = [temporaryDirectory(), `${folder} in a pocket`];
  await removeKilledExports(userData);
  const run = adoptUserSelectedPath(join(folder, "Song.wav"), "file").runTransaction(async (transaction) => {
    await transaction.stageBytes("", bytes("a song"));
    renameSync(folder, pulledOut);
  });
  await expect(run).rejects.toThrow();
  renameSync(pulledOut, folder);
  await removeKilledExports(userData);
  expect(readdirSync(folder)).toEqual([]);
});

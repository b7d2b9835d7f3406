import { createHash } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { temporaryDirectory } from "../testing/openTestStore.ts";
import {
  computeContentHash,
  copyIntoCollectedAsset,
  finalizeTempFile,
  probeReferencedAsset,
  regularFileIdentity,
  resolveExternalSourcePath,
} from "./assetFileStore.ts";

vi.mock("node:fs/promises", async (load) => {
  const files = await load<typeof import("node:fs/promises")>();
  return { ...files, rename: vi.fn(files.rename) };
});

const BYTES = "la la la";
const HASH = createHash("sha256").update(BYTES).digest("hex");

/** A project's folder with a file beside it, and where that file's copy goes. */
function newProject() {
  const directory = temporaryDirectory();
  const sourcePath = join(directory, "take.wav");
  writeFileSync(sourcePath, BYTES);
  const root = join(directory, "projects", "song");
  const paths = {
    sourcePath,
    tempPath: join(root, "temp", "transfer", "take.wav"),
    finalPath: join(root, "assets", "take", `${HASH}.wav`),
  };
  return { directory, root, paths };
}

const filesIn = (directory: string) =>
  readdirSync(directory, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());

describe("copying a file into a project", () => {
  it("leaves exactly the copy", async () => {
    const { root, paths } = newProject();
    chmodSync(paths.sourcePath, 0o400);
    const content = { contentHash: HASH, byteLength: BYTES.length };
    expect(await copyIntoCollectedAsset(paths)).toEqual(content);
    expect(readFileSync(paths.finalPath, "utf8")).toBe(BYTES);
    expect(statSync(paths.finalPath).mode & 0o200).toBe(0o200);
    expect(filesIn(root)).toHaveLength(1);
    expect(existsSync(dirname(paths.tempPath))).toBe(false);
  });

  it("waits until a virus scanner has read the copy, which can't get its name before", async () => {
    const { paths } = newProject();
    vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("EBUSY"), { code: "EBUSY" }));
    await copyIntoCollectedAsset(paths);
    expect(readFileSync(paths.finalPath, "utf8")).toBe(BYTES);
  });

  it("may be done by several at the same time", async () => {
    const { root, paths } = newProject();
    const tempPaths = Array.from({ length: 20 }, (_, number) => join(root, "temp", `${number}`, "take.wav"));
    await Promise.all(tempPaths.map((tempPath) => copyIntoCollectedAsset({ ...paths, tempPath })));
    expect(filesIn(root).map(({ name }) => name)).toEqual([`${HASH}.wav`]);
  });

  it("stores nothing of a source that has changed since it was looked at", async () => {
    const { root, paths } = newProject();
    const content = { contentHash: HASH, byteLength: BYTES.length };
    appendFileSync(paths.sourcePath, "!");
    await expect(copyIntoCollectedAsset(paths, content)).rejects.toThrow(/^Hash mismatch for ".*": expected .*, got /);
    expect(filesIn(root)).toEqual([]);
  });

  it("follows no links within the project, but may lie behind one", async () => {
    const { directory, root, paths } = newProject();
    mkdirSync(root, { recursive: true });
    mkdirSync(join(directory, "elsewhere"));
    symlinkSync(join(directory, "elsewhere"), join(root, "assets"));
    await expect(copyIntoCollectedAsset(paths)).rejects.toThrow(
      `Symlinks are not allowed in asset path: "${join(root, "assets")}"`,
    );
    expect(filesIn(join(directory, "elsewhere"))).toEqual([]);

    const linkedRoot = join(directory, "linked");
    symlinkSync(join(directory, "elsewhere"), linkedRoot);
    const finalPath = join(linkedRoot, "assets", "take", "take.wav");
    await copyIntoCollectedAsset({ ...paths, tempPath: join(linkedRoot, "temp", "a", "b"), finalPath });
    expect(readFileSync(finalPath, "utf8")).toBe(BYTES);
  });

  it("takes only regular files", async () => {
    const { directory, paths } = newProject();
    const link = join(directory, "link.wav");
    symlinkSync(paths.sourcePath, link);
    const copy = (sourcePath: string) => copyIntoCollectedAsset({ ...paths, sourcePath });
    await expect(copy(link)).rejects.toThrow(`Symlinks are not allowed: "${link}"`);
    await expect(copy(directory)).rejects.toThrow(`Path is not a regular file: "${directory}"`);
    await expect(copy(join(directory, "gone"))).rejects.toThrow(/^Cannot access file ".*gone": ENOENT/);
  });
});

it("puts a finished download in place only when it is the expected file", async () => {
  const { root, paths } = newProject();
  const { sourcePath: tempPath, finalPath } = paths;
  const expected = { tempPath, finalPath, expectedHash: HASH, expectedByteLength: BYTES.length };
  await expect(finalizeTempFile({ ...expected, expectedByteLength: 3 })).rejects.toThrow(
    `Byte length mismatch for "${tempPath}": expected 3, got 8`,
  );
  await finalizeTempFile(expected);
  expect(filesIn(root).map(({ name }) => name)).toEqual([`${HASH}.wav`]);
  expect(existsSync(tempPath)).toBe(false);
});

it("tells a file that has changed by its identity", async () => {
  const { paths } = newProject();
  const before = regularFileIdentity(paths.sourcePath);
  expect(before.byteLength).toBe(BYTES.length);
  expect(before.identity).toMatch(/^\d+(:\d+){4}$/);
  expect(regularFileIdentity(paths.sourcePath)).toEqual(before);
  writeFileSync(paths.sourcePath, BYTES.toUpperCase());
  expect(regularFileIdentity(paths.sourcePath).identity).not.toBe(before.identity);
  expect(await computeContentHash(paths.sourcePath)).not.toBe(HASH);
});

it("says how a file outside the project is doing", () => {
  const { directory, paths } = newProject();
  const link = join(directory, "link.wav");
  symlinkSync(paths.sourcePath, link);
  expect(probeReferencedAsset(paths.sourcePath)).toEqual({
    resolvedPath: paths.sourcePath,
    byteLength: BYTES.length,
    localState: "present",
  });
  expect(probeReferencedAsset(join(directory, "gone"))).toMatchObject({ byteLength: 0, localState: "missing" });
  for (const path of [directory, link]) {
    expect(probeReferencedAsset(path)).toMatchObject({ byteLength: 0, localState: "invalid" });
  }
  expect(() => resolveExternalSourcePath(`${directory}/a\0b`)).toThrow("Unsafe external source path");
});

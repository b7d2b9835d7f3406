/*
 * Runs whole exports into a temporary folder and compares the files with what the measuring
 * functions foretell. Three sounds are written anew for each test: a large one, one of a single
 * byte and an empty one. Changing projects, damaged sounds and refused destinations must all end
 * without a file. The tests at the end need no export of their own, or only bytes in memory, and
 * look at names, limits and the projected size.
 */
import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { workingGeneration } from "@corvane/project-ops";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { type ProjectBundleAsset, type ProjectBundleExport, TrustedExportDestination } from "../export/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { extensionForMediaType, measureProjectBundle } from "./bundleContent.ts";
import { buildProjectBundleBytes, exportProjectBundleWithChooser, projectBundleProjectedByteLength } from "./index.ts";
import { bundleExport, songOf, unchanging, writeSounds } from "./testing/bundles.ts";

let folder: string;
let sounds: ProjectBundleAsset[];
beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  folder = temporaryDirectory();
  sounds = writeSounds(temporaryDirectory(), {
    // Large enough to be copied by threads of their own.
    a: randomBytes(20_000_000),
    B: Buffer.from("B"),
    c: Buffer.alloc(0),
  });
});

const intoFolder = async () => TrustedExportDestination.adoptUserSelectedPath(folder, "directory");
/**
 * The song refers to the three sounds whatever assets are handed over, so a test can change the
 * list alone.
 */
const run = (
  source = unchanging,
  assets = sounds,
  chooseDestination: ProjectBundleExport["chooseDestination"] = intoFolder,
) => exportProjectBundleWithChooser({ ...bundleExport(songOf(sounds), assets), chooseDestination }, source);

describe("an export", () => {
  it("writes the same bytes whatever the order of the sounds, and never over another file", async () => {
    expect(await run()).toMatchObject({ status: "success", files: [{ fileName: "Song.corbundle" }] });
    expect(await run(unchanging, sounds.toReversed())).toMatchObject({ files: [{ fileName: "Song (2).corbundle" }] });
    const [first, second] = ["Song.corbundle", "Song (2).corbundle"].map((name) => readFileSync(join(folder, name)));
    expect(first.equals(second)).toBe(true);
    expect(first.equals(await buildProjectBundleBytes(songOf(sounds), sounds))).toBe(true);
    expect(projectBundleProjectedByteLength(songOf(sounds), sounds)).toBe(first.length);
    // Reads the names from the ZIP's central directory: each record there begins with PK\x01\x02,
    // and 42 more bytes come before the name. Latin-1 makes one letter of each byte, so that the
    // count is right.
    const names = [...first.toString("latin1").matchAll(/PK\x01\x02.{42}([\w./]+?)(?=PK)/gs)].map(([, name]) => name);
    expect(names).toEqual([
      "manifest.json",
      "snapshot.json",
      ...["B", "a", "c"].map((id) => {
        // "B" comes before "a" because capitals have the lower character codes.
        const { contentHash } = sounds.find(({ assetId }) => assetId === id)!;
        return `assets/${id}/${contentHash}.wav`;
      }),
    ]);
  });

  it("leaves nothing when the project or a sound changes on the way, or the user thinks better of it", async () => {
    let checks = 0;
    // The first four answers are generation 3 and the fifth is 4, so the change shows only at the
    // last check, when the sounds have been copied.
    const changing = { getAuthoritativeWorkingGeneration: async () => workingGeneration(++checks < 5 ? 3 : 4) };
    const blockers = [{ code: "READINESS_REVISION_MISMATCH", message: expect.any(String) }];
    expect(await run(changing)).toMatchObject({ status: "failure", code: "readiness_blocked", blockers });
    // Before the first byte, before each of three sounds, and at the end.
    expect(checks).toBe(5);
    expect(await run(unchanging, [...sounds, sounds[0]])).toMatchObject({
      code: "asset_failed",
      missingAssetIds: ["a"],
    });
    // Other content of the right length, then one byte too many, then one too few. The first can't
    // be noticed by counting, only by the hash.
    for (const byteLength of [20_000_000, 20_000_001, 19_999_999]) {
      writeFileSync(sounds[0].absolutePath, randomBytes(byteLength));
      expect(await run()).toMatchObject({ code: "asset_failed", missingAssetIds: ["a"] });
    }
    rmSync(sounds[0].absolutePath);
    expect(await run()).toMatchObject({ code: "asset_failed", missingAssetIds: ["a"] });
    expect(await run(unchanging, sounds, async () => null)).toEqual({ status: "cancelled", kind: "project_bundle" });
    const noDialog = new Error("There is no dialog");
    expect(await run(unchanging, sounds, () => Promise.reject(noDialog))).toMatchObject({
      code: "destination_invalid",
    });
    expect(console.error).toHaveBeenLastCalledWith("[trusted-export:project-bundle-chooser]", noDialog);
    // Holds for every attempt above, also for those that failed after the archive had been begun.
    expect(readdirSync(folder)).toEqual([]);
  });
});

it("writes a long song, up to what an import takes, and says what to do with a larger one", async () => {
  const save = (letters: number, assets: ProjectBundleAsset[] = []) => {
    const song = { ...songOf(assets), text: "x".repeat(letters) };
    return exportProjectBundleWithChooser({ ...bundleExport(song, assets), chooseDestination: intoFolder }, unchanging);
  };
  // The limit is 8,388,608 bytes: 8,000,000 letters leave room for the rest of the snapshot and
  // the manifest, while 8,400,000 are too many by themselves.
  expect(await save(8_000_000)).toMatchObject({ status: "success" });
  const tooLarge = { status: "failure", code: "write_failed", message: expect.stringMatching(/too large.*Duplicate/) };
  expect(await save(8_400_000)).toMatchObject(tooLarge);
  // Only the stated lengths grow, not the files. Three times 2,147,483,648 bytes are
  // 6,442,450,944, more than the 32 bits of a ZIP's size field can tell.
  const concert = sounds.map((sound) => ({ ...sound, byteLength: 2 ** 31 }));
  expect(await save(0, concert)).toMatchObject(tooLarge);
});

// The second row shows that a media type wins over the path's extension, the last that a name
// without either still gets one.
it.each([
  ["audio/mpeg", "x", "mp3"],
  ["audio/x-flac", "x.wav", "xflac"],
  ["audio/wav;codecs=1", "x", "wavcodecs1"],
  [undefined, "Take.WAV", "wav"],
  [undefined, "take", "bin"],
])("names a sound of type %s from %s *.%s", (mediaType, path, extension) => {
  expect(extensionForMediaType(mediaType, path)).toBe(extension);
});

it("refuses a project that is too large or too deep, or goes round in a circle", () => {
  const measure = (more: object) => () => measureProjectBundle({ ...songOf([]), ...more }, []);
  // Two levels make { in: { in: {} } }. The numbers below are the two sides of the limit: 255
  // levels pass and 256 don't.
  const nested = (levels: number): object => (levels === 0 ? {} : { in: nested(levels - 1) });
  const cycle: { self?: object } = {};
  cycle.self = cycle;
  expect(measure({ nested: nested(255) })).not.toThrow();
  expect(measure({ nested: nested(256) })).toThrow("too deeply nested");
  expect(measure({ cycle })).toThrow("cycle");
  expect(measure({ text: "x".repeat(8_400_000) })).toThrow("size limit");
});

// Both rounds use the same song object, so the second takes the snapshot's length from the first.
// The manifest differs between them and has to be measured anew.
it("says of a long song how large it gets with its sounds", async () => {
  const song = { ...songOf(sounds), text: "x".repeat(2_000_000) };
  for (const some of [sounds.slice(1), sounds]) {
    const bytes = await buildProjectBundleBytes(song, some, "Long");
    expect(projectBundleProjectedByteLength(song, some, "Long")).toBe(bytes.length);
  }
});

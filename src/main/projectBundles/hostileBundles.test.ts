/*
 * Imports bundles that were repacked, altered or damaged, and checks both the answer and what is
 * left on the device. Before each test a sound bundle is built and unpacked into shared variables,
 * from which helpers pack variants with one entry or one header field changed. Repacked bundles
 * have to import, and the listed faults have to give their own code and message. Random damage may
 * go unnoticed in places, but a failure has to have a known code and leave files and projects as
 * they were.
 */
import * as fc from "fast-check";
import { strToU8, unzipSync, type Zippable, zipSync } from "fflate";
import { beforeEach, expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { buildProjectBundleBytes, projectBundleImportFailure } from "./index.ts";
import { songOf, writeSounds } from "./testing/bundles.ts";
import { openDevice } from "./testing/openDevice.ts";

const SOUND_ID = "00000000-0000-4000-8000-00000000000a";

/**
 * Made anew for each test, as one of the refused cases replaces a sound in the shared entries.
 */
let bytes: Buffer;
let entries: Record<string, Uint8Array>;
let soundPath: string;
beforeEach(async () => {
  // The fill text repeats until the buffer is full: 625,000 times "kick" make 2,500,000 bytes.
  const sounds = writeSounds(temporaryDirectory(), { [SOUND_ID]: Buffer.alloc(2_500_000, "kick") });
  bytes = Buffer.from(await buildProjectBundleBytes(songOf(sounds), sounds));
  entries = unzipSync(bytes);
  // Depends on the order in which the bundle is written: the sound is the third entry.
  soundPath = Object.keys(entries)[2];
});

/** As another program packs it, compressed and with a comment. */
const pack = (changes: Zippable = {}) => Buffer.from(zipSync({ "assets/": new Uint8Array(), ...entries, ...changes }));

/**
 * Answers just the changed entry, which pack then lays over the unchanged ones.
 */
const rewrite = (name: string, change: (text: string) => string) => ({
  [name]: strToU8(change(Buffer.from(entries[name]).toString())),
});
/**
 * Gives a function, because the table of cases is built before beforeEach has filled the entries.
 * A text as the pattern replaces only its first occurrence.
 */
const inManifest = (from: string | RegExp, to: string) => () =>
  pack(rewrite("manifest.json", (text) => text.replace(from, to)));
const inSnapshot = (from: string | RegExp, to: string) => () =>
  pack(rewrite("snapshot.json", (text) => text.replace(from, to)));

/** Changes what the directory says of an entry. */
function declare(name: string, field: number, value: number) {
  // A name stands in the local header and again in the central directory, so the last occurrence
  // is the one in the directory. There 46 fixed bytes precede the name, and the field counts from
  // their start: 20 is the compressed size, 24 the uncompressed one.
  const packed = pack();
  packed.writeUInt32LE(value, packed.lastIndexOf(name) - 46 + field);
  return packed;
}

// An entry "assets/a" becomes "My song/assets/a" in the first case, and "My song\assets\a" in the
// second.
it.each<[string, (name: string) => string]>([
  ["in the folder that it was unpacked to", (name) => `My song/${name}`],
  ["by a program that writes names as Windows does", (name) => `My song\\${name.replaceAll("/", "\\")}`],
])("reads what somebody has unpacked, and packed again %s", async (_, rename) => {
  const { importBytes } = openDevice();
  const renamed = Object.fromEntries(Object.entries(entries).map(([name, content]) => [rename(name), content]));
  // These come first in the archive, and one name even ends in "manifest.json". Only a comparison
  // of the whole base name passes it by and finds the real manifest.
  const added = { "__MACOSX/My song/._manifest.json": new Uint8Array(9), "My song/.DS_Store": new Uint8Array(9) };
  const { catalog } = await importBytes(Buffer.from(zipSync({ ...added, ...renamed })));
  expect(catalog.name).toBe("Song");
});

it("reads what other programs have packed", async () => {
  const { importBytes } = openDevice();
  // A ZIP comment can have at most 65,535 bytes, so this is the farthest from the end of the file
  // that a reader has to look for the end record.
  const { catalog } = await importBytes(Buffer.concat([pack(), Buffer.alloc(65_535)]));
  expect(catalog.name).toBe("Song");
});

/**
 * The bytes are made inside the test, from the entries of that test.
 */
const REFUSED: Record<string, [code: string, message: RegExp, make: () => Uint8Array]> = {
  "no archive": ["invalid_bundle", /not a ZIP/, () => Buffer.alloc(100)],
  "an empty archive": ["invalid_bundle", /missing manifest/, () => zipSync({})],
  "another format": ["invalid_bundle", /unknown format/, inManifest("ravo.project_bundle", "other")],
  "a newer version": ["unsupported_version", /newer/, inManifest('"bundleVersion":1', '"bundleVersion":2')],
  "a version as text": [
    "invalid_bundle",
    /manifest is invalid/,
    inManifest('"bundleVersion":1', '"bundleVersion":"1"'),
  ],
  "an asset id that is a path": ["invalid_bundle", /manifest is invalid/, inManifest(`"${SOUND_ID}"`, '"../../evil"')],
  "an asset that the manifest lacks": [
    "invalid_bundle",
    /snapshot is invalid/,
    inManifest(/"assets":\[.*?\]/, '"assets":[]'),
  ],
  "a clip on no track": ["invalid_bundle", /snapshot is invalid/, inSnapshot(/"trackId":"[^"]+"/, '"trackId":"none"')],
  "a project without a name": ["invalid_bundle", /snapshot is invalid/, inSnapshot('"name":"Song"', '"name":""')],
  "a bar without end": [
    "invalid_bundle",
    /snapshot is invalid/,
    inSnapshot('"timeSignature":"4/4"', '"timeSignature":"4294967296/4294967296"'),
  ],
  "a clip without a place": ["invalid_bundle", /snapshot is invalid/, inSnapshot('"startBeat":0,', "")],
  "a sound that is missing": [
    "asset_failed",
    /missing from/,
    inManifest(/"archivePath":"[^"]+"/, '"archivePath":"../x"'),
  ],
  "another sound": ["asset_failed", /integrity/, () => pack({ [soundPath]: Buffer.alloc(2_500_000, "snare") })],
  "a shorter sound": ["asset_failed", /wrong size/, () => pack({ [soundPath]: Buffer.alloc(2_499_999, "kick") })],
  "a directory of 4 GB": [
    "invalid_bundle",
    /ZIP64/,
    () => Buffer.concat([pack().subarray(0, -10), Buffer.alloc(10, 255)]),
  ],
  "a manifest that inflates beyond its size": ["invalid_bundle", /larger than/, () => declare("manifest.json", 24, 10)],
  "a manifest of 9 MB": ["invalid_bundle", /too large/, () => pack({ "manifest.json": new Uint8Array(9 << 20) })],
  "a sound that inflates beyond its size": [
    "asset_failed",
    /larger than/,
    () => {
      // 20 MB of zeros compress to very little, while the directory goes on declaring 2,500,000
      // bytes. The excess shows only during inflation.
      entries[soundPath] = new Uint8Array(20 << 20);
      return declare(soundPath, 24, 2_500_000);
    },
  ],
  "a sound beyond the file's end": ["asset_failed", /truncated/, () => declare(soundPath, 20, 0x7fff_ffff)],
};

it.each(Object.entries(REFUSED))("refuses %s, and leaves nothing", async (_, [code, message, make]) => {
  const { importBytes, files, repo } = openDevice();
  // If an import succeeds against expectation, this holds its result. That maps to import_failed,
  // which no case expects, so the test still fails.
  const error = await importBytes(make()).catch((failure) => failure);
  expect(error.message).toMatch(message);
  expect(projectBundleImportFailure(error).code).toBe(code);
  expect(files()).toEqual([]);
  expect(await repo.listCatalogProjects()).toEqual([]);
});

it("has a clear answer to a bundle that is damaged anywhere", async () => {
  const { importBytes, files, repo } = openDevice();
  // Where the damage shows most: around the sound, which is the larger part.
  const soundEnd = bytes.lastIndexOf("kick") + 4;
  // The first range ends 100 bytes into the sound, and the second begins right behind its last
  // byte. Most of the 2.5 MB between them is never hit.
  const places = fc.oneof(fc.nat(bytes.indexOf("kick") + 100), fc.integer({ min: soundEnd, max: bytes.length - 1 }));
  await fc.assert(
    fc.asyncProperty(places, fc.integer({ min: 1, max: 255 }), fc.boolean(), async (place, change, isCut) => {
      const damaged = Buffer.from(isCut ? bytes.subarray(0, place) : bytes);
      // A change of 1 to 255 flips at least one bit, so the byte is sure to differ. With 0 the
      // bundle would stay whole.
      if (!isCut) damaged[place] ^= change;
      // All runs share one device, and an earlier one may have imported its project. So each run
      // compares with the state before it, not with an empty device.
      const [before, projects] = [files(), await repo.listCatalogProjects()];
      const outcome = await importBytes(damaged).catch((error) => error);
      // A date or a letter in a name may well be another.
      if (!isCut && !(outcome instanceof Error)) return;
      // With import_failed missing here, an error that the import doesn't classify fails the test,
      // and so does a cut bundle that was imported after all.
      expect(projectBundleImportFailure(outcome).code).toMatch(/^(invalid_bundle|unsupported_version|asset_failed)$/);
      expect([files(), await repo.listCatalogProjects()]).toEqual([before, projects]);
    }),
    { numRuns: 100 },
  );
});

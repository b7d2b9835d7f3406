/*
 * Checks that paths built from ids, hashes and file names stay inside their project's folder.
 * Accepted input is compared with the exact path it gives, and refused input with the error class
 * and message. The checks work on strings alone, so no folder such as /data has to exist.
 */
import { resolve } from "node:path";
import { describe, expect, it } from "vitest";
import {
  AssetPathError,
  assertSafeAssetId,
  assertSafeProjectId,
  assertSafeRelativePath,
  inferExtensionFromPath,
  normalizeExtension,
  resolveCollectedAssetPath,
  resolvePathWithinRoot,
  resolveProjectRoot,
  resolveRelativeTempPath,
} from "./assetPaths.ts";

/**
 * 16 characters four times make the 64 that a content hash must have, in lower case, since
 * capitals are refused.
 */
const HASH = "0123456789abcdef".repeat(4);

describe("the paths of a project's files", () => {
  it("are made of ids, a hash and a plain file name", () => {
    const root = resolveProjectRoot("/data/projects", "song_1");
    // The extension is trimmed, loses its dot and is lowercased; `resolve` gives the expected path
    // the form of the system the test runs on.
    expect(resolveCollectedAssetPath(root, "take-1", HASH, " .WAV")).toBe(
      resolve(`/data/projects/song_1/assets/take-1/${HASH}.wav`),
    );
    expect(resolveRelativeTempPath("transfer-1", "a/b/c.wav")).toBe("temp/transfer-1/c.wav");
    expect(resolveRelativeTempPath("transfer-1", "a\\b\\c.wav")).toBe("temp/transfer-1/c.wav");
  });

  // Lengths stand one past the limit: 129 for an id, 17 for an extension. "assets/../../x"
  // normalizes to "../x", which leaves the root.
  it.each<[() => unknown, string]>([
    [() => resolveProjectRoot("/data", ".."), 'Unsafe project id ".."'],
    [() => resolveProjectRoot("/data", "a/b"), 'Unsafe project id "a/b"'],
    [() => assertSafeProjectId("a".repeat(129)), "Unsafe project id"],
    [() => assertSafeAssetId("_a"), 'Unsafe asset id "_a"'],
    [() => assertSafeAssetId("a\n"), "Unsafe asset id"],
    [() => resolveCollectedAssetPath("/data", "a", HASH.toUpperCase(), "wav"), "Unsafe content hash"],
    [() => resolveCollectedAssetPath("/data", "a", HASH, "mp3!"), 'Unsafe file extension "mp3!"'],
    [() => normalizeExtension("a".repeat(17)), "Unsafe file extension"],
    [() => normalizeExtension(""), 'Unsafe file extension ""'],
    [() => resolveRelativeTempPath("../a", "b"), 'Unsafe transfer id "../a"'],
    [() => resolveRelativeTempPath("a", "b/.."), 'Unsafe temp file name "b/.."'],
    [() => resolvePathWithinRoot("/data", ""), "Relative path must be non-empty"],
    [() => resolvePathWithinRoot("/data", "a\0"), "Relative path must be non-empty"],
    [() => resolvePathWithinRoot("/data", "/etc/passwd"), 'Relative path must not be absolute: "/etc/passwd"'],
    [() => resolvePathWithinRoot("/data", "assets/../../x"), 'Relative path escapes project root: "assets/../../x"'],
    [() => assertSafeRelativePath("a\\..\\..\\x"), "Relative path escapes project root"],
  ])("never lead out of its folder (%#)", (act, message) => {
    expect(act).toThrow(AssetPathError);
    // A string matches any part of the message, so a case may leave out the refused value.
    expect(act).toThrow(message);
  });

  it("may go up and down within it", () => {
    expect(resolvePathWithinRoot("/data", "assets/../x")).toBe(resolve("/data/x"));
    expect(() => assertSafeProjectId("a".repeat(128))).not.toThrow();
  });

  // A name that ends in a dot, or only begins with one, has no extension and falls back to "bin".
  it.each([
    ["/x/take.tar.gz", "gz"],
    ["take.WAV", "wav"],
    ["take.", "bin"],
    [".wav", "bin"],
    ["/folder.d/take", "bin"],
  ])("give %s the extension %s", (path, extension) => {
    expect(inferExtensionFromPath(path)).toBe(extension);
  });
});

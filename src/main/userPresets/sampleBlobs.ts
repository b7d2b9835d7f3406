/*
 * Stores sample bytes on disk and records them in the `user_preset_blobs` table. A write goes to a
 * temporary file, is read back, is renamed to its final name and is read back again; only then
 * does the row follow. Reads compare length and hash each time, so a file that was changed or cut
 * short since is reported and not played. The hash serves as file name, table key and checksum at
 * once.
 */
import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN, UserPresetError } from "@corvane/sound-catalog";
import { renameWhenFree } from "../userPreferences/index.ts";
import { nowIso, type PresetLibrary } from "./presetLibrary.ts";

// The samples that presets play: a file for each content, named by its hash and shared by all presets that play it.

export const USER_PRESET_BLOB_DIRNAME = "user-presets";

export function userPresetBlobRoot(userDataPath: string): string {
  return join(userDataPath, USER_PRESET_BLOB_DIRNAME);
}

export interface SampleContent {
  /** SHA-256 in lower-case hexadecimal digits. */
  readonly contentHash: string;
  readonly byteLength: number;
}

export interface Sample extends SampleContent {
  readonly mediaType: string;
}

/**
 * The length is compared first, so bytes of the wrong length are refused without hashing them.
 */
export function isContent(bytes: Uint8Array, { contentHash, byteLength }: SampleContent): boolean {
  return bytes.length === byteLength && createHash("sha256").update(bytes).digest("hex") === contentHash;
}

export function blobAbsolutePath({ blobRoot }: PresetLibrary, contentHash: string): string {
  // The hash becomes a file name, so its form is checked before it is joined to the folder.
  if (!USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN.test(contentHash)) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", "Invalid embedded content hash.");
  }
  return join(blobRoot, contentHash);
}

export function readVerifiedBlob(library: PresetLibrary, content: SampleContent): Uint8Array {
  const bytes = readIfPresent(blobAbsolutePath(library, content.contentHash));
  if (!bytes) throw new UserPresetError("NOT_FOUND", unusableMessage("missing"));
  if (!isContent(bytes, content)) throw new UserPresetError("INVALID_PATCH", unusableMessage("damaged"));
  return bytes;
}

/** Any preset that is saved with the same sample brings its file back. */
const unusableMessage = (fault: "missing" | "damaged"): string =>
  `A sample of this preset is ${fault} on this computer. Where a track still plays the preset, save its sound as a new one: that mends this one, too.`;

function readIfPresent(path: string): Uint8Array | null {
  try {
    return readFileSync(path);
  } catch (error) {
    // Only a file that isn't there counts as missing. Other failures, such as denied access, are
    // thrown on, so the user isn't told that the sample is gone.
    if (codeOf(error) === "ENOENT") return null;
    throw error;
  }
}

/** `bytes` are known to be what the sample says. */
export function storeSample(library: PresetLibrary, sample: Sample, bytes: Uint8Array): void {
  // The file comes before the row: if writing it fails, no row is left that speaks of a file that
  // isn't there.
  ensureBlobFile(library, sample, bytes);
  upsertBlobRow(library, sample);
}

/** Also replaces a file that was damaged. */
export function ensureBlobFile(library: PresetLibrary, content: SampleContent, bytes: Uint8Array): void {
  const path = blobAbsolutePath(library, content.contentHash);
  // An intact file is left alone, so saving the same sample again costs a read and no write. A
  // missing or damaged one goes on to be written.
  if (holdsContent(path, content)) return;
  mkdirSync(library.blobRoot, { recursive: true });
  // Staged in the same folder, so that the rename stays within one file system. The random part
  // keeps two writers of the same content out of each other's file.
  const staged = join(library.blobRoot, `.${content.contentHash}.${randomUUID()}.tmp`);
  try {
    // The preset remembers the sample for good, and the project that it comes from may be deleted next.
    writeFileSync(staged, bytes, { flag: "wx", flush: true });
    assertContent(staged, content, "staged bytes");
    promote(staged, path, content);
    assertContent(path, content, "after promotion");
  } finally {
    // After a successful rename nothing lies here any more, and `force` lets that pass. After a
    // failure this clears the half-done file without hiding the error that is on its way.
    removeQuietly(staged);
  }
}

function assertContent(path: string, content: SampleContent, where: "staged bytes" | "after promotion"): void {
  if (holdsContent(path, content)) return;
  throw new UserPresetError("INVALID_PATCH", `User-preset sample blob hash or length did not match ${where}.`);
}

/** Some systems replace no file that is open or write-protected, but let it be deleted. */
function promote(staged: string, path: string, content: SampleContent): void {
  try {
    renameWhenFree(staged, path);
  } catch (error) {
    if (!["EEXIST", "EPERM", "EACCES"].includes(codeOf(error) ?? "")) throw error;
    // Another writer may have put the same content there in the meantime; then there is nothing
    // left to do. Otherwise the old file is deleted and the rename tried once more, and a second
    // refusal is thrown.
    if (holdsContent(path, content)) return;
    rmSync(path, { force: true });
    renameWhenFree(staged, path);
  }
}

function holdsContent(path: string, content: SampleContent): boolean {
  try {
    return isContent(readFileSync(path), content);
  } catch {
    // A file that can't be read counts as not holding the content, so callers write it anew or
    // report a mismatch.
    return false;
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.debug("[user-presets] A temporary file stays behind:", error);
  }
}

export function upsertBlobRow({ db }: PresetLibrary, { contentHash, byteLength, mediaType }: Sample): void {
  const known = db
    .prepare<[string], number>("SELECT byte_length FROM user_preset_blobs WHERE content_hash = ?")
    .pluck()
    .get(contentHash);
  if (known !== undefined && known !== byteLength) {
    throw new UserPresetError("INVALID_PATCH", "Embedded sample hash already exists with a different byte length.");
  }
  const now = nowIso();
  // A known hash gets only a new `updated_at`. A sample first stored as audio/wav and saved later
  // as audio/x-wav keeps audio/wav in this table. The hash also fills `relative_path`, since the
  // file lies directly in the blob folder.
  db.prepare(
    `INSERT INTO user_preset_blobs (content_hash, byte_length, media_type, relative_path, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (content_hash) DO UPDATE SET updated_at = excluded.updated_at`,
  ).run(contentHash, byteLength, mediaType, contentHash, now, now);
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/*
 * Finds out what a ZIP archive holds and where, without reading the content. readZipDirectory goes
 * from the end record to the central directory and makes a map of its entries; entryDataRange
 * later follows one entry to its local header and gives the range of its stored bytes. Reads go
 * through readExactly, which fails when the file is too short. Sizes are only what the archive
 * claims; streamEntry compares them with the content.
 */
import type { FileHandle } from "node:fs/promises";
import { ProjectBundleImportError } from "./importError.ts";
import {
  ZIP_CENTRAL_BYTES,
  ZIP_CENTRAL_SIGNATURE,
  ZIP_DEFLATE_METHOD,
  ZIP_ENCRYPTED_FLAG,
  ZIP_EOCD_MIN_BYTES,
  ZIP_EOCD_SIGNATURE,
  ZIP_LOCAL_BYTES,
  ZIP_LOCAL_SIGNATURE,
  ZIP_STORE_METHOD,
  ZIP_UINT16_MAX,
  ZIP_UINT32_MAX,
} from "./zipFormat.ts";

/**
 * The most that the two-byte length of a comment can say.
 */
const ZIP_MAX_COMMENT_BYTES = 65_535;
const ZIP_CENTRAL_DIRECTORY_BYTE_LIMIT = 16 * 1024 * 1024;

export interface OpenBundle {
  readonly file: FileHandle;
  /**
   * Length of the whole file, against which offsets and ranges are checked.
   */
  readonly byteLength: number;
}

export interface BundleEntry {
  readonly name: string;
  readonly method: typeof ZIP_STORE_METHOD | typeof ZIP_DEFLATE_METHOD;
  readonly compressedSize: number;
  readonly uncompressedSize: number;
  readonly localHeaderOffset: number;
}

/** By name, in the archive's order. */
export type BundleDirectory = ReadonlyMap<string, BundleEntry>;

/** What the archive says it holds. It may come from any program, and from anybody. */
export async function readZipDirectory(bundle: OpenBundle): Promise<BundleDirectory> {
  const { count, offset, size } = await readEndRecord(bundle);
  // Checked before the directory is read, because a buffer of the claimed size is allocated for
  // it, and four bytes can claim almost 4 GiB.
  if (size > ZIP_CENTRAL_DIRECTORY_BYTE_LIMIT || offset + size > bundle.byteLength) throw invalidDirectory();
  const directory = await readExactly(bundle, offset, size);
  const entries = new Map<string, BundleEntry>();
  let at = 0;
  for (let index = 0; index < count; index++) {
    // The fixed 46 bytes have to fit before any field is read. The signature also catches a count
    // that is too high or a length that led to the wrong place.
    if (at + ZIP_CENTRAL_BYTES > size || directory.readUInt32LE(at) !== ZIP_CENTRAL_SIGNATURE) throw invalidDirectory();
    const nameEnd = at + ZIP_CENTRAL_BYTES + directory.readUInt16LE(at + 28);
    if (nameEnd > size) throw invalidDirectory();
    const name = directory.toString("utf8", at + ZIP_CENTRAL_BYTES, nameEnd);
    // A name with a slash at the end is a folder, which has no content and is left out of the map.
    if (!name.endsWith("/")) {
      const entry = readEntry(directory.subarray(at), name);
      // With two entries of one name, it would be unclear which content counts.
      if (entries.has(name)) throw new ProjectBundleImportError("Project bundle archive contains duplicate entries.");
      entries.set(name, entry);
    }
    // Skips the extra field and the comment, whose lengths stand at 30 and 32. With a name of 13
    // bytes and neither of them, the next header is 46 + 13 = 59 bytes further on.
    at = nameEnd + directory.readUInt16LE(at + 30) + directory.readUInt16LE(at + 32);
  }
  return entries;
}

/**
 * Offsets count from the entry's own signature, since the caller passes the directory from there
 * on.
 */
function readEntry(header: Buffer, name: string): BundleEntry {
  if (header.readUInt16LE(8) & ZIP_ENCRYPTED_FLAG) {
    throw new ProjectBundleImportError("Encrypted project bundles are not supported.");
  }
  const method = header.readUInt16LE(10);
  if (method !== ZIP_STORE_METHOD && method !== ZIP_DEFLATE_METHOD) {
    throw new ProjectBundleImportError("Project bundle uses an unsupported compression method.");
  }
  return {
    name,
    method,
    compressedSize: header.readUInt32LE(20),
    uncompressedSize: header.readUInt32LE(24),
    localHeaderOffset: header.readUInt32LE(42),
  };
}

/** It stands at the end, before a comment of any length. */
async function readEndRecord(bundle: OpenBundle) {
  const { byteLength } = bundle;
  if (byteLength < ZIP_EOCD_MIN_BYTES) throw new ProjectBundleImportError("Project bundle archive is too small.");
  const tailLength = Math.min(byteLength, ZIP_EOCD_MIN_BYTES + ZIP_MAX_COMMENT_BYTES);
  const tail = await readExactly(bundle, byteLength - tailLength, tailLength);
  // Starts at the last place where the record fits and goes backwards. In a file of 1,000 bytes
  // without a comment that is 978, and the first look finds it.
  let at = tailLength - ZIP_EOCD_MIN_BYTES;
  while (at >= 0 && tail.readUInt32LE(at) !== ZIP_EOCD_SIGNATURE) at--;
  if (at < 0) throw new ProjectBundleImportError("Project bundle is not a ZIP archive.");
  // The number of this disk and of the one where the directory starts; both are 0 in an archive of
  // one part.
  if (tail.readUInt16LE(at + 4) !== 0 || tail.readUInt16LE(at + 6) !== 0) {
    throw new ProjectBundleImportError("Multi-part project bundle archives are not supported.");
  }
  const count = tail.readUInt16LE(at + 10);
  const [size, offset] = [tail.readUInt32LE(at + 12), tail.readUInt32LE(at + 16)];
  if (count === ZIP_UINT16_MAX || size === ZIP_UINT32_MAX || offset === ZIP_UINT32_MAX) {
    throw new ProjectBundleImportError("ZIP64 project bundle archives are not supported.");
  }
  return { count, offset, size };
}

/** Where the entry's stored bytes are. */
export async function entryDataRange(bundle: OpenBundle, entry: BundleEntry): Promise<{ start: number; end: number }> {
  const header = await readExactly(bundle, entry.localHeaderOffset, ZIP_LOCAL_BYTES);
  if (header.readUInt32LE(0) !== ZIP_LOCAL_SIGNATURE) {
    throw new ProjectBundleImportError("Project bundle archive entry is invalid.");
  }
  // Name and extra field are measured again here, since the local header may have another extra
  // field than the directory. A header at 100 with a name of 13 bytes and no extra field puts the
  // data at 143.
  const start = entry.localHeaderOffset + ZIP_LOCAL_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
  // The size comes from the directory: an archive that puts sizes behind the data, as localHeader
  // does, has 0 in the local header.
  const end = start + entry.compressedSize;
  if (end > bundle.byteLength) throw truncated();
  return { start, end };
}

/**
 * The buffer is allocated before the read, so callers have to limit the length. A position behind
 * the end of the file reads nothing and fails as truncated.
 */
export async function readExactly({ file }: OpenBundle, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length);
  const { bytesRead } = await file.read(buffer, 0, length, position);
  if (bytesRead < length) throw truncated();
  return buffer;
}

/**
 * A function, so that each failure gets an error of its own with the stack of where it arose.
 */
export const truncated = () => new ProjectBundleImportError("Project bundle archive is truncated.");
const invalidDirectory = () => new ProjectBundleImportError("Project bundle archive directory is invalid.");

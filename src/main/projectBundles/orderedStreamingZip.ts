/*
 * Streams entries into a sink as an uncompressed ZIP, whose checksums and sizes come to light only
 * as the bytes pass. Each entry is a local header, its content and a descriptor with those values,
 * and a record of it is kept for the central directory, which finish writes last. Whole files can
 * instead get reserved room, to be filled by others. Calls have to follow one another, since all
 * of them advance one shared offset.
 */
import { createHash } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import { crc32 } from "node:zlib";
import { ExportServiceError, type ProjectBundleAsset } from "../export/index.ts";
import type { ProvenSpan } from "../export/provenContent.ts";
import { PROJECT_BUNDLE_READ_BUFFER_BYTES } from "./bundleFormat.ts";
import { ASSET_NOT_OPENED, ASSET_NOT_READ, WRONG_ASSET_CONTENT } from "./copyEntry.ts";
import {
  centralHeader,
  dataDescriptor,
  endRecord,
  localHeader,
  PROJECT_BUNDLE_ZIP_MAX_ENTRIES,
  ZIP_LOCAL_BYTES,
  ZIP_UINT16_MAX,
  ZIP_UINT32_MAX,
  type ZipEntryRecord,
  zipEntryByteLength,
} from "./zipFormat.ts";

/** After so many bytes others get their turn. */
const EVENT_LOOP_YIELD_BYTES = 1024 * 1024;

/**
 * The next chunk is asked for only when write has settled, and the source may then use the same
 * memory again. A sink that keeps the bytes has to copy them.
 */
export interface ByteSink {
  write(bytes: Uint8Array): Promise<void> | void;
  /** Goes on so many bytes further, and answers the file to write them into. Not every sink is a file. */
  leaveRoom?(byteLength: number, content: readonly ProvenSpan[]): Promise<number>;
}

type ChunkSource = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

/**
 * Writes a ZIP file from front to back, one entry after the other, and never goes back: whatever takes bytes can hold it.
 * After a failure the writer is of no more use, and neither is what the sink has got.
 */
export class OrderedStreamingZip {
  readonly #sink: ByteSink;
  readonly #entries: ZipEntryRecord[] = [];
  /**
   * Where the next byte goes in the archive, and so where the next entry begins.
   */
  #offset = 0;

  constructor(sink: ByteSink) {
    this.#sink = sink;
  }

  /** The content has to be that of the asset, if one is given. */
  async addEntry(archivePath: string, openChunks: () => ChunkSource, asset?: ProjectBundleAsset): Promise<void> {
    if (this.#entries.length >= PROJECT_BUNDLE_ZIP_MAX_ENTRIES) throw tooManyEntries();
    const name = entryName(archivePath);
    const offset = this.#offset;
    // Size and checksum aren't known yet, so they follow the content in the descriptor.
    await this.write(localHeader(name));
    const content = await this.#copy(openChunks, asset);
    await this.write(dataDescriptor(content));
    this.#entries.push({ name, offset, ...content });
  }

  /** Leaves the entries of whole files to others, who set their checksums before the end. Null if the sink can't. */
  async leaveRoomFor(assets: readonly (ProjectBundleAsset & { archivePath: string })[]) {
    // Answers before anything has changed, so the caller can still add the same assets one by one.
    if (!this.#sink.leaveRoom) return null;
    const start = this.#offset;
    const records = assets.map(({ archivePath, byteLength }) => {
      // The same object goes to the caller and into the entries. A checksum set in it before
      // finish thus reaches the central directory, where 0 would stand otherwise.
      const record: ZipEntryRecord = { name: entryName(archivePath), offset: this.#offset, byteLength, crc32: 0 };
      this.#offset += zipEntryByteLength(record);
      this.#entries.push(record);
      return record;
    });
    if (this.#offset > ZIP_UINT32_MAX) throw archiveTooLarge();
    // Content begins behind the fixed part of the local header and the name: an entry at 1,000
    // with a name of 20 bytes has it at 1,020 plus ZIP_LOCAL_BYTES.
    const content = records.map(({ name, offset, byteLength }, index) => ({
      start: offset + ZIP_LOCAL_BYTES + name.length,
      byteLength,
      sha256: lowerHash(assets[index]),
      fault: () => assetFailure(assets[index], WRONG_ASSET_CONTENT),
    }));
    return { archive: await this.#sink.leaveRoom(this.#offset - start, content), records };
  }

  async finish(): Promise<void> {
    // Kept because the writes below move the offset on. A directory that begins at 5,000 and ends
    // at 5,200 is recorded as 200 bytes long.
    const offset = this.#offset;
    for (const entry of this.#entries) await this.write(centralHeader(entry));
    await this.write(endRecord(this.#entries.length, { offset, byteLength: this.#offset - offset }));
  }

  async write(bytes: Uint8Array): Promise<void> {
    await this.#sink.write(bytes);
    this.#offset += bytes.length;
    if (this.#offset > ZIP_UINT32_MAX) throw archiveTooLarge();
  }

  async #copy(openChunks: () => ChunkSource, asset: ProjectBundleAsset | undefined) {
    const { fail, attempt } = failuresOf(asset);
    const source = await attempt(ASSET_NOT_OPENED, () => iteratorOf(openChunks()));
    const hash = asset && createHash("sha256");
    const content = { crc32: 0, byteLength: 0 };
    let sinceYield = 0;
    let isWhole = false;
    try {
      for (;;) {
        const next = await attempt(ASSET_NOT_READ, () => source.next());
        if (next.done) break;
        const chunk: unknown = next.value;
        // The type promises nothing at run time, so each chunk is checked. The upper limit keeps
        // one chunk from taking any amount of memory.
        if (!(chunk instanceof Uint8Array) || chunk.length > PROJECT_BUNDLE_READ_BUFFER_BYTES) {
          throw fail("Bundle source violated the bounded stream contract.");
        }
        if (chunk.length === 0) continue;
        content.byteLength += chunk.length;
        // Checked before the write, so a source that never ends is stopped at the first chunk that
        // goes beyond the size of the asset.
        if (asset && content.byteLength > asset.byteLength) throw fail(WRONG_ASSET_CONTENT);
        if (content.byteLength > ZIP_UINT32_MAX) throw fail("Project bundle asset exceeds the ZIP32 format limit.");
        // The disk is at work while we count.
        const written = this.write(chunk);
        // Goes on from the checksum of the chunks before, so the last value covers the whole
        // content.
        content.crc32 = crc32(chunk, content.crc32);
        hash?.update(chunk);
        // Has to settle before the next chunk is read, which may overwrite this one's memory.
        await written;
        sinceYield += chunk.length;
        // With chunks of 256 KB this pauses after every fourth one.
        if (sinceYield >= EVENT_LOOP_YIELD_BYTES) {
          sinceYield = 0;
          await setImmediate();
        }
      }
      // Content that is too short fails on its length, and the hash isn't even finished. Without
      // an asset this is false too, which the next line disregards.
      const isExpected = content.byteLength === asset?.byteLength && hash?.digest("hex") === lowerHash(asset);
      if (asset && !isExpected) throw fail(WRONG_ASSET_CONTENT);
      isWhole = true;
    } finally {
      // Lets the source free what it holds, also when the loop was left early. After whole content
      // a failed release fails the entry.
      const release = () => source.return?.();
      // A first failure says more than one of the release.
      await (isWhole ? attempt("Bundle asset stream cleanup failed.", release) : ignoringFailure(release));
    }
    return content;
  }
}

export const tooManyEntries = () => new ExportServiceError("Project bundle has too many archive entries.");
export const archiveTooLarge = () => tooLarge("Project bundle exceeds the ZIP32 format limit.");
export const metadataTooLarge = () => tooLarge("Project bundle metadata exceeds the supported size limit.");

/** No other folder or disk would help. */
const tooLarge = (message: string) => new ExportServiceError(message, "write_failed", { advice: TOO_LARGE_ADVICE });

const TOO_LARGE_ADVICE =
  "This project is too large for one bundle, which holds 4 GB of sound and 8 MB of notes. Duplicate the project, delete other tracks in each copy, and bundle both.";

export function entryName(archivePath: string): Uint8Array {
  const name = Buffer.from(archivePath);
  // Counts bytes, not characters, as the ZIP header does in a field of 16 bits: "ü" takes two.
  if (name.length >= 1 && name.length <= ZIP_UINT16_MAX) return name;
  throw new ExportServiceError("Project bundle contains an invalid archive entry name.");
}

/**
 * The computed digest is in lower case, so a stored hash in capitals would never match.
 */
export const lowerHash = ({ contentHash }: Pick<ProjectBundleAsset, "contentHash">): string =>
  contentHash.toLowerCase();

function iteratorOf(chunks: ChunkSource): Iterator<Uint8Array> | AsyncIterator<Uint8Array> {
  return Symbol.asyncIterator in chunks ? chunks[Symbol.asyncIterator]() : chunks[Symbol.iterator]();
}

export const assetFailure = ({ assetId }: ProjectBundleAsset, message: string, cause?: unknown): ExportServiceError =>
  new ExportServiceError(message, "asset_failed", { missingAssetIds: [assetId] }, cause);

/**
 * Failures of an asset carry its id and the code asset_failed, those of other content
 * write_failed.
 */
function failuresOf(asset: ProjectBundleAsset | undefined) {
  const fail = (message: string, cause?: unknown) =>
    asset ? assetFailure(asset, message, cause) : new ExportServiceError(message, "write_failed", undefined, cause);
  const attempt = async <Result>(message: string, step: () => Result): Promise<Awaited<Result>> => {
    try {
      // Without the await a rejected promise would leave the try unnoticed, and its error would
      // reach the caller without the message and code.
      return await step();
    } catch (cause) {
      throw fail(message, cause);
    }
  };
  return { fail, attempt };
}

async function ignoringFailure(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch {}
}

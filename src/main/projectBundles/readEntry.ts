/*
 * Reads single entries from an open ZIP bundle in pieces, so that an asset need not be in memory
 * as a whole. streamEntry asks entryDataRange where the stored bytes lie, pulls them through
 * readRange, inflates them where needed and passes them to a sink while counting. readJsonEntry
 * goes the same way with a sink that gathers the chunks for parsing. The read buffer is used again
 * for each chunk, so a sink either finishes with a chunk before it returns or copies it.
 */
import { pipeline } from "node:stream/promises";
import { createInflateRaw } from "node:zlib";
import { PROJECT_BUNDLE_METADATA_BYTE_LIMIT, PROJECT_BUNDLE_READ_BUFFER_BYTES } from "./bundleFormat.ts";
import { ProjectBundleImportError } from "./importError.ts";
import { type BundleDirectory, type BundleEntry, entryDataRange, type OpenBundle, truncated } from "./zipDirectory.ts";
import { ZIP_DEFLATE_METHOD } from "./zipFormat.ts";

/** Has to be done with the chunk when it ends. */
type ChunkSink = (chunk: Uint8Array) => Promise<void> | void;

/** Hands over the entry's content, and never more of it than declared: a small archive may inflate to anything. */
export async function streamEntry(
  bundle: OpenBundle,
  entry: BundleEntry,
  maxByteLength: number,
  sink: ChunkSink,
): Promise<number> {
  const { name, method, uncompressedSize } = entry;
  if (uncompressedSize > maxByteLength) {
    throw new ProjectBundleImportError(`Project bundle entry "${name}" is too large.`);
  }
  const range = await entryDataRange(bundle, entry);
  let total = 0;
  const deliver = async (chunks: AsyncIterable<Uint8Array>) => {
    for await (const chunk of chunks) {
      total += chunk.length;
      // Checked before the sink sees the chunk: with 10 bytes declared and two chunks of 6, the
      // second makes 12 and is not handed over.
      if (total > uncompressedSize) {
        throw new ProjectBundleImportError(`Project bundle entry "${name}" is larger than declared.`);
      }
      await sink(chunk);
    }
  };
  try {
    const stored = readRange(bundle, range);
    // An entry without stored bytes has nothing to inflate, whatever its method. It delivers
    // nothing and so passes the check of the total only when it declares 0 bytes.
    if (method === ZIP_DEFLATE_METHOD && entry.compressedSize > 0) {
      await pipeline(copied(stored), createInflateRaw({ chunkSize: PROJECT_BUNDLE_READ_BUFFER_BYTES }), deliver);
    } else {
      await deliver(stored);
    }
  } catch (error) {
    // Errors that already say what is wrong keep their message and code. Others, a sink's own
    // among them, are wrapped and stay reachable as the cause.
    if (error instanceof ProjectBundleImportError) throw error;
    const message = `Project bundle entry "${name}" could not be read.`;
    throw new ProjectBundleImportError(message, "invalid_bundle", error);
  }
  if (total !== uncompressedSize) {
    throw new ProjectBundleImportError(`Project bundle entry "${name}" is incomplete.`);
  }
  return total;
}

export async function readJsonEntry(bundle: OpenBundle, directory: BundleDirectory, name: string): Promise<unknown> {
  const entry = directory.get(name);
  if (!entry) throw new ProjectBundleImportError(`Project bundle is missing ${name}.`);
  const chunks: Uint8Array[] = [];
  await streamEntry(
    bundle,
    entry,
    PROJECT_BUNDLE_METADATA_BYTE_LIMIT,
    (chunk) => void chunks.push(Uint8Array.from(chunk)),
  );
  try {
    return JSON.parse(Buffer.concat(chunks).toString());
  } catch (error) {
    throw new ProjectBundleImportError(`Project bundle ${name} is not valid JSON.`, "invalid_bundle", error);
  }
}

/** Each chunk is only good until the next one. */
async function* readRange({ file }: OpenBundle, { start, end }: { start: number; end: number }) {
  const buffer = Buffer.allocUnsafe(Math.min(PROJECT_BUNDLE_READ_BUFFER_BYTES, end - start));
  for (let position = start; position < end; ) {
    const { bytesRead } = await file.read(buffer, 0, Math.min(buffer.length, end - position), position);
    // The file ended before the range did. Without this the position would stand still and the
    // loop would not end.
    if (bytesRead === 0) throw truncated();
    position += bytesRead;
    yield buffer.subarray(0, bytesRead);
  }
}

/** For a stream, which asks for the next chunk before it is done with the last. */
async function* copied(chunks: AsyncIterable<Uint8Array>) {
  for await (const chunk of chunks) yield Uint8Array.from(chunk);
}

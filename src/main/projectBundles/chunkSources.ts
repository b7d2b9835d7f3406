import { open } from "node:fs/promises";
import { chunksOf } from "../export/exactFile.ts";
import type { ProjectBundleAsset } from "../export/index.ts";
import { PROJECT_BUNDLE_READ_BUFFER_BYTES } from "./bundleFormat.ts";

export function* boundedChunks(bytes: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += PROJECT_BUNDLE_READ_BUFFER_BYTES) {
    yield bytes.subarray(start, start + PROJECT_BUNDLE_READ_BUFFER_BYTES);
  }
}

/** Each chunk is only good until the next one: memory of its own for each would take longer than the reading. */
export async function* defaultOpenAssetStream({ absolutePath }: ProjectBundleAsset): AsyncGenerator<Uint8Array> {
  await using file = await open(absolutePath, "r");
  for await (const block of chunksOf(file)) yield* boundedChunks(block);
}

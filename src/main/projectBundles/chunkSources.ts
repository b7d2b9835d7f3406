import { open } from "node:fs/promises";
import type { ProjectBundleAsset } from "../export/index.ts";
import { PROJECT_BUNDLE_READ_BUFFER_BYTES } from "./bundleFormat.ts";

export function* boundedChunks(bytes: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += PROJECT_BUNDLE_READ_BUFFER_BYTES) {
    yield bytes.subarray(start, start + PROJECT_BUNDLE_READ_BUFFER_BYTES);
  }
}

/** Each chunk is only good until the next one: memory of its own for each would take longer than the reading. */
export async function* defaultOpenAssetStream({ absolutePath }: ProjectBundleAsset): AsyncGenerator<Uint8Array> {
  const file = await open(absolutePath, "r");
  try {
    const buffer = Buffer.allocUnsafe(PROJECT_BUNDLE_READ_BUFFER_BYTES);
    for (;;) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

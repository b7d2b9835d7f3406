// Whoever hands a song on waits for its bundle. The reference is what it takes to copy the song's files.
import { createHash, randomFillSync } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { copyFile, open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TrustedExportDestination } from "../export/index.ts";
import { exportProjectBundle } from "../projectBundles/index.ts";
import { bundleExport, songOf, unchanging } from "../projectBundles/testing/bundles.ts";

const MAX_RATIO = 2;
const FILES = 16;
const FILE_BYTES = 64 * 1024 * 1024;

const folder = mkdtempSync(join(tmpdir(), "corvane-bench-"));
const sounds = Array.from({ length: FILES }, (_, index) => {
  const assetId = `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;
  const absolutePath = join(folder, `${assetId}.wav`);
  const content = randomFillSync(Buffer.alloc(FILE_BYTES));
  writeFileSync(absolutePath, content);
  const contentHash = createHash("sha256").update(content).digest("hex");
  return { assetId, contentHash, byteLength: FILE_BYTES, mediaType: "audio/wav", absolutePath };
});

// In turns and the fastest of each, since whatever else the machine does only adds to them.
const times: { copying: number; bundling: number }[] = [];
for (let round = 0; round < 4; round++) {
  const start = performance.now();
  for (const { absolutePath } of sounds) await copyToDisk(absolutePath, `${absolutePath}.copy`);
  const copied = performance.now();
  for (const { absolutePath } of sounds) rmSync(`${absolutePath}.copy`);
  const bundlePath = join(folder, "song.corbundle");
  const destination = TrustedExportDestination.adoptUserSelectedPath(bundlePath, "file");
  const begun = performance.now();
  const saved = await exportProjectBundle({ ...bundleExport(songOf(sounds), sounds), destination }, unchanging);
  times.push({ copying: copied - start, bundling: performance.now() - begun });
  if (saved.status !== "success") throw new Error(JSON.stringify(saved));
  rmSync(bundlePath);
}
rmSync(folder, { recursive: true });

const copying = Math.min(...times.map((time) => time.copying));
const bundling = Math.min(...times.map((time) => time.bundling));
const ratio = bundling / copying;
console.log(`copying ${FILES} files of 64 MB: ${copying.toFixed(0)} ms`);
console.log(`a bundle of them: ${bundling.toFixed(0)} ms, ${ratio.toFixed(2)} times as long (at most ${MAX_RATIO})`);
process.exit(ratio > MAX_RATIO ? 1 : 0);

/** A copy that is only in memory yet would be lost with the power, as no bundle is. */
async function copyToDisk(from: string, to: string): Promise<void> {
  await copyFile(from, to);
  const file = await open(to, "r+");
  await file.sync();
  await file.close();
}

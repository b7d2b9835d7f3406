// Whoever brings a sound into a project waits for its outline. The reference is what it takes to decode the same file.
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ravoEncodeArgs } from "@corvane/agent";
import { writeAudioPeakCacheForFile } from "../audioFiles/index.ts";
import {
  getAudioSidecarService,
  setAudioSidecarSurroundings,
  shutdownAudioSidecarService,
} from "../audioSidecar/index.ts";
import { setUserDataDirectory } from "../localProject/index.ts";

const MAX_RATIO = 1.5;
const MINUTES = 10;
const RATE = 48_000;

const directory = mkdtempSync(join(tmpdir(), "corvane-bench-"));
const sourcePath = join(directory, "song.mp3");
const byteLength = writeSong();
setUserDataDirectory(directory);
setAudioSidecarSurroundings({ app: { isPackaged: false, path: () => directory }, onEvent: () => {} });
const service = getAudioSidecarService();
await service.ensureStarted();

// In turns and the fastest of each, since whatever else the machine does only adds to them.
const times: { decoding: number; outlining: number }[] = [];
for (let round = 0; round < 4; round++) {
  const start = performance.now();
  // Another time stamp each round, or it would still have the file.
  const file = { absolutePath: sourcePath, format: "mp3", sizeBytes: byteLength, modifiedMs: round };
  const { durationSeconds } = await service.previewLoadFile({ previewId: `song-${round}`, ...file });
  if (Math.round(durationSeconds / 60) !== MINUTES) throw new Error(`The song lasts ${durationSeconds} s.`);
  const decoded = performance.now();
  const contentHash = "0".repeat(64);
  await writeAudioPeakCacheForFile({ userDataPath: directory, sourcePath, extension: "mp3", contentHash });
  times.push({ decoding: decoded - start, outlining: performance.now() - decoded });
}
await shutdownAudioSidecarService();
rmSync(directory, { recursive: true });

const decoding = Math.min(...times.map((time) => time.decoding));
const outlining = Math.min(...times.map((time) => time.outlining));
const ratio = outlining / decoding;
console.log(`decoding an MP3 file of ${MINUTES} minutes: ${decoding.toFixed(0)} ms`);
console.log(
  `the outline of its sound: ${outlining.toFixed(0)} ms, ${ratio.toFixed(2)} times as long (at most ${MAX_RATIO})`,
);
process.exit(ratio > MAX_RATIO ? 1 : 0);

/** Encodes a minute, and repeats it. Its first frame goes, which says how long the minute is. */
function writeSong(): number {
  const [inputPath, outputPath] = [join(directory, "minute.f32"), join(directory, "minute.mp3")];
  const minute = Float32Array.from(
    { length: 2 * RATE * 60 },
    (_, index) => Math.sin(index / 50) * Math.sin(index / 7000),
  );
  writeFileSync(inputPath, minute);
  const encoder = join(import.meta.dirname, "../../../native/ravo-encode/target/release/ravo-encode");
  const encoding = { format: "mp3", bitrateKbps: 192, sampleRate: RATE } as const;
  execFileSync(encoder, ravoEncodeArgs({ inputPath, outputPath, encoding, channels: 2 }));
  const frames = readFileSync(outputPath).subarray((144 * 192_000) / RATE);
  const song = Buffer.concat(Array<Buffer>(MINUTES).fill(frames));
  writeFileSync(sourcePath, song);
  return song.length;
}

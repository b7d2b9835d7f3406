import { execFile } from "node:child_process";
import { rm, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { parseRavoEncodeOutput, ravoEncodeArgs } from "@corvane/agent/audioEngine";

const ENCODER = fileURLToPath(
  new URL(
    `../../../native/ravo-encode/target/release/ravo-encode${process.platform === "win32" ? ".cmd" : ""}`,
    import.meta.url,
  ),
);

/** Writes a stereo sound as a FLAC file. */
export async function encodeFlac(samples: Float32Array, outputPath: string): Promise<void> {
  const inputPath = `${outputPath}.raw`;
  await writeFile(inputPath, samples);
  try {
    const encoding = { format: "flac", bitDepth: 16, sampleRate: 44100 } as const;
    const args = ravoEncodeArgs({ inputPath, outputPath, encoding, channels: 2 });
    const { stdout } = await promisify(execFile)(ENCODER, args, { shell: process.platform === "win32" });
    parseRavoEncodeOutput(stdout);
  } finally {
    await rm(inputPath, { force: true });
  }
}

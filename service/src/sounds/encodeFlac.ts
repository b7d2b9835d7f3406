/*
 * Hands the samples to the studio's encoder program through a raw file beside the output.
 */
import { execFile } from "node:child_process";
import { rm, writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { parseRavoEncodeOutput, ravoEncodeArgs } from "@corvane/agent/audioEngine";
import { ownProgram } from "./ownProgram.ts";

/** Writes a stereo sound as a FLAC file. */
export async function encodeFlac(samples: Float32Array, outputPath: string): Promise<void> {
  // Named after the output, so two calls at once need different output paths.
  const inputPath = `${outputPath}.raw`;
  await writeFile(inputPath, samples);
  try {
    const encoding = { format: "flac", bitDepth: 16, sampleRate: 44100 } as const;
    const [command, args] = ownProgram("ravo-encode", ravoEncodeArgs({ inputPath, outputPath, encoding, channels: 2 }));
    const { stdout } = await promisify(execFile)(command, args, { windowsHide: true });
    parseRavoEncodeOutput(stdout);
  } finally {
    // Runs after a failed encoding too, and `force` accepts a file that is already gone.
    await rm(inputPath, { force: true });
  }
}

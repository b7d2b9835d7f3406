import { isRecord } from "@corvane/sound-catalog";
import { isCount, isFiniteNumber } from "../values.ts";
import type { ExportEncoding } from "./encoding.ts";

// "ravo-encode" turns raw interleaved floats, little-endian and without a header, into one audio file. It is asked
// through its arguments and answers with the last line of its standard output, whatever its exit status.

/** An export's encoding, or that of the small copies that the agent listens to. */
export type RavoEncodeEncoding = ExportEncoding | { format: "mp3"; bitrateKbps: 64; sampleRate: 48000 };

export interface RavoEncodeRequest {
  inputPath: string;
  outputPath: string;
  encoding: RavoEncodeEncoding;
  channels: number;
}

export interface RavoEncodeResult {
  /** The size of the written file. */
  bytes: number;
  frames: number;
  /** The largest magnitude, 1 being full scale. */
  peak: number;
  clippedSamples: number;
}

export type RavoEncodeAnswer = ({ ok: true } & RavoEncodeResult) | { ok: false; code: string; message: string };

export function ravoEncodeArgs({ inputPath, outputPath, encoding, channels }: RavoEncodeRequest): string[] {
  return [
    ...["--input", inputPath, "--output", outputPath],
    ...["--sample-rate", String(encoding.sampleRate), "--channels", String(channels)],
    ...ravoEncodeCodecArgs(encoding),
  ];
}

export function ravoEncodeCodecArgs(encoding: RavoEncodeEncoding): string[] {
  return encoding.format === "mp3"
    ? ["--format", "mp3", "--bitrate", String(encoding.bitrateKbps)]
    : ["--format", encoding.format, "--bit-depth", String(encoding.bitDepth)];
}

/** The result in what the encoder printed, or an error that says why there is none. */
export function parseRavoEncodeOutput(output: string): RavoEncodeResult {
  const answer = lastJsonLine(output);
  if (!answer) throw new Error("ravo-encode returned no result");
  if (answer.ok !== true) {
    const code = typeof answer.code === "string" ? answer.code : "encode_failed";
    const message = typeof answer.message === "string" ? answer.message : "unknown error";
    throw new Error(`ravo-encode failed (${code}): ${message}`);
  }
  const { bytes, frames, peak, clippedSamples } = answer;
  if (!isSize(bytes) || !isSize(frames) || !isFiniteNumber(peak) || !isCount(clippedSamples)) {
    throw new Error("ravo-encode returned a malformed result");
  }
  return { bytes, frames, peak, clippedSamples };
}

/** Its last line that isn't empty, when that is a JSON object. What comes before it may be anything. */
export function lastJsonLine(output: string): Readonly<Record<string, unknown>> | undefined {
  const line = output
    .split(/\r?\n/)
    .map((text) => text.trim())
    .findLast((text) => text !== "");
  if (line === undefined) return undefined;
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

const isSize = (value: unknown): value is number => isCount(value) && value > 0;

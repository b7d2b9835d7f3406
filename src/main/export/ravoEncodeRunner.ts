import { execFile } from "node:child_process";
import { stat } from "node:fs/promises";
import {
  lastJsonLine,
  parseRavoEncodeOutput,
  type RavoEncodeRequest,
  type RavoEncodeResult,
  ravoEncodeArgs,
} from "@corvane/agent";
import { nativeProgramCommand, startAwakeTimeout } from "../audioSidecar/index.ts";
import { ExportServiceError } from "./exportErrors.ts";

const BASE_TIMEOUT_MS = 30_000;
const TIMEOUT_MS_PER_INPUT_MB = 250;
const MAX_OUTPUT_BUFFER_BYTES = 64 * 1024;

/** Writes the encoded file. When that fails, the caller removes what there is of it, and of its ".partial" file. */
export async function runRavoEncode(
  { binaryPath, ...request }: RavoEncodeRequest & { binaryPath: string },
  signal?: AbortSignal,
): Promise<RavoEncodeResult> {
  const { size } = await stat(request.inputPath);
  const { command, args } = nativeProgramCommand(binaryPath);
  const output = await run(command, [...args, ...ravoEncodeArgs(request)], ravoEncodeTimeoutMs(size), signal);
  try {
    return parseRavoEncodeOutput(output);
  } catch (error) {
    throw new ExportServiceError((error as Error).message, "render_failed", {}, error);
  }
}

/** Every started million bytes is given some more time. */
export function ravoEncodeTimeoutMs(inputBytes: number): number {
  return BASE_TIMEOUT_MS + Math.ceil(inputBytes / 1_000_000) * TIMEOUT_MS_PER_INPUT_MB;
}

function run(command: string, args: string[], timeoutMs: number, signal: AbortSignal | undefined): Promise<string> {
  const options = { signal, maxBuffer: MAX_OUTPUT_BUFFER_BYTES, windowsHide: true };
  return new Promise((resolve, reject) => {
    const program = execFile(command, args, options, (error, output) => {
      stopTimeout();
      // A program that fails may still have said why.
      if (!error || lastJsonLine(output)) resolve(output);
      else reject(new ExportServiceError("ravo-encode could not run", "render_failed", {}, error));
    });
    const stopTimeout = startAwakeTimeout(() => program.kill(), timeoutMs);
  });
}

/*
 * Has the audio host render into a file allocated here, then either hands over that file or reads
 * it into a base64 answer. Both ways hold the host to the path it was given and check that path
 * against the allowed roots. The file is deleted on failure, and after an inline render in any
 * case.
 */
import { readFile, stat } from "node:fs/promises";
import { AudioSidecarError, type SidecarRenderOfflineRequest, type SidecarRenderOfflineResponse } from "@corvane/agent";
import {
  allocateOfflineRenderOutputPath,
  assertOfflineOutputPathAllowed,
  resolveOfflineOutputAllowedRoots,
} from "../paths/offlineOutputPath.ts";
import { removeQuietly } from "../requestFiles.ts";

/**
 * Counts the raw bytes; as base64 they grow by a third, so 256 MiB become about 341 MiB of text.
 */
export const OFFLINE_RENDER_INLINE_MAX_BYTES = 256 * 1024 * 1024;

/** Sends a render that writes to the file it names. */
export type RequestRenderOffline = (
  request: SidecarRenderOfflineRequest & { outputFilePath: string },
  signal?: AbortSignal,
) => Promise<SidecarRenderOfflineResponse>;

export interface RenderedPcmFile {
  response: SidecarRenderOfflineResponse;
  /** Raw floats, little-endian and interleaved. Whoever asked for them deletes the file. */
  pcmPath: string;
}

export async function renderOfflineToPcmFile(
  request: RequestRenderOffline,
  userDataPath: string,
  payload: SidecarRenderOfflineRequest,
  signal?: AbortSignal,
): Promise<RenderedPcmFile> {
  const outputFilePath = allocateOfflineRenderOutputPath(userDataPath, { extension: "f32" });
  try {
    // The payload is spread first, so that a format or path set by the caller can't replace these.
    const response = await request({ ...payload, outputFormat: "pcm_f32le", outputFilePath }, signal);
    if (response.outputEncoding !== "file" || response.outputFilePath !== outputFilePath) {
      throw new AudioSidecarError("protocol_error", "render_offline did not stream to the requested outputFilePath");
    }
    const pcmPath = assertOfflineOutputPathAllowed(outputFilePath, resolveOfflineOutputAllowedRoots(userDataPath));
    return { response, pcmPath };
  } catch (error) {
    // The caller never learns the path when this fails or is aborted, so nobody else could delete
    // the file.
    await removeQuietly(outputFilePath);
    throw error;
  }
}

/** The render with its bytes, for the page, which reads no files. */
export async function renderOfflineInline(
  request: RequestRenderOffline,
  userDataPath: string,
  payload: SidecarRenderOfflineRequest,
): Promise<SidecarRenderOfflineResponse> {
  const outputFilePath = allocateOfflineRenderOutputPath(userDataPath);
  try {
    const response = await request({ ...payload, outputFilePath });
    // The `await` matters: without it the `finally` block would start deleting the file while it
    // is still being read.
    return await hydrateOfflineRenderResponse(response, outputFilePath, resolveOfflineOutputAllowedRoots(userDataPath));
  } finally {
    await removeQuietly(outputFilePath);
  }
}

export async function hydrateOfflineRenderResponse(
  response: SidecarRenderOfflineResponse,
  requestedPath: string,
  roots: readonly string[],
): Promise<SidecarRenderOfflineResponse> {
  if (response.outputEncoding !== "file") return response;
  // A missing path counts as the requested one. Taking it out of `rest` keeps the path of a file
  // about to be deleted out of the answer.
  const { outputFilePath = requestedPath, ...rest } = response;
  if (outputFilePath !== requestedPath) {
    throw new AudioSidecarError("protocol_error", "render_offline returned an unexpected outputFilePath");
  }
  const path = assertOfflineOutputPathAllowed(outputFilePath, roots);
  // Asked before reading, so that an oversized render is never loaded into memory. A file of
  // exactly the limit still passes.
  const { size } = await stat(path);
  if (size > OFFLINE_RENDER_INLINE_MAX_BYTES) {
    throw new AudioSidecarError(
      "output_too_large",
      `render_offline output is ${size} bytes, over the ${OFFLINE_RENDER_INLINE_MAX_BYTES} byte inline limit`,
    );
  }
  const bytes = await readFile(path);
  return {
    ...rest,
    outputEncoding: "base64",
    outputBytes: bytes.toString("base64"),
    outputByteLength: bytes.byteLength,
  };
}

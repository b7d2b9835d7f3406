/*
 * Renders a plan to a temporary file of raw floats and encodes that file into the chosen format.
 * The two steps are separate so that a caller can learn the frame count first and then ask for
 * padding to a common length. Between them the raw file belongs to the caller, who must pass it to
 * encoding or discard it. On each failure handled here the temporary files are removed before the
 * error goes on, since the caller has no path to them.
 */
import { rm, truncate } from "node:fs/promises";
import {
  type ExportAudioFormat,
  type ExportEncoding,
  type ExportRenderPlan,
  isPositiveInteger,
  type MediaExportSummary,
  type RavoEncodeRequest,
  type RavoEncodeResult,
} from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import type { AudioSidecarService } from "../audioSidecar/index.ts";
import { planSampleRate } from "./exportEncoding.ts";
import { ExportServiceError } from "./exportErrors.ts";

/** Of a 32-bit float. */
const PCM_BYTES_PER_SAMPLE = 4;

/** A file of raw floats, little-endian and interleaved. */
export interface PcmRender {
  pcmPath: string;
  sampleRate: number;
  channels: number;
  frameCount: number;
  /**
   * Either true or absent, so a spread or comparison never meets a false.
   */
  tailWasCut?: true;
}

type ExportLevels = NonNullable<MediaExportSummary["files"][number]["levels"]>;

export interface EncodedRender {
  encodedPath: string;
  byteLength: number;
  /** None for silence. */
  levels?: ExportLevels;
}

export interface EncodedExportRenderer {
  renderPcm(plan: ExportRenderPlan, signal: AbortSignal): Promise<PcmRender>;
  /** Adds silence up to so many frames. The render's own file is gone afterwards, in any case. */
  encodePcm(render: PcmRender, frames: number, signal: AbortSignal): Promise<EncodedRender>;
  discardPcm(render: PcmRender): Promise<void>;
}

interface RendererDependencies {
  /** Throws when no encoder can be started. */
  assertEncoderReady(): void;
  /**
   * Whoever gets the result owns the file at its path.
   */
  renderToPcmFile(plan: ExportRenderPlan, signal: AbortSignal): Promise<PcmRender>;
  encode(request: RavoEncodeRequest, signal: AbortSignal): Promise<RavoEncodeResult>;
  /** A new path. */
  allocateEncodedPath(format: ExportAudioFormat): string;
}

export function createEncodedExportRenderer(
  encoding: ExportEncoding,
  { assertEncoderReady, renderToPcmFile, encode, allocateEncodedPath }: RendererDependencies,
): EncodedExportRenderer {
  return {
    async renderPcm(plan, signal) {
      // Comes before the render, so that no time is spent on sound that couldn't be encoded.
      assertEncoderReady();
      const render = await renderToPcmFile(plan, signal);
      if (render.sampleRate === encoding.sampleRate) return render;
      // The caller gets an error instead of the path, so nobody else could remove the file.
      await removeExportFile(render.pcmPath);
      throw new ExportServiceError("Offline render used an unexpected sample rate", "render_failed");
    },

    async encodePcm({ pcmPath, channels, frameCount }, frames, signal) {
      try {
        // Truncating to fewer frames would cut off the end of the sound without a word.
        if (frames < frameCount) {
          throw new ExportServiceError("Cannot pad a render to fewer frames than it has", "render_failed");
        }
        // Lengthening a file this way fills it with zero bytes, and four of them are the float 0.
        // Padding a stereo render to 96,000 frames makes 96,000 * 2 * 4 = 768,000 bytes.
        if (frames > frameCount) await truncate(pcmPath, frames * channels * PCM_BYTES_PER_SAMPLE);
        const encodedPath = allocateEncodedPath(encoding.format);
        try {
          const result = await encode({ inputPath: pcmPath, outputPath: encodedPath, encoding, channels }, signal);
          const levels = exportLevels(result);
          return { encodedPath, byteLength: result.bytes, ...(levels && { levels }) };
        } catch (error) {
          // The encoder may have left its output under either name. Removing never throws, so the
          // error that is passed on is still the encoder's.
          await removeExportFile(encodedPath);
          await removeExportFile(`${encodedPath}.partial`);
          throw error;
        }
      } finally {
        // Runs after success, failure and the refusal above alike, so a render can be encoded just
        // once.
        await removeExportFile(pcmPath);
      }
    },

    discardPcm: ({ pcmPath }) => removeExportFile(pcmPath),
  };
}

/**
 * Gives the peak in decibels to one decimal: 0.5 has a logarithm of about -0.301, times 200 is
 * -60.2, rounded -60, and so -6. A peak of 0 has no finite level, hence nothing. A peak of 0.999
 * rounds to -0, which the sum turns into 0.
 */
export function exportLevels({ peak, clippedSamples }: RavoEncodeResult): ExportLevels | undefined {
  if (peak <= 0) return undefined;
  // The sum makes 0 of -0, which would be shown with its sign.
  return { peakDbfs: Math.round(200 * Math.log10(peak)) / 10 + 0, clippedSamples };
}

/** What can't be removed now, the next start removes. */
export async function removeExportFile(path: string): Promise<void> {
  // With force, a file that isn't there counts as removed; the catch covers the rest, such as a
  // file still in use. Callers can therefore clean up without guarding their own error.
  await rm(path, { force: true }).catch(() => undefined);
}

/**
 * Lets the audio host render the plan and checks what it says about the file. The format returned
 * is the host's answer, not the request, so a differing sample rate can be noticed by the caller.
 * A plan that doesn't name its channels is rendered in stereo.
 */
export async function renderPlanToPcmFile(
  audioHost: Pick<AudioSidecarService, "renderOfflineToPcmFile">,
  plan: ExportRenderPlan,
  signal: AbortSignal,
): Promise<PcmRender> {
  const { config, setupBatch, playbackPlan, durationSeconds, channels: wantedChannels = 2, tailPolicy } = plan;
  const { pcmPath, response } = await audioHost.renderOfflineToPcmFile(
    {
      config,
      setupBatch,
      playbackPlan,
      durationSeconds,
      sampleRate: planSampleRate(plan),
      channels: wantedChannels,
      tailPolicy,
      workspacePolicy: plan.workspacePolicy ?? "allow_configured_workspace",
    },
    signal,
  );
  const { sampleRate, channels, frameCount, tailWasCut } = response;
  // The byte count for padding is computed from these numbers, so a file without usable ones is
  // deleted and the render fails. That includes a render of no frames.
  if (isFiniteNumber(sampleRate) && sampleRate > 0 && isPositiveInteger(channels) && isPositiveInteger(frameCount)) {
    return { pcmPath, sampleRate, channels, frameCount, ...(tailWasCut === true && { tailWasCut }) };
  }
  await removeExportFile(pcmPath);
  throw new ExportServiceError("Offline render returned no format details", "render_failed");
}

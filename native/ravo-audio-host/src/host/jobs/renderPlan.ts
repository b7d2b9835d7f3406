/*
 * Reads and checks a render request, passes the rendered sound on to a file as it comes, and
 * returns figures about the result. The checks come before the writer is created, so a refused
 * request starts no file. Once there is a writer, it is either finished or discarded.
 */
import {
  type SidecarRenderOfflineRequest,
  type SidecarRenderOfflineResponse,
  validateSidecarRenderOfflineRequest,
} from "@corvane/agent/audioEngine";
import { renderOffline } from "../../engine/offline/renderOffline.ts";
import { createSoundWriter } from "../../files/soundWriter.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { refuseUnless } from "../hostError.ts";
import { checkSetup, type OfflineParts, offlineJob, readRequest } from "./offlineJob.ts";

interface RenderTask extends OfflineParts<SidecarRenderOfflineRequest> {
  samples: readonly InstrumentSample[];
  outputFile: string;
}

type RenderedFile = Omit<SidecarRenderOfflineResponse, "outputEncoding" | "outputFilePath" | "outputBytes">;

/** Writes what a plan sounds like to a file. */
export async function renderPlan(
  { samples, outputFile, ...parts }: RenderTask,
  signal: AbortSignal,
): Promise<RenderedFile> {
  const request = await readRequest(parts);
  const checked = refuseUnless(() => {
    checkSetup(request);
    return validateSidecarRenderOfflineRequest(request);
  });
  const job = offlineJob(checked, checked.playbackPlan, samples);
  const { sampleRate } = job.config;
  // Without a format the file is a WAV. Any format other than `wav_f32` gives a raw file, and the
  // samples are float32 in both.
  const { channels = 2, outputFormat = "wav_f32", tailPolicy } = checked;

  const container = outputFormat === "wav_f32" ? "wav" : "raw";
  const writer = await createSoundWriter(outputFile, { container, encoding: "float32", channels, sampleRate });
  try {
    // `trackReadings` is taken out here to keep it from the answer, into which the rest is spread.
    const { trackReadings: _none, ...result } = await renderOffline(job, (sound) => writer.write(sound), {
      tailPolicy,
      channels: channels === 1 ? 1 : 2,
      signal,
    });
    // Inside the `try`, so that a file that can't be finished is discarded too.
    await writer.finish();
    const totalDurationSeconds = result.frameCount / sampleRate;
    return { ...result, sampleRate, channels, totalDurationSeconds, outputFormat };
  } catch (error) {
    // Awaited before the error goes on, so the caller hears of the failure only after the discard
    // is over.
    await writer.discard();
    throw error;
  }
}

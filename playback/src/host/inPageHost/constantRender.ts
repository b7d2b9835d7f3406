/*
 * Answers an offline render request without rendering anything: it works out the length, fills a
 * buffer with one sample value and returns it as base64 text. The default format puts a WAV header
 * in front; any other gets the bare samples.
 */
import {
  resolveSidecarOfflineTailDurationSeconds,
  type SidecarRenderOfflineRequest,
  type SidecarRenderOfflineResponse,
} from "@corvane/agent";

const LEVEL = 0.2;
const BYTES_PER_SAMPLE = 4;
const WAV_HEADER_BYTES = 44;
const IEEE_FLOAT = 3;

/** A render of the right length in which every sample is the same. */
export function constantRender(request: SidecarRenderOfflineRequest): SidecarRenderOfflineResponse {
  const { config, setupBatch, durationSeconds, sampleRate = config.sampleRate, channels = 2 } = request;
  const { outputFormat = "wav_f32" } = request;
  const tailDurationSeconds = resolveSidecarOfflineTailDurationSeconds(request.tailPolicy);
  // Song and tail are added before rounding, so that two separate roundings can't put the length
  // off by a frame.
  const frameCount = Math.round(durationSeconds * sampleRate + tailDurationSeconds * sampleRate);

  const headerBytes = outputFormat === "wav_f32" ? WAV_HEADER_BYTES : 0;
  const sampleBytes = frameCount * channels * BYTES_PER_SAMPLE;
  const output = new DataView(new ArrayBuffer(headerBytes + sampleBytes));
  if (headerBytes > 0) writeWavHeader(output, { sampleRate, channels, sampleBytes });
  for (let at = headerBytes; at < output.byteLength; at += BYTES_PER_SAMPLE) output.setFloat32(at, LEVEL, true);

  return {
    sampleRate,
    channels,
    frameCount,
    renderDurationSeconds: durationSeconds,
    tailDurationSeconds,
    totalDurationSeconds: durationSeconds + tailDurationSeconds,
    peakOutput: LEVEL,
    rmsOutput: 0.05,
    tailActiveAtCutoff: false,
    tailWasCut: false,
    appliedCommands: setupBatch?.commands.length ?? 0,
    droppedCommands: 0,
    outputFormat,
    outputEncoding: "base64",
    outputBytes: toBase64(new Uint8Array(output.buffer)),
  };
}

interface WavContent {
  sampleRate: number;
  channels: number;
  sampleBytes: number;
}

/**
 * Both helpers write at `at` and move it on, so the calls below must stay in the order of the
 * header's fields.
 */
function writeWavHeader(output: DataView, { sampleRate, channels, sampleBytes }: WavContent): void {
  let at = 0;
  const text = (value: string) => {
    for (const char of value) output.setUint8(at++, char.charCodeAt(0));
  };
  const number = (value: number, bytes: 2 | 4) => {
    if (bytes === 2) output.setUint16(at, value, true);
    else output.setUint32(at, value, true);
    at += bytes;
  };
  text("RIFF");
  // The RIFF size leaves out the 8 bytes up to its own end: 36 plus the samples.
  number(WAV_HEADER_BYTES - 8 + sampleBytes, 4);
  text("WAVEfmt ");
  number(16, 4);
  number(IEEE_FLOAT, 2);
  number(channels, 2);
  number(sampleRate, 4);
  // Bytes per second, then bytes per frame: 384000 and 8 for stereo at 48 kHz.
  number(sampleRate * channels * BYTES_PER_SAMPLE, 4);
  number(channels * BYTES_PER_SAMPLE, 2);
  number(BYTES_PER_SAMPLE * 8, 2);
  text("data");
  number(sampleBytes, 4);
}

/** In pieces of whole groups of three, since a call takes only so many arguments. */
function toBase64(bytes: Uint8Array): string {
  // Base64 turns three bytes into four characters, so 24576 bytes give 32768 without padding. A
  // size that isn't a multiple of three would leave padding in the middle of the text.
  const PIECE = 3 * 8192;
  let text = "";
  for (let at = 0; at < bytes.length; at += PIECE) {
    text += btoa(String.fromCharCode(...bytes.subarray(at, at + PIECE)));
  }
  return text;
}

/*
 * Encodes interleaved float blocks as MP3, and totals the size and a running checksum of all that
 * the encoder gives. Blocks go through encode in order, then finish flushes the encoder and turns
 * the totals into the silent first frame, which can only be described once the last byte is known.
 */
import { createMp3Encoder } from "wasm-media-encoders";
import { EncodeError } from "../encodeError.ts";
import type { Encoding, SoundShape } from "../encodeRequest.ts";
import type { Codec } from "./codec.ts";
import { checksum, describeMp3, MP3_FRAME_SAMPLES } from "./mp3Heading.ts";

type Bitrate = Extract<Encoding, { format: "mp3" }>["bitrateKbps"];

/** The encoder makes small files quieter than they should be. */
const ENCODER_GAIN: Record<Bitrate, number> = { 64: 0.95, 128: 0.95, 192: 0.97, 256: 1, 320: 1 };

export async function createMp3Codec(
  { channels, sampleRate }: SoundShape,
  bitrateKbps: Bitrate,
  frameCount: number,
): Promise<Codec> {
  const encoder = await createMp3Encoder();
  // Left to itself, it lowers the sample rate at low bitrates.
  const outputSampleRate = sampleRate as 44100 | 48000;
  encoder.configure({ channels, sampleRate, bitrate: bitrateKbps, outputSampleRate });
  let firstHeader: Uint8Array | undefined;
  let soundBytes = 0;
  let soundChecksum = 0;

  function note(bytes: Uint8Array): Uint8Array {
    // slice copies the four bytes, so they don't change with the encoder's buffer. Empty output is
    // passed over, as it has no header to keep.
    if (bytes.length > 0) firstHeader ??= bytes.slice(0, 4);
    soundBytes += bytes.length;
    soundChecksum = checksum(bytes, soundChecksum);
    return bytes;
  }

  // The room for the heading is one frame, rounded down just as describeMp3 does it: 1152 * 128 *
  // 125 / 44100 = 417.96 gives 417 bytes.
  return {
    headingBytes: Math.floor((MP3_FRAME_SAMPLES * bitrateKbps * 125) / sampleRate),
    encode: (samples) => note(encoder.encode(prepare(samples, channels, 1 / ENCODER_GAIN[bitrateKbps]))),
    finish() {
      const rest = note(encoder.finalize());
      if (!firstHeader) throw new EncodeError("encode_failed", "The MP3 encoder gave no sound.");
      const heading = describeMp3({ firstHeader, frameCount, bitrateKbps, sampleRate, soundBytes, soundChecksum });
      return { rest, heading };
    },
  };
}

/** Each channel on its own. What is above full scale would sound different in every player. */
function prepare(samples: Float32Array, channels: number, gain: number): Float32Array[] {
  return Array.from({ length: channels }, (_, channel) => {
    const own = new Float32Array(samples.length / channels);
    for (let frame = 0; frame < own.length; frame++) {
      // Clamped first and raised after, so at 64 kbit/s a full-scale sample reaches the encoder as
      // 1 / 0.95 = 1.053.
      own[frame] = gain * Math.min(Math.max(samples[frame * channels + channel], -1), 1);
    }
    return own;
  });
}

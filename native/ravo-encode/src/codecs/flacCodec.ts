/*
 * Encodes interleaved samples to FLAC with libflacjs. The encoder passes its bytes to a callback
 * that gathers them until `encode` or `finish` takes them away. The heading is built by hand after
 * the last samples, from the metadata that the encoder reports and the frame count given at the
 * start.
 */
import loadFlac, { type StreamMetadata } from "libflacjs";
import { EncodeError } from "../encodeError.ts";
import type { SoundShape } from "../encodeRequest.ts";
import type { Codec } from "./codec.ts";
import { toWholeSamples } from "./wholeSamples.ts";

/** The highest takes six times as long and saves next to nothing. */
const COMPRESSION_LEVEL = 5;
/**
 * 4 bytes of marker, 4 of block header and 34 of stream description.
 */
const HEADING_BYTES = 42;

export async function createFlacCodec(
  { channels, sampleRate }: SoundShape,
  bitDepth: 16 | 24,
  frameCount: number,
): Promise<Codec> {
  const flac = loadFlac();
  if (!flac.isReady()) await new Promise((resolve) => flac.on("ready", resolve));

  const toWhole = toWholeSamples(bitDepth);
  let encoded: Uint8Array[] = [];
  let summary: StreamMetadata | undefined;
  const encoder = flac.create_libflac_encoder(sampleRate, channels, bitDepth, COMPRESSION_LEVEL);
  check(
    flac.init_encoder_stream(
      encoder,
      (bytes, _, frames) => {
        // What comes without frames is the encoder's own heading, which it can't complete.
        if (frames > 0) encoded.push(bytes);
      },
      (metadata) => {
        summary = metadata;
      },
    ) === 0,
  );

  function takeEncoded(): Uint8Array {
    const bytes = Buffer.concat(encoded);
    encoded = [];
    return bytes;
  }

  return {
    headingBytes: HEADING_BYTES,
    encode(samples) {
      // The encoder counts samples per channel: 2048 interleaved stereo values are 1024. Each call
      // must therefore hold whole frames.
      check(flac.FLAC__stream_encoder_process_interleaved(encoder, toWhole(samples), samples.length / channels));
      return takeEncoded();
    },
    finish() {
      check(flac.FLAC__stream_encoder_finish(encoder));
      if (!summary) throw failure();
      // Finishing flushes the last block through the callback, so the rest can only be taken
      // afterwards.
      return { rest: takeEncoded(), heading: describeStream(summary, { channels, sampleRate }, bitDepth, frameCount) };
    },
  };
}

function describeStream(
  summary: StreamMetadata,
  { channels, sampleRate }: SoundShape,
  bitDepth: number,
  frameCount: number,
): Uint8Array {
  const heading = Buffer.alloc(HEADING_BYTES);
  heading.write("fLaC", 0);
  // The description is the first block and, by its highest bit, the last before the sound.
  heading.writeUInt32BE(0x80000000 + HEADING_BYTES - 8, 4);
  heading.writeUInt16BE(summary.min_blocksize, 8);
  heading.writeUInt16BE(summary.max_blocksize, 10);
  heading.writeUIntBE(summary.min_framesize, 12, 3);
  heading.writeUIntBE(summary.max_framesize, 15, 3);
  // Packs 64 bits: 20 for the rate, 3 for channels less one, 5 for bit depth less one, 36 for the
  // frame count. Stereo at 16 bits stores 1 and 15. Ordinary shifts would cut this to 32 bits,
  // hence BigInt.
  const layout = (BigInt(sampleRate) << 44n) | (BigInt(channels - 1) << 41n) | (BigInt(bitDepth - 1) << 36n);
  heading.writeBigUInt64BE(layout | BigInt(frameCount), 18);
  // 32 hex digits become 16 bytes, which fill the heading exactly to byte 42.
  heading.write(summary.md5sum, 26, "hex");
  return heading;
}

function check(succeeded: boolean) {
  if (!succeeded) throw failure();
}

function failure(): EncodeError {
  return new EncodeError("encode_failed", "The FLAC encoder failed.");
}

import type { CompressedLayout } from "./compressedLayout.ts";
import { damaged } from "./soundFileError.ts";

/** More than any frame needs. */
const MAX_FRAME_BYTES = 1 << 18;

/** `at` is where the content of the STREAMINFO block begins. */
export function readFlacLayout(data: DataView, at: number): CompressedLayout {
  // 20 bits for the rate, 3 for the channels, 5 for the bits of a sample, 36 for the frames.
  const packed = data.getBigUint64(at + 10);
  const frameCount = Number(packed & 0xf_ffff_ffffn);
  const channels = Number((packed >> 41n) & 7n) + 1;
  // What two channels differ by needs one bit more than they do, for which the decoder has no room: it would give noise.
  const bits = Number((packed >> 36n) & 31n) + 1;
  if (channels === 2 && bits === 32) throw damaged("A FLAC file in stereo with 32 bits can't be read.");
  return {
    channels,
    sampleRate: Number(packed >> 44n),
    frameCount,
    isExact: frameCount > 0,
    isCutOff: frameCount === 0 && !endsWithFrame(data),
    neededBytes: data.byteLength,
  };
}

/**
 * Recorders that write as they go leave the length out. Then only the check sum at the end of the last frame tells: from
 * there back to the frame's start it comes to nothing.
 */
function endsWithFrame(data: DataView): boolean {
  const end = data.byteLength;
  let sum = 0;
  for (let at = end - 1; at >= Math.max(0, end - MAX_FRAME_BYTES); at--) {
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? ((sum ^ 0x8005) >> 1) | 0x8000 : sum >> 1;
    sum ^= data.getUint8(at) << 8;
    if (sum === 0 && data.getUint8(at) === 0xff && (data.getUint8(at + 1) & 0xfe) === 0xf8) return true;
  }
  return false;
}

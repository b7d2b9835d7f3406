import type { CompressedLayout } from "./compressedLayout.ts";

/** `at` is where the content of the STREAMINFO block begins. */
export function readFlacLayout(data: DataView, at: number): CompressedLayout {
  // 20 bits for the rate, 3 for the channels, 5 for the bits of a sample, 36 for the frames.
  const packed = data.getBigUint64(at + 10);
  const frameCount = Number(packed & 0xf_ffff_ffffn);
  return {
    channels: Number((packed >> 41n) & 7n) + 1,
    sampleRate: Number(packed >> 44n),
    frameCount,
    isExact: frameCount > 0,
    neededBytes: data.byteLength,
  };
}

import type { CompressedLayout } from "./compressedLayout.ts";
import { damaged } from "./soundFileError.ts";

interface Frame {
  bytes: number;
  frameCount: number;
  sampleRate: number;
  channels: number;
}

/** Sample rates by the version number in the header; number 1 is reserved. */
const SAMPLE_RATES = [[11_025, 12_000, 8_000], [], [22_050, 24_000, 16_000], [44_100, 48_000, 32_000]];
const MPEG1 = 3;
const LAYER3 = 1;
const MPEG1_KBPS = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];
const MPEG2_KBPS = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
/** How far to search for the first frame, behind whatever else the file begins with. */
const MAX_LEAD_BYTES = 1 << 20;

export function readMp3Layout(data: DataView, start: number, maxSeconds: number): CompressedLayout {
  let at = findFirstFrame(data, start);
  const first = frameAt(data, at);
  if (!first) throw damaged("This is no sound file, or one of a kind that can't be read.");
  const { sampleRate, channels } = first;
  let frameCount = 0;
  let neededBytes = data.byteLength;
  for (let frame: Frame | undefined = first; frame; frame = frameAt(data, at)) {
    at += frame.bytes;
    frameCount += frame.frameCount;
    if (frameCount >= maxSeconds * sampleRate) neededBytes = Math.min(neededBytes, at);
  }
  return { channels, sampleRate, frameCount, isExact: false, neededBytes };
}

/** Bytes that look like a frame count as one only when another frame follows, or the end of the file. */
function findFirstFrame(data: DataView, start: number): number {
  const end = Math.min(data.byteLength, start + MAX_LEAD_BYTES);
  for (let at = start; at < end; at++) {
    const frame = data.getUint8(at) === 0xff ? frameAt(data, at) : undefined;
    if (frame && (at + frame.bytes === data.byteLength || frameAt(data, at + frame.bytes))) return at;
  }
  return end;
}

function frameAt(data: DataView, at: number): Frame | undefined {
  if (at + 4 > data.byteLength) return;
  const header = data.getUint32(at);
  const version = (header >> 19) & 3;
  const sampleRate = SAMPLE_RATES[version][(header >> 10) & 3];
  const kbps = (version === MPEG1 ? MPEG1_KBPS : MPEG2_KBPS)[(header >> 12) & 15];
  if (header >>> 21 !== 0x7ff || ((header >> 17) & 3) !== LAYER3 || !sampleRate || !kbps) return;
  const frameCount = version === MPEG1 ? 1152 : 576;
  const padding = (header >> 9) & 1;
  const bytes = Math.floor((frameCount * kbps * 125) / sampleRate) + padding;
  return { bytes, frameCount, sampleRate, channels: ((header >> 6) & 3) === 3 ? 1 : 2 };
}

import { ChatAttachmentListeningError } from "./chatAttachmentErrors.ts";

// The header of an MPEG audio frame, as far as Layer III needs it.

interface Mp3Frame {
  readonly offset: number;
  readonly length: number;
  readonly samples: number;
  readonly sampleRate: number;
}

interface MpegVersion {
  readonly samples: number;
  readonly sampleRates: readonly number[];
  /** In kbit/s, for the indices from 1. */
  readonly bitRates: readonly number[];
}

const MPEG_1_BIT_RATES = [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];
const MPEG_2_BIT_RATES = [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
/** By the two bits of the header; one value is reserved. */
const VERSIONS: readonly (MpegVersion | undefined)[] = [
  { samples: 576, sampleRates: [11025, 12000, 8000], bitRates: MPEG_2_BIT_RATES },
  undefined,
  { samples: 576, sampleRates: [22050, 24000, 16000], bitRates: MPEG_2_BIT_RATES },
  { samples: 1152, sampleRates: [44100, 48000, 32000], bitRates: MPEG_1_BIT_RATES },
];
const LAYER_III = 1;

/** The frame that begins at an offset, or nothing when none does or it is cut off. */
export function mp3FrameAt(bytes: Uint8Array, offset: number): Mp3Frame | undefined {
  if (bytes.length - offset < 4) return undefined;
  const [sync, kind, rates] = [bytes[offset]!, bytes[offset + 1]!, bytes[offset + 2]!];
  if (sync !== 0xff || kind >> 5 !== 0b111 || ((kind >> 1) & 0b11) !== LAYER_III) return undefined;
  const version = VERSIONS[(kind >> 3) & 0b11];
  const bitRate = version?.bitRates[(rates >> 4) - 1];
  const sampleRate = version?.sampleRates[(rates >> 2) & 0b11];
  if (!version || !bitRate || !sampleRate) return undefined;
  const { samples } = version;
  const length = Math.floor(((samples / 8) * bitRate * 1000) / sampleRate) + ((rates >> 1) & 1);
  return offset + length <= bytes.length ? { offset, length, samples, sampleRate } : undefined;
}

/** How long the tag before the first frame is. */
export function id3v2Length(bytes: Uint8Array): number {
  if (bytes.length < 10 || latin1(bytes.subarray(0, 3)) !== "ID3") return 0;
  const [flags, ...size] = bytes.subarray(5, 10);
  const footer = flags! & 0b10000 ? 10 : 0;
  return 10 + ((size[0]! << 21) | (size[1]! << 14) | (size[2]! << 7) | size[3]!) + footer;
}

/** The first frame of a file may tell of the others instead of sounding. */
export function isInfoFrame(bytes: Uint8Array, { offset, length }: Mp3Frame): boolean {
  return /Xing|Info/.test(latin1(bytes.subarray(offset, offset + Math.min(length, 64))));
}

const latin1 = (bytes: Uint8Array): string => Buffer.from(bytes).toString("latin1");

/** Cuts an MP3 between two frames, so that it needn't be encoded again. At least one frame stays. */
export function trimMp3ToSeconds(bytes: Uint8Array, maxSeconds: number): { bytes: Uint8Array; seconds: number } {
  let start = id3v2Length(bytes);
  const opening = mp3FrameAt(bytes, start);
  if (opening && isInfoFrame(bytes, opening)) start += opening.length;
  const first = mp3FrameAt(bytes, start);
  if (!first) throw new ChatAttachmentListeningError("undecodable", "The listening MP3 has no audio frames");
  const { sampleRate } = first;
  const budget = Math.floor(maxSeconds * sampleRate);
  let end = start + first.length;
  let samples = first.samples;
  for (;;) {
    const frame = mp3FrameAt(bytes, end);
    if (frame?.sampleRate !== sampleRate || samples + frame.samples > budget) break;
    end += frame.length;
    samples += frame.samples;
  }
  return { bytes: bytes.slice(start, end), seconds: samples / sampleRate };
}

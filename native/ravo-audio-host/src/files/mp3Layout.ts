import { type CompressedLayout, type CompressedParts, startsWith } from "./compressedLayout.ts";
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
/** How far to search for the next frame, behind whatever else a file begins with: a joined one has pictures in its middle. */
const MAX_LEAD_BYTES = 1 << 24;
/** Decoded in one go, an hour would fill more than a gigabyte, beside the one that its sound needs. */
const PART_SECONDS = 300;
/** A frame may go on in the bytes of those before it: of up to nine, where these are small. */
const LEAD_FRAMES = 32;
/** Any decoder is late by so much, which encoders count as a part of the silence behind the sound. */
const DECODER_DELAY = 529;
/** A title in the old form, which may stand behind the sound. */
const ID3V1_BYTES = 128;

export function readMp3Layout(data: DataView, start: number, maxSeconds: number): CompressedLayout {
  let at = findFirstFrame(data, start);
  const first = frameAt(data, at);
  if (!first) throw damaged("This is no sound file, or one of a kind that can't be read.");
  const { sampleRate, channels } = first;
  let frameCount = 0;
  let neededBytes = data.byteLength;
  const starts: number[] = [];
  let isJoined = false;
  /** Of a file that was joined from others, and goes on at another rate, or in mono: the decoder ends there. */
  let otherFrames = 0;
  for (let frame: Frame | undefined = first; frame; frame = frameAt(data, at)) {
    starts.push(at);
    if (frame.sampleRate !== sampleRate || frame.channels !== channels) otherFrames += frame.frameCount;
    at += frame.bytes;
    frameCount += frame.frameCount;
    if (frameCount >= maxSeconds * sampleRate) neededBytes = Math.min(neededBytes, at);
    // A file that was joined from others has their titles between its frames.
    const next = frameAt(data, at) ? at : findFirstFrame(data, at);
    if (next === at || !frameAt(data, next)) continue;
    isJoined = true;
    at = next;
  }
  const facts = readFacts(data, starts[0], first);
  const missingFrames = (facts?.count ?? 0) - (starts.length - 1);
  const isLonger = facts?.count !== undefined && missingFrames < 0;
  // What was recorded from a station begins amid a frame as well, and has no facts.
  const endsAmidFrame = at > data.byteLength && (start > 0 || starts[0] === 0);
  // Encoders don't agree on whether the frame with the facts counts, too. Those of a joined file are about its first part.
  const lacksEnd =
    facts?.count === undefined || isLonger ? endsAmidFrame : missingFrames * first.frameCount > sampleRate;
  const isCutOff = lacksEnd || otherFrames > sampleRate;
  const parts = isJoined || isLonger || otherFrames > 0 ? undefined : readParts(data, [...starts, at], first, facts);
  const misleadingBytes = isLonger ? facts.at : undefined;
  return { channels, sampleRate, frameCount, isExact: false, isCutOff, neededBytes, parts, misleadingBytes };
}

/** None for a short file, and for one of which only the decoder knows how long it is. */
function readParts(
  data: DataView,
  starts: readonly number[],
  first: Frame,
  facts: Facts | undefined,
): CompressedParts | undefined {
  const count = starts.length - 1;
  const partCount = Math.floor((PART_SECONDS * first.sampleRate) / first.frameCount);
  if (count <= partCount || data.byteLength - starts[count] > ID3V1_BYTES) return;
  if (facts && facts.count !== count - 1) return;
  const list = [{ start: 0, end: starts[partCount], leadFrames: 0 }];
  for (let from = partCount; from < count; from += partCount) {
    const end = starts[Math.min(count, from + partCount)];
    list.push({ start: starts[from - LEAD_FRAMES], end, leadFrames: LEAD_FRAMES * first.frameCount });
  }
  const soundOf = (frames: number) => (facts ? frames - 1 : frames) * first.frameCount;
  const head = { end: starts[LEAD_FRAMES], frameCount: soundOf(LEAD_FRAMES) };
  return { list, frameCount: soundOf(count), head, silenceBehind: facts?.silenceBehind ?? 0 };
}

interface Facts {
  readonly at: number;
  readonly count: number | undefined;
  readonly silenceBehind: number;
}

/** The first frame may hold no sound, but facts about the file. */
function readFacts(data: DataView, at: number, { frameCount, channels }: Frame): Facts | undefined {
  const start = at + 4 + (frameCount === 1152 ? [17, 32] : [9, 17])[channels - 1];
  if (!startsWith(data, start, "Xing") && !startsWith(data, start, "Info")) return;
  const flags = data.getUint32(start + 4);
  const encoder = start + 8 + [4, 4, 100, 4].reduce((sum, bytes, bit) => sum + ((flags >> bit) & 1) * bytes, 0);
  return {
    at: start,
    count: flags & 1 ? data.getUint32(start + 8) : undefined,
    silenceBehind: Math.max(0, (data.getUint32(encoder + 20) & 0xfff) - DECODER_DELAY),
  };
}

/** Bytes that look like a frame count as one only when another frame follows, or the end of the file. */
export function findFirstFrame(data: DataView, start: number): number {
  const end = Math.min(data.byteLength, start + MAX_LEAD_BYTES);
  for (let at = start; at < end; at++) {
    const frame = data.getUint8(at) === 0xff ? frameAt(data, at) : undefined;
    if (frame && (at + frame.bytes === data.byteLength || frameAt(data, at + frame.bytes))) return at;
  }
  return end;
}

export function frameAt(data: DataView, at: number): Frame | undefined {
  return at + 4 > data.byteLength ? undefined : frameOf(data.getUint32(at));
}

export function frameOf(header: number): Frame | undefined {
  const version = (header >> 19) & 3;
  const sampleRate = SAMPLE_RATES[version][(header >> 10) & 3];
  const kbps = (version === MPEG1 ? MPEG1_KBPS : MPEG2_KBPS)[(header >> 12) & 15];
  if (header >>> 21 !== 0x7ff || ((header >> 17) & 3) !== LAYER3 || !sampleRate || !kbps) return;
  const frameCount = version === MPEG1 ? 1152 : 576;
  const padding = (header >> 9) & 1;
  const bytes = Math.floor((frameCount * kbps * 125) / sampleRate) + padding;
  return { bytes, frameCount, sampleRate, channels: ((header >> 6) & 3) === 3 ? 1 : 2 };
}

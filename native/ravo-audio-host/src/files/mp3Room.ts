import { startsWith } from "./compressedLayout.ts";
import { findFirstFrame, frameAt, frameOf } from "./mp3Layout.ts";

const PADDING = 0x200;
const NEXT_BIT_RATE = 0x1000;

/**
 * The decoder leaves out a frame whose last part is empty when the others fill its room to the last bit, and all behind
 * it would come too early. So it is with a voice in stereo at an average bit rate: its second channel adds nothing to the
 * first. Such frames get a little more room here. Nothing refers to it, since none of the next one's sound lies there.
 */
export function withRoomBehindParts(file: Buffer<ArrayBuffer>, start: number): Buffer<ArrayBuffer> {
  const data = new DataView(file.buffer, file.byteOffset, file.length);
  if (startsWith(data, start, "fLaC") || startsWith(data, start, "OggS")) return file;
  const pieces: Uint8Array[] = [];
  let copied = 0;
  let at = findFirstFrame(data, start);
  for (let frame = frameAt(data, at); frame; frame = frameAt(data, at)) {
    const end = at + frame.bytes;
    if (end <= file.length && lacksRoom(data, at, end)) {
      const header = data.getUint32(at);
      const larger = Buffer.alloc(4);
      larger.writeUInt32BE(header & PADDING ? header + NEXT_BIT_RATE : header + PADDING);
      // There is none above the highest bit rate.
      const room = (frameOf(larger.readUInt32BE())?.bytes ?? 0) - frame.bytes;
      if (room > 0) pieces.push(file.subarray(copied, at), larger, file.subarray(at + 4, end), Buffer.alloc(room));
      if (room > 0) copied = end;
    }
    at = frameAt(data, end) ? end : findFirstFrame(data, end);
  }
  return copied === 0 ? file : Buffer.concat([...pieces, file.subarray(copied)]);
}

/** Reads how many bits each part has: one for each channel, and in the larger frames two. */
function lacksRoom(data: DataView, at: number, end: number): boolean {
  const header = data.getUint32(at);
  const isMono = ((header >> 6) & 3) === 3;
  const isLarge = ((header >> 19) & 3) === 3;
  const facts = at + (header & 0x10000 ? 4 : 6);
  const [factBytes, firstBit] = isLarge ? (isMono ? [17, 18] : [32, 20]) : isMono ? [9, 9] : [17, 10];
  if (facts + factBytes > end) return false;
  const bitsAt = (bit: number, count: number) => {
    const byte = facts + (bit >> 3);
    const three = (data.getUint8(byte) << 16) | (data.getUint8(byte + 1) << 8) | data.getUint8(byte + 2);
    return (three >> (24 - (bit & 7) - count)) & ((1 << count) - 1);
  };
  const partCount = (isMono ? 1 : 2) * (isLarge ? 2 : 1);
  const parts = Array.from({ length: partCount }, (_, part) => bitsAt(firstBit + part * (isLarge ? 59 : 63), 12));
  const bytesBefore = bitsAt(0, isLarge ? 9 : 8);
  const room = 8 * (bytesBefore + end - facts - factBytes);
  return parts[partCount - 1] === 0 && parts.reduce((sum, bits) => sum + bits) === room;
}

export const MP3_FRAME_SAMPLES = 1152;

/** How much silence the encoder puts before the sound. */
const ENCODER_DELAY = 576;
const STEREO_SIDE_BYTES = 32;
const MONO_SIDE_BYTES = 17;
const MONO = 3;
const SEEK_POINTS = 100;

interface Mp3Summary {
  /** The four bytes that each frame begins with. */
  firstHeader: Uint8Array;
  /** Of the sound before it was encoded. */
  frameCount: number;
  bitrateKbps: number;
  sampleRate: number;
  soundBytes: number;
  soundChecksum: number;
}

/**
 * A silent first frame that tells players how long the sound is and where in the first and last frames it begins and
 * ends. Without it, loops would have gaps.
 */
export function describeMp3(summary: Mp3Summary): Uint8Array {
  const { firstHeader, frameCount, bitrateKbps, sampleRate, soundBytes, soundChecksum } = summary;
  const bytesPerFrame = (MP3_FRAME_SAMPLES * bitrateKbps * 125) / sampleRate;
  const mp3Frames = Math.round(soundBytes / bytesPerFrame);
  const silenceAtEnd = mp3Frames * MP3_FRAME_SAMPLES - ENCODER_DELAY - frameCount;

  const heading = Buffer.alloc(Math.floor(bytesPerFrame));
  heading.set(firstHeader);
  // Other frames may be a byte longer.
  heading[2] &= ~2;
  let at = 4 + (heading[3] >> 6 === MONO ? MONO_SIDE_BYTES : STEREO_SIDE_BYTES);
  at += heading.write("Info", at);
  // Says that the frames, the bytes, the points to seek to and the quality follow.
  at = heading.writeUInt32BE(15, at);
  at = heading.writeUInt32BE(mp3Frames, at);
  at = heading.writeUInt32BE(heading.length + soundBytes, at);
  for (let point = 0; point < SEEK_POINTS; point++) heading[at++] = (point * 256) / SEEK_POINTS;
  at += 4;
  // Players look for this name before they believe the rest.
  at += heading.write("LAME3.100", at);
  const constantBitrate = 1;
  heading[at] = constantBitrate;
  heading[at + 11] = Math.min(bitrateKbps, 255);
  heading.writeUIntBE((ENCODER_DELAY << 12) | silenceAtEnd, at + 12, 3);
  heading.writeUInt32BE(heading.length + soundBytes, at + 19);
  heading.writeUInt16BE(soundChecksum, at + 23);
  heading.writeUInt16BE(checksum(heading.subarray(0, at + 25)), at + 25);
  return heading;
}

/** A CRC-16, which can go on from what came before. */
export function checksum(bytes: Uint8Array, before = 0): number {
  let sum = before;
  for (let index = 0; index < bytes.length; index++) sum = (sum >> 8) ^ CHECKSUMS[(sum ^ bytes[index]) & 255];
  return sum;
}

const CHECKSUMS = Uint16Array.from({ length: 256 }, (_, byte) => {
  let sum = byte;
  for (let bit = 0; bit < 8; bit++) sum = (sum >> 1) ^ (sum & 1 ? 0xa001 : 0);
  return sum;
});

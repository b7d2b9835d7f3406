import { readFile } from "node:fs/promises";
import { INCOMPLETE_SOUND_MESSAGE } from "@corvane/agent/audioEngine";
import { collectGarbage } from "../host/device/collectGarbage.ts";
import { type CompressedLayout, type CompressedParts, startsWith } from "./compressedLayout.ts";
import { readFlacLayout } from "./flacLayout.ts";
import { readMp3Layout } from "./mp3Layout.ts";
import { withRoomBehindParts } from "./mp3Room.ts";
import { readOggLayout } from "./oggLayout.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";
import type { SoundSource } from "./soundSource.ts";

/** The part of the decoder that is used here. Its interface is that of the Web Audio API. */
interface Decoder {
  OfflineAudioContext: new (
    channels: number,
    length: number,
    sampleRate: number,
  ) => { decodeAudioData(file: ArrayBuffer): Promise<DecodedSound> };
}

interface DecodedSound {
  readonly length: number;
  readonly numberOfChannels: number;
  copyFromChannel(output: Float32Array, channel: number, start: number): void;
}

/**
 * A constant of type `string`, so that the compiler doesn't load the package's types: they would bring the browser's
 * types into the whole project.
 */
const DECODER: string = "node-web-audio-api";

/**
 * Most compressed files are decoded in one go, in memory that holds all of their sound: this is enough for 90 minutes in
 * stereo.
 */
const MAX_DECODED_BYTES = 2 ** 31;
const BLOCK_FRAMES = 1 << 16;

/** Decoded in addition, since decoders drop a little of the sound where a file is cut off. */
const SPARE_SECONDS = 1;
/** A title in the form of MP3 files, which some programs put behind the sound of FLAC files, too. */
const ID3V1_BYTES = 128;

/** Decodes a FLAC, Ogg or MP3 file, as far as the seconds asked for need it. */
export async function openCompressedSound(path: string, maxSeconds: number): Promise<SoundSource> {
  const content = withoutFlacTitle(await readFile(path));
  const file = withRoomBehindParts(content, tagBytes(dataOf(content)));
  const layout = readLayout(dataOf(file), maxSeconds + SPARE_SECONDS);
  const { sampleRate, neededBytes } = layout;
  const isWhole = neededBytes === file.length;
  const neededFrames = isWhole ? layout.frameCount : (maxSeconds + SPARE_SECONDS) * sampleRate;
  if (neededFrames * layout.channels * Float32Array.BYTES_PER_ELEMENT > MAX_DECODED_BYTES) {
    throw new SoundFileError("too_large", "The file is too long to be decoded.");
  }

  const needed =
    isWhole && file.length === file.buffer.byteLength
      ? file.buffer
      : file.buffer.slice(file.byteOffset, file.byteOffset + neededBytes);
  if (layout.misleadingBytes !== undefined) new Uint8Array(needed, layout.misleadingBytes, 4).fill(0);
  if (isWhole && layout.parts) return await soundOfParts(needed, layout, layout.parts);
  const sound = await decode(needed, sampleRate);
  // Nearly always a copy that wasn't finished. Another copy also helps where a part in the middle can't be decoded.
  if (layout.isExact && sound.length < layout.frameCount) throw damaged(INCOMPLETE_SOUND_MESSAGE);
  if (layout.isExact && sound.length > layout.frameCount) throw damaged("The file holds more sound than it says.");
  if (sound.length === 0) throw damaged("The file holds no sound.");
  const channels = sound.numberOfChannels;
  return {
    channels,
    sampleRate,
    frameCount: isWhole ? sound.length : layout.frameCount,
    isCutOff: layout.isCutOff,
    blocks: () => blocksOf(sound, 0, sound.length),
  };
}

async function* blocksOf(sound: DecodedSound, from: number, end: number): AsyncGenerator<Float32Array[]> {
  for (let start = from; start < end; start += BLOCK_FRAMES) {
    const frames = Math.min(BLOCK_FRAMES, end - start);
    yield Array.from({ length: sound.numberOfChannels }, (_, channel) => {
      const block = new Float32Array(frames);
      sound.copyFromChannel(block, channel, start);
      return block;
    });
  }
}

/** Needs no more memory than for one of them. */
async function soundOfParts(
  file: ArrayBuffer,
  { channels, sampleRate, isCutOff }: CompressedLayout,
  { list, head, silenceBehind, ...parts }: CompressedParts,
): Promise<SoundSource> {
  const leftOut = head.frameCount - (await decode(file.slice(0, head.end), sampleRate)).length;
  const frameCount = parts.frameCount - (leftOut > 0 ? leftOut + silenceBehind : 0);
  async function* blocks() {
    let framesLeft = frameCount;
    for (const { start, end, leadFrames } of list) {
      const part = await decode(file.slice(start, end), sampleRate);
      for await (const block of blocksOf(part, leadFrames, Math.min(part.length, leadFrames + framesLeft))) {
        framesLeft -= block[0].length;
        yield block;
      }
      // What was decoded counts as a few bytes: left to itself, it would stay until the end.
      collectGarbage();
    }
  }
  return { channels, sampleRate, frameCount, isCutOff, blocks };
}

function dataOf(file: Buffer): DataView {
  return new DataView(file.buffer, file.byteOffset, file.length);
}

/** The decoder takes such a title for the end of the last frame, and drops both. */
function withoutFlacTitle(file: Buffer<ArrayBuffer>): Buffer<ArrayBuffer> {
  const data = dataOf(file);
  const hasTitle = startsWith(data, file.length - ID3V1_BYTES, "TAG") && startsWith(data, tagBytes(data), "fLaC");
  return hasTitle ? file.subarray(0, -ID3V1_BYTES) : file;
}

function readLayout(data: DataView, maxSeconds: number): CompressedLayout {
  const start = tagBytes(data);
  if (startsWith(data, start, "fLaC")) return readFlacLayout(data, start + 8);
  if (startsWith(data, start, "OggS")) return readOggLayout(data, start, maxSeconds);
  return readMp3Layout(data, start, maxSeconds);
}

/**
 * The length of an ID3 tag, which may stand before the sound with titles and pictures. It is written with seven bits to
 * a byte.
 */
function tagBytes(data: DataView): number {
  if (!startsWith(data, 0, "ID3")) return 0;
  const length = [6, 7, 8, 9].reduce((sum, at) => sum * 128 + (data.getUint8(at) & 127), 0);
  const hasFooter = (data.getUint8(5) & 0x10) !== 0;
  return 10 + length + (hasFooter ? 10 : 0);
}

/** The decoder resamples to the rate of its context, so that has to be the file's own. */
async function decode(file: ArrayBuffer, sampleRate: number): Promise<DecodedSound> {
  const { OfflineAudioContext }: Decoder = await import(DECODER);
  try {
    return await new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(file);
  } catch (error) {
    throw damaged("The file is damaged, or of a kind that can't be read.", error);
  }
}

import { INCOMPLETE_SOUND_MESSAGE } from "@corvane/agent/audioEngine";
import { damaged, SoundFileError } from "./soundFileError.ts";

/** Where in an uncompressed file the sound is, and how its samples are encoded. */
export interface PcmLayout {
  readonly channels: number;
  readonly sampleRate: number;
  readonly frameCount: number;
  /** In bytes from the start of the file. */
  readonly dataStart: number;
  readonly sampleBytes: number;
  /** Reads the sample at a byte position, as a number from -1 to 1. */
  readonly readSample: ReadSample;
}

type ReadSample = (data: DataView, at: number) => number;

export interface PcmDescription {
  channels: number;
  sampleRate: number;
  bits: number;
  encoding: "signed" | "unsigned" | "float";
  isLittleEndian: boolean;
  dataStart: number;
  /** The length that the file states, which may be wrong. */
  dataBytes: number;
  fileBytes: number;
}

/** No recording has a rate outside these; a damaged heading could ask for hours of sound from a few bytes. */
const MIN_SAMPLE_RATE = 1_000;
const MAX_SAMPLE_RATE = 1_000_000;
/** Some programs count the file's headings as sound, too. */
const MISCOUNTED_BYTES = 128;

/** Checks what the file's headings say against its real length. */
export function describePcm(description: PcmDescription): PcmLayout {
  const { channels, sampleRate, dataStart, dataBytes, fileBytes } = description;
  const sampleBytes = Math.ceil(description.bits / 8);
  const readSample = sampleReader(description, sampleBytes);
  if (!readSample) {
    throw new SoundFileError("unsupported_format", `Sound of ${description.bits} bits can't be read.`);
  }
  if (channels === 0 || !(sampleRate >= MIN_SAMPLE_RATE && sampleRate <= MAX_SAMPLE_RATE))
    throw damaged("The file's description of its sound makes no sense.");
  const frameBytes = channels * sampleBytes;
  const statedFrames = Math.floor(dataBytes / frameBytes);
  if (statedFrames === 0) throw damaged("The file holds no sound.");
  const frameCount = Math.min(statedFrames, Math.floor((fileBytes - dataStart) / frameBytes));
  if (frameCount <= 0 || (statedFrames - frameCount) * frameBytes > MISCOUNTED_BYTES) {
    throw damaged(INCOMPLETE_SOUND_MESSAGE);
  }
  return { channels, sampleRate, frameCount, dataStart, sampleBytes, readSample };
}

function sampleReader({ encoding, isLittleEndian }: PcmDescription, bytes: number): ReadSample | undefined {
  if (encoding === "float") {
    if (bytes === 4) return (data, at) => finite(data.getFloat32(at, isLittleEndian));
    return bytes === 8 ? (data, at) => finite(data.getFloat64(at, isLittleEndian)) : undefined;
  }
  switch (bytes) {
    case 1:
      return encoding === "unsigned"
        ? (data, at) => (data.getUint8(at) - 128) / 2 ** 7
        : (data, at) => data.getInt8(at) / 2 ** 7;
    case 2:
      return (data, at) => data.getInt16(at, isLittleEndian) / 2 ** 15;
    case 3:
      return isLittleEndian
        ? (data, at) => ((data.getInt8(at + 2) << 16) | data.getUint16(at, true)) / 2 ** 23
        : (data, at) => ((data.getInt8(at) << 16) | data.getUint16(at + 1)) / 2 ** 23;
    case 4:
      return (data, at) => data.getInt32(at, isLittleEndian) / 2 ** 31;
  }
}

/** A sample that isn't a number would silence everything that it is mixed with. */
function finite(sample: number): number {
  return Number.isFinite(sample) ? sample : 0;
}

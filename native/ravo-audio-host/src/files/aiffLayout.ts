import type { FileHandle } from "node:fs/promises";
import { findChunks, readBytes } from "./chunks.ts";
import { describePcm, type PcmDescription, type PcmLayout } from "./pcmLayout.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";

/** The sample encodings that a file may name, by their codes in it. */
const ENCODINGS: Readonly<Record<string, Partial<PcmDescription>>> = {
  NONE: {},
  twos: {},
  in24: { bits: 24 },
  in32: { bits: 32 },
  sowt: { isLittleEndian: true },
  "raw ": { encoding: "unsigned" },
  fl32: { encoding: "float", bits: 32 },
  FL32: { encoding: "float", bits: 32 },
  fl64: { encoding: "float", bits: 64 },
  FL64: { encoding: "float", bits: 64 },
};

/** `isCompressed` is true for AIFF-C, the later form of the format, which names the encoding of its samples. */
export async function readAiffLayout(file: FileHandle, fileBytes: number, isCompressed: boolean): Promise<PcmLayout> {
  const chunks = await findChunks(file, fileBytes, false);
  const common = chunks.get("COMM");
  const data = chunks.get("SSND");
  if (!common || common.bytes < (isCompressed ? 22 : 18) || !data) {
    throw damaged("The AIFF file has no sound, or doesn't say what it is like.");
  }

  const fields = await readBytes(file, common.start, isCompressed ? 22 : 18);
  const name = isCompressed ? String.fromCharCode(...new Uint8Array(fields.buffer, 18, 4)) : "NONE";
  const encoding = Object.hasOwn(ENCODINGS, name) ? ENCODINGS[name] : undefined;
  if (!encoding) {
    throw new SoundFileError("unsupported_format", "The AIFF file is compressed in a way that can't be read.");
  }
  const offset = (await readBytes(file, data.start, 4)).getUint32(0);
  const description: PcmDescription = {
    channels: fields.getUint16(0),
    sampleRate: Math.round(readExtended(fields, 8)),
    bits: fields.getUint16(6),
    encoding: "signed",
    isLittleEndian: false,
    dataStart: data.start + 8 + offset,
    dataBytes: 0,
    fileBytes,
    ...encoding,
  };
  const frameBytes = description.channels * Math.ceil(description.bits / 8);
  return describePcm({ ...description, dataBytes: fields.getUint32(2) * frameBytes });
}

/** Reads the sample rate, a floating-point number of 80 bits: sign and exponent, then all 64 bits of the mantissa. */
function readExtended(data: DataView, at: number): number {
  const exponent = data.getUint16(at) - 16_383;
  return (data.getUint32(at + 2) + data.getUint32(at + 6) / 2 ** 32) * 2 ** (exponent - 31);
}

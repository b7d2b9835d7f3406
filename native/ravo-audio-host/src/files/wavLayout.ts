import type { FileHandle } from "node:fs/promises";
import { findChunks, readBytes } from "./chunks.ts";
import { describePcm, type PcmLayout } from "./pcmLayout.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";

const PCM = 1;
const FLOAT = 3;
const EXTENSIBLE = 0xfffe;
/** Programs that write into a pipe can't know the length and give one this large, or larger. */
const UNKNOWN_BYTES = 0x7fff_0000;

export async function readWavLayout(file: FileHandle, fileBytes: number): Promise<PcmLayout> {
  const chunks = await findChunks(file, fileBytes, true);
  const format = chunks.get("fmt ");
  const data = chunks.get("data");
  if (!format || format.bytes < 16 || !data)
    throw damaged("The WAV file has no sound, or doesn't say what it is like.");

  const fields = await readBytes(file, format.start, Math.min(format.bytes, 40));
  let kind = fields.getUint16(0, true);
  // The extended form names the same kinds, further behind.
  if (kind === EXTENSIBLE && fields.byteLength >= 26) kind = fields.getUint16(24, true);
  if (kind !== PCM && kind !== FLOAT) {
    throw new SoundFileError("unsupported_format", "The WAV file is compressed in a way that can't be read.");
  }
  const bits = fields.getUint16(14, true);
  return describePcm({
    channels: fields.getUint16(2, true),
    sampleRate: fields.getUint32(4, true),
    bits,
    encoding: kind === FLOAT ? "float" : bits <= 8 ? "unsigned" : "signed",
    isLittleEndian: true,
    dataStart: data.start,
    dataBytes: data.bytes >= UNKNOWN_BYTES ? Math.min(data.bytes, fileBytes - data.start) : data.bytes,
    fileBytes,
  });
}

import type { FileHandle } from "node:fs/promises";
import { areChunks, type Chunk, findChunks, readBytes } from "./chunks.ts";
import { describePcm, type PcmLayout } from "./pcmLayout.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";

const PCM = 1;
const FLOAT = 3;
const EXTENSIBLE = 0xfffe;
/** Programs that write into a pipe can't know the length and give one this large, or larger. */
const UNKNOWN_BYTES = 0x7fff_0000;
/** Files that may grow beyond 4 GB keep their lengths in a chunk of its own. */
const IN_DS64 = 0xffff_ffff;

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
    dataBytes: await findDataBytes(file, fileBytes, data, chunks.get("ds64")),
    fileBytes,
  });
}

async function findDataBytes(
  file: FileHandle,
  fileBytes: number,
  { start, bytes }: Chunk,
  longLengths: Chunk | undefined,
): Promise<number> {
  const rest = fileBytes - start;
  if (bytes === IN_DS64 && longLengths && longLengths.bytes >= 16) {
    const dataBytes = (await readBytes(file, longLengths.start + 8, 8)).getBigUint64(0, true);
    return dataBytes === 0n ? rest : Number(dataBytes);
  }
  if (bytes >= UNKNOWN_BYTES) return Math.min(bytes, rest);
  // A recorder writes the length when it ends. One that died before has left all of its sound behind a zero.
  return bytes === 0 && !(await areChunks(file, start, fileBytes, true)) ? rest : bytes;
}

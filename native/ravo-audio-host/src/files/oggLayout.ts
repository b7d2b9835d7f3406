import { type CompressedLayout, startsWith } from "./compressedLayout.ts";
import { readFlacLayout } from "./flacLayout.ts";
import { SoundFileError } from "./soundFileError.ts";

const HEADING_BYTES = 27;
/** The place of a page on which no packet ends. */
const NO_PLACE = -1n;

export function readOggLayout(data: DataView, start: number, maxSeconds: number): CompressedLayout {
  const { channels, sampleRate } = readStream(data, start + HEADING_BYTES + data.getUint8(start + 26));
  const stream = data.getUint32(start + 14);
  let frameCount = 0;
  let neededBytes = data.byteLength;
  for (let at = start; at + HEADING_BYTES <= data.byteLength && startsWith(data, at, "OggS"); ) {
    // Each page says how many frames the stream has up to its end.
    const place = data.getBigInt64(at + 6, true);
    const isOurs = data.getUint32(at + 14) === stream;
    at = endOfPage(data, at);
    if (!isOurs || place === NO_PLACE) continue;
    frameCount = Number(place);
    if (frameCount >= maxSeconds * sampleRate) neededBytes = Math.min(neededBytes, at);
  }
  return { channels, sampleRate, frameCount, isExact: false, neededBytes };
}

function endOfPage(data: DataView, at: number): number {
  const segments = data.getUint8(at + 26);
  let end = at + HEADING_BYTES + segments;
  for (let segment = 0; segment < segments; segment++) end += data.getUint8(at + HEADING_BYTES + segment);
  return end;
}

function readStream(data: DataView, at: number): Pick<CompressedLayout, "channels" | "sampleRate"> {
  if (startsWith(data, at, "\x01vorbis")) {
    return { channels: data.getUint8(at + 11), sampleRate: data.getUint32(at + 12, true) };
  }
  if (startsWith(data, at, "\x7fFLAC")) return readFlacLayout(data, at + 17);
  throw new SoundFileError("unsupported_format", "Of Ogg files only those with Vorbis or FLAC sound can be read.");
}

import { oggPages } from "@corvane/agent/audioEngine";
import { type CompressedLayout, startsWith } from "./compressedLayout.ts";
import { readFlacLayout } from "./flacLayout.ts";
import { SoundFileError } from "./soundFileError.ts";

export function readOggLayout(data: DataView, start: number, maxSeconds: number): CompressedLayout {
  const [first] = oggPages(data, start);
  const { channels, sampleRate } = readStream(data, first.bodyStart);
  let frameCount = 0;
  let neededBytes = data.byteLength;
  let isCutOff = false;
  for (const page of oggPages(data, start)) {
    isCutOff = !page.isLast || page.end > data.byteLength;
    if (page.stream !== first.stream || page.frameCount === undefined) continue;
    frameCount = page.frameCount;
    if (frameCount >= maxSeconds * sampleRate) neededBytes = Math.min(neededBytes, page.end);
  }
  return { channels, sampleRate, frameCount, isExact: false, isCutOff, neededBytes };
}

function readStream(data: DataView, at: number): Pick<CompressedLayout, "channels" | "sampleRate"> {
  if (startsWith(data, at, "\x01vorbis")) {
    return { channels: data.getUint8(at + 11), sampleRate: data.getUint32(at + 12, true) };
  }
  if (startsWith(data, at, "\x7fFLAC")) return readFlacLayout(data, at + 17);
  throw new SoundFileError("unsupported_format", "Of Ogg files only those with Vorbis or FLAC sound can be read.");
}

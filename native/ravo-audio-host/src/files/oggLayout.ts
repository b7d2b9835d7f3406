/*
 * Finds the channels, rate and length of an Ogg sound from its pages, without decoding it. The
 * first page describes the stream, and one pass over all pages then works out the length, whether
 * the end is there, and how many bytes are needed.
 */
import { oggPages } from "@corvane/agent/audioEngine";
import { type CompressedLayout, startsWith } from "./compressedLayout.ts";
import { readFlacLayout } from "./flacLayout.ts";
import { SoundFileError } from "./soundFileError.ts";

/** No page holds as many: a sound that begins there was recorded from a station, which counts since it is on the air. */
const MAX_PAGE_FRAMES = 1 << 20;

export function readOggLayout(data: DataView, start: number, maxSeconds: number): CompressedLayout {
  const [first] = oggPages(data, start);
  const { channels, sampleRate } = readStream(data, first.bodyStart);
  let framesBefore: number | undefined;
  let frameCount = 0;
  let neededBytes = data.byteLength;
  let isCutOff = false;
  for (const page of oggPages(data, start)) {
    // Overwritten by each page, whatever its stream, so the last page decides.
    isCutOff = !page.isLast || page.end > data.byteLength;
    if (page.stream !== first.stream || page.frameCount === undefined) continue;
    // The first page that counts frames settles the offset: if it says 5,000,000, a later page
    // with 5,044,100 gives 44,100 frames.
    if (page.frameCount > 0) framesBefore ??= page.frameCount > MAX_PAGE_FRAMES ? page.frameCount : 0;
    frameCount = page.frameCount - (framesBefore ?? 0);
    // The minimum keeps the end of the first page that reaches maxSeconds.
    if (frameCount >= maxSeconds * sampleRate) neededBytes = Math.min(neededBytes, page.end);
  }
  return { channels, sampleRate, frameCount, isExact: false, isCutOff: isCutOff && !framesBefore, neededBytes };
}

function readStream(data: DataView, at: number): Pick<CompressedLayout, "channels" | "sampleRate"> {
  if (startsWith(data, at, "\x01vorbis")) {
    return { channels: data.getUint8(at + 11), sampleRate: data.getUint32(at + 12, true) };
  }
  if (startsWith(data, at, "\x7fFLAC")) return readFlacLayout(data, at + 17);
  throw new SoundFileError("unsupported_format", "Of Ogg files only those with Vorbis or FLAC sound can be read.");
}

const HEADING_BYTES = 27;
const MARK = 0x4f676753;
const END_OF_STREAM = 4;
/** The place of a page on which no packet ends. */
const NO_PLACE = -1n;

interface OggPage {
  /** Of the stream that it belongs to. */
  readonly stream: number;
  /** Where its sound begins, and where the next page does: past the end of a file that was cut off. */
  readonly bodyStart: number;
  readonly end: number;
  /** Of its stream. The last page of a whole file is always one. */
  readonly isLast: boolean;
  /** Of the whole stream up to here; nothing on a page that says nothing of it. */
  readonly frameCount?: number;
}

/** An Ogg file says on its pages how long its sound is. Decoders disagree about the end of short ones. */
export function* oggPages(data: DataView, start = 0): Generator<OggPage> {
  for (let at = start; at + HEADING_BYTES <= data.byteLength && data.getUint32(at) === MARK; ) {
    const place = data.getBigInt64(at + 6, true);
    const segments = data.getUint8(at + 26);
    const bodyStart = at + HEADING_BYTES + segments;
    let end = bodyStart;
    for (let segment = at + HEADING_BYTES; segment < bodyStart; segment++) end += data.getUint8(segment);
    yield {
      stream: data.getUint32(at + 14),
      bodyStart,
      end,
      isLast: (data.getUint8(at + 5) & END_OF_STREAM) !== 0,
      ...(place !== NO_PLACE && { frameCount: Number(place) }),
    };
    at = end;
  }
}

/** What the headings of a compressed file say, read without decoding it. */
export interface CompressedLayout {
  readonly channels: number;
  readonly sampleRate: number;
  /** 0 when the file doesn't say. */
  readonly frameCount: number;
  /** True when `frameCount` is exact, so that a decoder that finds another number has met damage. */
  readonly isExact: boolean;
  /** How many bytes from the file's start have to be decoded for the seconds that were asked for. */
  readonly neededBytes: number;
}

export function startsWith(data: DataView, at: number, text: string): boolean {
  if (at + text.length > data.byteLength) return false;
  return [...text].every((letter, index) => data.getUint8(at + index) === letter.charCodeAt(0));
}

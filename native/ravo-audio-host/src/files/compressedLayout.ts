/** What the headings of a compressed file say, read without decoding it. */
export interface CompressedLayout {
  readonly channels: number;
  readonly sampleRate: number;
  /** 0 when the file doesn't say. */
  readonly frameCount: number;
  /** True when `frameCount` is exact, so that a decoder that finds another number has met damage. */
  readonly isExact: boolean;
  /** The file ends before the sound that it announces. What there is can be played. */
  readonly isCutOff?: boolean;
  /** How many bytes from the file's start have to be decoded for the seconds that were asked for. */
  readonly neededBytes: number;
  /** Of a long file that can be decoded part by part. */
  readonly parts?: CompressedParts;
  /** Where a heading begins that tells of less sound than there is: a decoder that reads it would stop there. */
  readonly misleadingBytes?: number;
}

export interface CompressedParts {
  readonly list: readonly CompressedPart[];
  /** With the silence that the encoder has put around the sound. */
  readonly frameCount: number;
  /** A little of the file's start. Whether a decoder leaves out the silence there is known only once it is decoded. */
  readonly head: { readonly end: number; readonly frameCount: number };
  /** What it leaves out at the end, if it does so at the start. */
  readonly silenceBehind: number;
}

export interface CompressedPart {
  /** In bytes. */
  readonly start: number;
  readonly end: number;
  /** With how much of the sound before it the part begins, since its decoder needs that. */
  readonly leadFrames: number;
}

export function startsWith(data: DataView, at: number, text: string): boolean {
  if (at < 0 || at + text.length > data.byteLength) return false;
  return [...text].every((letter, index) => data.getUint8(at + index) === letter.charCodeAt(0));
}

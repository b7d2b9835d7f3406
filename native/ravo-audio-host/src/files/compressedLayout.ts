/** What a compressed file says of itself, read without decoding it. */
export interface CompressedLayout {
  readonly channels: number;
  readonly sampleRate: number;
  /** 0 when the file doesn't say. */
  readonly frameCount: number;
  /** A decoder that finds fewer frames has met damage. */
  readonly isExact: boolean;
  /** The length from the file's start that holds the frames asked for. */
  readonly neededBytes: number;
}

export function startsWith(data: DataView, at: number, text: string): boolean {
  if (at + text.length > data.byteLength) return false;
  return [...text].every((letter, index) => data.getUint8(at + index) === letter.charCodeAt(0));
}

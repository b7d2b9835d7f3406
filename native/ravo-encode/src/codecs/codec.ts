/** Makes the bytes of a sound file from interleaved samples. */
export interface Codec {
  /** Room for the heading, which is written last: some of what it says is only known then. */
  readonly headingBytes: number;
  /** What can be written of the sound so far. It may be nothing, and the next call may overwrite it. */
  encode(samples: Float32Array): Uint8Array;
  finish(): { rest: Uint8Array; heading: Uint8Array };
}

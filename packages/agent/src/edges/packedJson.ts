const encoder = new TextEncoder();

/**
 * A value that is sent again and again, packed only once. On its way to the main process it isn't read, and what arrives
 * there is the value. It must not change any more.
 */
export class PackedJson {
  readonly #value: unknown;
  readonly #bytes: Uint8Array;

  constructor(value: unknown) {
    this.#value = value;
    this.#bytes = encoder.encode(JSON.stringify(value));
  }

  get bytes(): Uint8Array {
    return this.#bytes;
  }

  /** By this the way there knows it, which shares no code with the page. */
  get [Symbol.toStringTag](): string {
    return "PackedJson";
  }

  /** Any other way finds the value itself. */
  toJSON(): unknown {
    return this.#value;
  }
}

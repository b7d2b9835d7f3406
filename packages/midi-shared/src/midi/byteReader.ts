/** Reads the bytes of a MIDI file, or of one of its chunks, from front to back. */
export class ByteReader {
  readonly bytes: Uint8Array;
  position = 0;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
  }

  get atEnd(): boolean {
    return this.position >= this.bytes.length;
  }

  /** What comes next, as text, without moving on. */
  next(length: number): string {
    return String.fromCharCode(...this.bytes.subarray(this.position, this.position + length));
  }

  byte(): number {
    const value = this.bytes[this.position];
    if (value === undefined) throw cutShort();
    this.position += 1;
    return value;
  }

  uint16(): number {
    return this.byte() * 2 ** 8 + this.byte();
  }

  uint32(): number {
    return this.uint16() * 2 ** 16 + this.uint16();
  }

  /** Seven bits a byte, the highest first; the last byte has its top bit clear. */
  variableLength(): number {
    let byte = this.byte();
    let value = byte & 0x7f;
    for (let length = 1; byte >= 0x80; length += 1) {
      if (length === 4) throw badMidiFile("a number in it has no end");
      byte = this.byte();
      value = value * 128 + (byte & 0x7f);
    }
    return value;
  }

  take(length: number): Uint8Array {
    const end = this.position + length;
    if (end > this.bytes.length) throw cutShort();
    const taken = this.bytes.subarray(this.position, end);
    this.position = end;
    return taken;
  }
}

/** The first three words are what the page's upload knows a damaged file by. */
export function badMidiFile(reason: string): Error {
  return new Error(`Bad MIDI file: ${reason}`);
}

function cutShort(): Error {
  return badMidiFile("it ends in the middle of something");
}

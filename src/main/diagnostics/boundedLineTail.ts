/** The last lines of an output that never ends, within a number of bytes. */
export class BoundedLineTail {
  readonly #lines: string[] = [];
  readonly #maxBytes: number;
  readonly #maxLineBytes: number;
  /** UTF-8 bytes of the text. */
  size = 0;
  droppedLines = 0;

  constructor(maxBytes: number, maxLineBytes: number) {
    this.#maxBytes = maxBytes;
    this.#maxLineBytes = maxLineBytes;
  }

  get text(): string {
    return this.#lines.join("\n");
  }

  appendLine(line: string): void {
    const kept = truncateUtf8Bytes(line, this.#maxLineBytes);
    if (kept === "") {
      this.droppedLines += 1;
      return;
    }
    this.size += Buffer.byteLength(kept) + (this.#lines.length > 0 ? 1 : 0);
    this.#lines.push(kept);
    while (this.size > this.#maxBytes && this.#lines.length > 1) {
      this.size -= Buffer.byteLength(this.#lines.shift()!) + 1;
      this.droppedLines += 1;
    }
    if (this.size > this.#maxBytes) {
      this.#lines[0] = truncateUtf8Bytes(this.#lines[0], this.#maxBytes);
      this.size = Buffer.byteLength(this.#lines[0]);
      this.droppedLines += 1;
    }
  }
}

/**
 * Cuts a text to its first bytes. A character split by the cut becomes one replacement character, so the result can be
 * up to 2 bytes longer than asked.
 */
export function truncateUtf8Bytes(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  return bytes.length <= maxBytes ? text : bytes.subarray(0, maxBytes).toString();
}

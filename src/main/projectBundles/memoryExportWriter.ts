import { archiveTooLarge, type ByteSink } from "./orderedStreamingZip.ts";
import { ZIP_UINT32_MAX } from "./zipFormat.ts";

/** A file that is only in memory. */
export class MemoryExportWriter implements ByteSink {
  readonly #chunks: Uint8Array[] = [];
  byteLength = 0;

  write(bytes: Uint8Array): void {
    if (this.byteLength + bytes.length > ZIP_UINT32_MAX) throw archiveTooLarge();
    // Whoever gave them may use their memory again.
    this.#chunks.push(Uint8Array.from(bytes));
    this.byteLength += bytes.length;
  }

  toUint8Array(): Uint8Array {
    return Buffer.concat(this.#chunks);
  }
}

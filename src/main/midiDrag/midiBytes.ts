/** The bytes to write, of whatever the page sent; none when it sent something else. */
export function toBufferStrict(value: unknown): Buffer {
  if (ArrayBuffer.isView(value)) return Buffer.from(value.buffer, value.byteOffset, value.byteLength);
  try {
    return Buffer.from(value as ArrayBuffer);
  } catch {
    return Buffer.alloc(0);
  }
}

const HEADER_LENGTH = 14;

export const isLikelyMidi = (bytes: Uint8Array): boolean =>
  bytes.length >= HEADER_LENGTH && String.fromCharCode(...bytes.subarray(0, 4)) === "MThd";

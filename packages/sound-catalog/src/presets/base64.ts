// Node's own decoder isn't there on a page, and `Uint8Array.fromBase64` not yet in Node.

export function encodeBase64(bytes: Uint8Array): string {
  let text = "";
  // As many at once as a call takes arguments without fail.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    // Spreading the bytes takes several times as long.
    text += String.fromCharCode.apply(null, bytes.subarray(start, start + 0x8000) as unknown as number[]);
  }
  return btoa(text);
}

/** Takes both alphabets, with padding or without, and white space. Undefined for anything else. */
export function decodeBase64(text: string): Uint8Array | undefined {
  const standard = text
    .replace(/[\s=]+/g, "")
    .replaceAll("-", "+")
    .replaceAll("_", "/");
  try {
    const decoded = atob(standard);
    const bytes = new Uint8Array(decoded.length);
    for (let index = 0; index < decoded.length; index += 1) bytes[index] = decoded.charCodeAt(index);
    return bytes;
  } catch {
    return undefined;
  }
}

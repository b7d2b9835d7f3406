// What a package may use of its surroundings: only what Node, a page and a worker all have.

declare const console: {
  debug(...data: unknown[]): void;
  info(...data: unknown[]): void;
  log(...data: unknown[]): void;
  warn(...data: unknown[]): void;
  error(...data: unknown[]): void;
};

declare const crypto: {
  randomUUID(): `${string}-${string}-${string}-${string}-${string}`;
  getRandomValues<T extends ArrayBufferView>(array: T): T;
  readonly subtle: { digest(algorithm: "SHA-256", data: ArrayBufferView | ArrayBuffer): Promise<ArrayBuffer> };
};

declare const performance: { now(): number };

declare function structuredClone<T>(value: T): T;
/**
 * The handle's type is unknown because a page returns a number and Node an object. Code can only
 * keep it and pass it to clearTimeout, with no Node extras such as unref.
 */
declare function setTimeout(callback: () => void, ms?: number): unknown;
declare function clearTimeout(handle: unknown): void;
declare function queueMicrotask(callback: () => void): void;
declare function atob(data: string): string;
/**
 * Throws for a character above U+00FF, so other text has to become bytes first.
 */
declare function btoa(data: string): string;

declare class TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
  /**
   * Here read counts UTF-16 units of the text and written counts bytes. When room runs out,
   * encoding stops after the last whole character that fits, so read may be less than text.length.
   */
  encodeInto(text: string, room: Uint8Array): { read: number; written: number };
}

declare class TextDecoder {
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean });
  decode(bytes?: ArrayBufferView | ArrayBuffer): string;
}

interface AbortSignal {
  readonly aborted: boolean;
  readonly reason: unknown;
  throwIfAborted(): void;
  addEventListener(type: "abort", listener: () => void, options?: { once?: boolean }): void;
  removeEventListener(type: "abort", listener: () => void): void;
}

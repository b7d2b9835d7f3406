import { utf8ByteLength } from "../values.ts";
import { AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES } from "./lines.ts";

/** What a readable stream of Node offers, as far as it is needed here. */
interface ByteStream {
  on(event: "data", listener: (chunk: Uint8Array) => void): unknown;
}

export interface NdjsonLineReaderOptions {
  /** Gets each line once, trimmed, in the order of arrival; empty lines are left out. */
  onLine: (line: string) => void;
  /** Hears of every text that was thrown away for its length. */
  onProtocolError?: (message: string) => void;
  maxLineBytes?: number;
  /** How much text without a line end is held. */
  maxPartialBufferBytes?: number;
}

const LINE_FEED = 0x0a;
const NOTHING = new Uint8Array(0);

/** Reads one stream for as long as it lasts. */
export class NdjsonLineReader {
  readonly #options: Required<NdjsonLineReaderOptions>;
  readonly #decoder = new TextDecoder();
  /** Kept as bytes: a character may come in two parts. */
  #held: Uint8Array = NOTHING;

  constructor(
    stream: ByteStream,
    {
      onLine,
      onProtocolError = () => {},
      maxLineBytes = AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES,
      maxPartialBufferBytes = maxLineBytes,
    }: NdjsonLineReaderOptions,
  ) {
    this.#options = { onLine, onProtocolError, maxLineBytes, maxPartialBufferBytes };
    stream.on("data", (chunk) => this.#read(chunk));
  }

  #read(chunk: Uint8Array) {
    const { onProtocolError, maxPartialBufferBytes } = this.#options;
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      const line = join(this.#held, chunk.subarray(start, end));
      this.#held = NOTHING;
      start = end + 1;
      this.#take(line);
    }
    this.#held = join(this.#held, chunk.subarray(start));
    if (this.#held.length > maxPartialBufferBytes) {
      this.#held = NOTHING;
      onProtocolError(`Discarded partial NDJSON buffer exceeding ${maxPartialBufferBytes} bytes`);
    }
  }

  #take(bytes: Uint8Array) {
    const { onLine, onProtocolError, maxLineBytes } = this.#options;
    const line = this.#decoder.decode(bytes).trim();
    if (bytes.length > maxLineBytes && utf8ByteLength(line) > maxLineBytes) {
      onProtocolError(`Rejected NDJSON line exceeding ${maxLineBytes} bytes`);
    } else if (line !== "") {
      onLine(line);
    }
  }
}

function join(head: Uint8Array, tail: Uint8Array): Uint8Array {
  const joined = new Uint8Array(head.length + tail.length);
  joined.set(head);
  joined.set(tail, head.length);
  return joined;
}

import { redactSupportLogText } from "@corvane/diagnostics";
import { BoundedLineTail, truncateUtf8Bytes } from "./boundedLineTail.ts";
import type { Redact } from "./consoleLogTail.ts";

export const SIDECAR_STDERR_TAIL_MAX_BYTES = 128 * 1024;
export const SIDECAR_STDERR_LINE_MAX_BYTES = 512;

/** Longer than any token or path that a line could break in. */
const MAX_UNFINISHED_LENGTH = 8192;
const STARTS_WITH_UTC_TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z(?:\s|$)/;

/** The last that the audio host wrote to its standard error. */
export class SidecarStderrTail extends BoundedLineTail {
  readonly #redact: Redact;
  /** What came so far of a line whose end is still to come. */
  #unfinished = "";

  constructor(redact: Redact = (text) => redactSupportLogText(text)) {
    super(SIDECAR_STDERR_TAIL_MAX_BYTES, SIDECAR_STDERR_LINE_MAX_BYTES);
    this.#redact = redact;
  }

  appendChunk(chunk: string): void {
    if (!chunk) return;
    const arrival = new Date().toISOString();
    const pieces = chunk.split(/\r?\n/);
    const last = pieces.pop() ?? "";
    for (const piece of pieces) {
      this.#appendPiece(piece, arrival);
      this.#unfinished = "";
    }
    if (!last) return;
    this.#appendPiece(last, arrival);
    this.#unfinished = (this.#unfinished + last).slice(-MAX_UNFINISHED_LENGTH);
  }

  #appendPiece(piece: string, arrival: string): void {
    const redact = (text: string) => redactContinuation(this.#unfinished, text, this.#redact);
    this.appendLine(formatSidecarStderrLine(piece, arrival, redact));
  }
}

/** Answers an empty text when there is nothing to keep. */
export function formatSidecarStderrLine(
  raw: string,
  arrival: string,
  redact: Redact = (text) => redactSupportLogText(text),
): string {
  const text = redact(raw);
  if (!text) return "";
  const line = STARTS_WITH_UTC_TIMESTAMP.test(text) ? text : `${arrival} ${text}`;
  return truncateUtf8Bytes(line, SIDECAR_STDERR_LINE_MAX_BYTES);
}

/**
 * The rest of a line whose beginning is already stored. The two are redacted as one, for neither half of a broken
 * secret can be told from any other word.
 */
function redactContinuation(before: string, text: string, redact: Redact): string {
  const stored = redact(before);
  const whole = redact(before + text);
  let shared = 0;
  while (shared < stored.length && stored[shared] === whole[shared]) shared += 1;
  return whole.slice(shared);
}

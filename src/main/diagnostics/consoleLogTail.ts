/*
 * Turns console entries into single redacted lines and keeps them in a tail that is bounded in
 * bytes. `appendEntry` skips blank messages, has `formatConsoleLogLine` build the line and passes
 * it to the inherited `appendLine`.
 */
import type { ConsoleLevel } from "@corvane/desktop";
import { redactSupportLogText } from "@corvane/diagnostics";
import { BoundedLineTail, truncateUtf8Bytes } from "./boundedLineTail.ts";

export const CONSOLE_LOG_TAIL_MAX_BYTES = 128 * 1024;
export const CONSOLE_LOG_LINE_MAX_BYTES = 1024;

export interface ConsoleLogEntry {
  source: "main" | "renderer";
  level: ConsoleLevel;
  message: string;
  location?: string;
  timestamp?: string;
}

/** Takes paths and secrets out of a text. */
export type Redact = (text: string) => string;

/** The last console output of the main process and the page. */
export class ConsoleLogTail extends BoundedLineTail {
  readonly #redact: Redact | undefined;

  constructor(redact?: Redact) {
    super(CONSOLE_LOG_TAIL_MAX_BYTES, CONSOLE_LOG_LINE_MAX_BYTES);
    this.#redact = redact;
  }

  appendEntry(entry: ConsoleLogEntry): void {
    // Without a redactor the field is undefined, which makes the default, `redactSupportLogText`,
    // apply.
    if (entry.message.trim()) this.appendLine(formatConsoleLogLine(entry, this.#redact));
  }
}

export function formatConsoleLogLine(
  { source, level, message, location = "", timestamp = new Date().toISOString() }: ConsoleLogEntry,
  redact: Redact = (text) => redactSupportLogText(text),
): string {
  // Whitespace collapses first, so the redactor sees one line: "a\n  b" becomes "a b".
  const text = redact(message.replace(/\s+/g, " ").trim());
  const place = location.trim() && ` (${redact(location.trim())})`;
  // The cut comes after redaction: the other way round, half a secret could be left that the
  // redactor no longer recognises.
  return truncateUtf8Bytes(`${timestamp} [${source}/${level}] ${text}${place}`, CONSOLE_LOG_LINE_MAX_BYTES);
}

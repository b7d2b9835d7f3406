import type { ConsoleLevel, DesktopPage, PageEvents } from "@corvane/desktop";
import type { ConsoleLogEntry } from "./consoleLogTail.ts";
import { debugPastCapture } from "./mainConsoleCapture.ts";

/** Errors excluded: a page that floods its console must not push them out. */
export const RENDERER_CONSOLE_LINES_PER_SECOND = 50;
export const RENDERER_CONSOLE_ERRORS_PER_SECOND = 20;
export const RENDERER_CONSOLE_WINDOW_MS = 1000;

/** Keeps what a page writes to its console, as far as it fits the limits. Answers how to stop. */
export function attachRendererConsoleCapture(
  page: Pick<DesktopPage, "on" | "off">,
  append: (entry: ConsoleLogEntry) => void,
  now: () => number = () => performance.now(),
): () => void {
  let windowStart = Number.NEGATIVE_INFINITY;
  let written = { lines: 0, errors: 0 };
  let dropped = { lines: 0, errors: 0 };
  let last: ConsoleLogEntry | null = null;
  let repeats = 0;
  let flushTimer: NodeJS.Timeout | null = null;

  function hear(message: PageEvents["console"][0]): void {
    const entry = toEntry(message);
    rollWindow();
    if (last && sameConsoleEntry(last, entry)) {
      repeats += 1;
    } else {
      settleRepeats();
      last = entry;
      admit(entry);
    }
    if (repeats > 0 || dropped.lines > 0 || dropped.errors > 0) {
      flushTimer ??= setTimeout(flush, RENDERER_CONSOLE_WINDOW_MS).unref();
    }
  }

  function flush(): void {
    if (flushTimer) clearTimeout(flushTimer);
    flushTimer = null;
    rollWindow();
    settleRepeats();
    last = null;
    writeDropNotices();
  }

  function rollWindow(): void {
    const time = now();
    if (time - windowStart < RENDERER_CONSOLE_WINDOW_MS) return;
    writeDropNotices();
    windowStart = time;
    written = { lines: 0, errors: 0 };
  }

  function settleRepeats(): void {
    if (last && repeats > 0) admit({ ...last, message: `${last.message} [repeated ${repeats} more times]` });
    repeats = 0;
  }

  function admit(entry: ConsoleLogEntry): void {
    const kind = entry.level === "error" ? "errors" : "lines";
    const limit = kind === "errors" ? RENDERER_CONSOLE_ERRORS_PER_SECOND : RENDERER_CONSOLE_LINES_PER_SECOND;
    if (written[kind] >= limit) {
      dropped[kind] += 1;
      return;
    }
    written[kind] += 1;
    write(entry);
  }

  function writeDropNotices(): void {
    const { lines, errors } = dropped;
    dropped = { lines: 0, errors: 0 };
    if (lines > 0) writeNotice(`${lines} renderer console lines over ${RENDERER_CONSOLE_LINES_PER_SECOND}/s`);
    if (errors > 0) writeNotice(`${errors} renderer console errors over ${RENDERER_CONSOLE_ERRORS_PER_SECOND}/s`);
  }

  function writeNotice(loss: string): void {
    write({ source: "renderer", level: "warning", message: `[console capture] dropped ${loss}` });
  }

  function write(entry: ConsoleLogEntry): void {
    try {
      append(entry);
    } catch (error) {
      debugPastCapture("[diagnostics] Could not capture page console output:", error);
    }
  }

  page.on("console", hear);
  return () => {
    page.off("console", hear);
    flush();
  };
}

export function sameConsoleEntry(a: ConsoleLogEntry, b: ConsoleLogEntry): boolean {
  return a.level === b.level && a.message === b.message && a.location === b.location;
}

/** Takes the browser's name for a level as well as ours. */
export function rendererConsoleLevel(level: string): ConsoleLevel {
  if (level === "debug" || level === "verbose") return "verbose";
  return level === "warning" || level === "error" ? level : "info";
}

function toEntry({ level, text, source, line }: PageEvents["console"][0]): ConsoleLogEntry {
  return {
    source: "renderer",
    level: rendererConsoleLevel(level),
    message: text,
    ...(source.trim() && { location: `${source}:${line}` }),
  };
}

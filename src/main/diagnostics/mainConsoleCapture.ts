import type { ConsoleLevel } from "@corvane/desktop";
import type { ConsoleLogEntry } from "./consoleLogTail.ts";
import { formatMainConsoleArgs } from "./formatMainConsoleArgs.ts";
import { type ConsoleMethod, watchConsole } from "./watchConsole.ts";

export const MAIN_CONSOLE_METHODS = ["debug", "log", "info", "warn", "error"] as const satisfies ConsoleMethod[];
export const MAIN_CONSOLE_LEVELS: Readonly<Record<ConsoleMethod, ConsoleLevel>> = {
  debug: "verbose",
  log: "info",
  info: "info",
  warn: "warning",
  error: "error",
};

let uncapturedDebug: ((...args: unknown[]) => void) | null = null;

/** Keeps what the main process writes to its console; it still reaches the terminal. Happens once per process. */
export function installMainProcessConsoleCapture(append: (entry: ConsoleLogEntry) => void): void {
  if (uncapturedDebug) return;
  uncapturedDebug = watchConsole(MAIN_CONSOLE_METHODS, (method, args) =>
    append({ source: "main", level: MAIN_CONSOLE_LEVELS[method], message: formatMainConsoleArgs(args) }),
  );
}

/** For failures of the capture itself, which would otherwise be captured in turn. */
export function debugPastCapture(...args: unknown[]): void {
  (uncapturedDebug ?? console.debug)(...args);
}

export type ConsoleMethod = "debug" | "log" | "info" | "warn" | "error";

/**
 * Shows every call of these methods to `seen` before it goes on to the console. What fails in there is told to the
 * console as it was before, since the watched one would show it again. Answers that earlier `console.debug`.
 */
export function watchConsole(
  methods: readonly ConsoleMethod[],
  seen: (method: ConsoleMethod, args: unknown[]) => void,
): (...args: unknown[]) => void {
  const debug = console.debug.bind(console);
  for (const method of methods) {
    const replaced = console[method];
    console[method] = (...args: unknown[]) => {
      try {
        seen(method, args);
      } catch (error) {
        debug("[diagnostics] Could not capture console output:", error);
      }
      replaced.apply(console, args);
    };
  }
  return debug;
}

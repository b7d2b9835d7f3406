import { pageBuildSettings } from "../desktop/buildSettings.ts";
import { serializeLogValue } from "./logText.ts";

const RANKS = { debug: 10, info: 20, warn: 30, error: 40 };

type LogLevel = keyof typeof RANKS;

/** What is written here also reaches the studio's own log, and with it a support report. */
export const pageLogger = createPageLogger(chooseLogLevel(pageBuildSettings));

export function createPageLogger(threshold: LogLevel): Record<LogLevel, (...values: unknown[]) => void> {
  const writer =
    (level: LogLevel) =>
    (...values: unknown[]) => {
      if (RANKS[level] >= RANKS[threshold]) console[level](values.map(serializeLogValue).join(" "));
    };
  return { debug: writer("debug"), info: writer("info"), warn: writer("warn"), error: writer("error") };
}

type LogSettings = Pick<typeof pageBuildSettings, "logLevel" | "isDevelopment" | "mode">;

/** A build for users logs only what went wrong, unless it was built with a level of its own. */
export function chooseLogLevel({ logLevel, isDevelopment, mode }: LogSettings): LogLevel {
  if (Object.hasOwn(RANKS, logLevel)) return logLevel as LogLevel;
  return !isDevelopment && mode === "production" ? "warn" : "debug";
}

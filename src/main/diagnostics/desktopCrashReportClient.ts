/*
 * Sets up the main process's crash report client and feeds it from two sources: uncaught
 * exceptions and console warnings and errors. Events, breadcrumbs and logs each have a scrubber,
 * and all three share one redaction setting. Without a usable endpoint the function returns before
 * either source is hooked up.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import {
  type CrashReportClient,
  createCrashReportClient,
  createCrashReportLogLimiter,
  LOG_TEMPLATE_ATTRIBUTE,
  scrubCrashReportBreadcrumb,
  scrubCrashReportEvent,
  scrubCrashReportLog,
} from "@corvane/diagnostics";
import { createCrashReportDelivery, parseCrashReportEndpoint } from "./crashReportDelivery.ts";
import { formatMainConsoleArgs } from "./formatMainConsoleArgs.ts";
import { watchConsole } from "./watchConsole.ts";

export interface DesktopCrashReportOptions {
  /** Where reports go: "https://<public key>@<host>/<project number>". Without it nothing is ever sent. */
  endpoint: string | undefined;
  appVersion: string;
  isPackaged: boolean;
  /** "production" or another value. */
  buildMode: string | undefined;
  userDataDirectory: string;
}

const LOG_LIMITS = { perTemplate: 10, total: 60, windowMs: 60_000 };

/** Null when there is no usable endpoint. */
export function startDesktopCrashReportClient(options: DesktopCrashReportOptions): CrashReportClient | null {
  const { appVersion, isPackaged, buildMode, userDataDirectory } = options;
  // An unset or blank endpoint turns reports off silently; one that is filled in but can't be
  // parsed gets the warning below.
  const address = options.endpoint?.trim();
  if (!address) return null;
  const endpoint = parseCrashReportEndpoint(address);
  if (!endpoint) {
    console.warn("[diagnostics] Crash reports are off: the endpoint setting is not a valid address.");
    return null;
  }

  const redaction = { privateFolders: [userDataDirectory, homedir()] };
  const admitsLog = createCrashReportLogLimiter(LOG_LIMITS);
  // A packaged build counts as production whatever `buildMode` says. An unpackaged one with an
  // undefined mode is development, and its traces are sampled at 1 instead of 0.2.
  const environment = isPackaged || buildMode === "production" ? "production" : "development";
  const client = createCrashReportClient({
    release: `ravo-studio@${appVersion}`,
    environment,
    traceSampleRate: environment === "development" ? 1 : 0.2,
    onEvent: (event) => scrubCrashReportEvent(event, redaction),
    onBreadcrumb: (breadcrumb) => scrubCrashReportBreadcrumb(breadcrumb, redaction),
    onLog: (log) => (admitsLog(log) ? scrubCrashReportLog(log, redaction) : null),
    deliver: createCrashReportDelivery(endpoint, join(userDataDirectory, "crash-reports")),
  });
  // The monitor event only observes: the process still dies of the exception, whereas an
  // `uncaughtException` listener would keep it alive.
  process.on("uncaughtExceptionMonitor", (error) => client.captureException(error));
  reportConsole(client);
  return client;
}

function reportConsole(client: CrashReportClient): void {
  watchConsole(["warn", "error"], (method, args) => {
    const level = method === "warn" ? "warning" : "error";
    const message = formatMainConsoleArgs(args);
    // A leading string with further values serves as the template: `console.error("Lost:", path)`
    // is grouped under "Lost:" whatever the path is. A lone argument gets no template attribute.
    const isPutTogether = args.length > 1 && typeof args[0] === "string";
    client.addBreadcrumb({ category: "console", level, message });
    client.captureLog(level, message, isPutTogether ? { [LOG_TEMPLATE_ATTRIBUTE]: args[0] } : undefined);
  });
}

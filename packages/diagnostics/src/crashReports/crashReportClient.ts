/*
 * Gathers errors, messages, logs and timings and hands them to `deliver`, each in an envelope with
 * the release and environment. The client keeps its tags, its latest breadcrumbs and the
 * deliveries still underway in a closure. Events take along copies of the tags and breadcrumbs,
 * traces only the tags, and logs neither. `flush` waits for the deliveries that are underway when
 * it is called.
 */
import type {
  CrashReportBreadcrumb,
  CrashReportEvent,
  CrashReportException,
  CrashReportLevel,
  CrashReportLog,
  CrashReportTrace,
} from "./crashReport.ts";

/** Sends what went wrong to the makers. Nobody waits for it, and nobody hears when it can't be delivered. */
export interface CrashReportClient {
  /**
   * Affects only what is captured afterwards, because the tags are copied at that moment. Setting
   * a name again replaces its value.
   */
  setTag(name: string, value: string): void;
  captureException(thrown: unknown, tags?: Record<string, string>): void;
  captureMessage(message: string, about: Pick<CrashReportEvent, "level" | "tags" | "extra">): void;
  captureLog(level: CrashReportLevel, message: string, attributes?: Record<string, unknown>): void;
  /** Sent of some, picked by chance. */
  captureTrace(name: string, startedAt: number, durationMs: number): void;
  /** Kept, and sent along with the next events. */
  addBreadcrumb(breadcrumb: CrashReportBreadcrumb): void;
  /** Answers whether everything was on its way before the time was up. */
  flush(timeoutMs: number): Promise<boolean>;
}

/**
 * The client fills exactly one of `event`, `log` and `trace` in an envelope, though the type
 * doesn't enforce it.
 */
export interface CrashReportEnvelope {
  release: string;
  environment: string;
  event?: CrashReportEvent;
  log?: CrashReportLog;
  trace?: CrashReportTrace;
}

interface CrashReportClientOptions {
  release: string;
  environment: string;
  /** The share of traces that are sent: 1 for all. */
  traceSampleRate: number;
  /** Everything passes through these before it leaves; null drops it. */
  onEvent(event: CrashReportEvent): CrashReportEvent;
  onBreadcrumb(breadcrumb: CrashReportBreadcrumb): CrashReportBreadcrumb | null;
  onLog(log: CrashReportLog): CrashReportLog | null;
  deliver(envelope: CrashReportEnvelope): Promise<void>;
}

const MAX_BREADCRUMBS = 50;

export function createCrashReportClient(options: CrashReportClientOptions): CrashReportClient {
  const { release, environment, traceSampleRate, onEvent, onBreadcrumb, onLog, deliver } = options;
  const tags: Record<string, string> = {};
  const breadcrumbs: CrashReportBreadcrumb[] = [];
  const underway = new Set<Promise<void>>();
  const timestamp = () => new Date().toISOString();

  function send(content: Omit<CrashReportEnvelope, "release" | "environment">): void {
    // The rejection is swallowed first, so `delivery` never rejects and one failure can't break
    // the `Promise.all` in `flush`. The `finally` callback runs later, when `delivery` has been
    // assigned and added to the set.
    const delivery = deliver({ release, environment, ...content })
      .catch(() => {})
      .finally(() => underway.delete(delivery));
    underway.add(delivery);
  }

  function sendEvent(event: CrashReportEvent): void {
    // The order of the spreads decides who wins: an event's own id, timestamp and tags replace the
    // general ones. Breadcrumbs are copied so that `onEvent` can replace their fields without
    // touching the kept ones, which aren't cleared and go with later events too.
    send({
      event: onEvent({
        id: crypto.randomUUID(),
        timestamp: timestamp(),
        ...event,
        tags: { ...tags, ...event.tags },
        breadcrumbs: breadcrumbs.map((breadcrumb) => ({ ...breadcrumb })),
      }),
    });
  }

  return {
    setTag(name, value) {
      tags[name] = value;
    },
    captureException: (thrown, ownTags) =>
      sendEvent({ level: "error", tags: ownTags, exception: { values: [describeException(thrown)] } }),
    captureMessage: (message, about) => sendEvent({ message, ...about }),
    captureLog(level, message, attributes) {
      const log = onLog({ timestamp: timestamp(), level, message, attributes });
      if (log) send({ log });
    },
    captureTrace(name, startedAt, durationMs) {
      // `Math.random()` stays below 1, so a rate of 1 sends every trace and 0 sends none; 0.25
      // sends about a quarter.
      if (Math.random() >= traceSampleRate) return;
      // `startedAt` has to be in milliseconds since 1970; `toISOString` throws for a number that
      // isn't a valid date.
      send({ trace: { name, timestamp: new Date(startedAt).toISOString(), durationMs, tags: { ...tags } } });
    },
    addBreadcrumb(breadcrumb) {
      const kept = onBreadcrumb({ timestamp: timestamp(), ...breadcrumb });
      if (kept) breadcrumbs.push(kept);
      // At most one was added, so removing one is enough: the 51st pushes out the oldest.
      if (breadcrumbs.length > MAX_BREADCRUMBS) breadcrumbs.shift();
    },
    async flush(timeoutMs) {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const timeUp = new Promise<boolean>((resolve) => {
        timer = setTimeout(() => resolve(false), timeoutMs);
      });
      // With nothing underway this gives true at once. Deliveries begun after this line aren't
      // waited for.
      const sent = Promise.all(underway).then(() => true);
      // Clearing the timer keeps it from running on once everything has been sent.
      return Promise.race([sent, timeUp]).finally(() => clearTimeout(timer));
    },
  };
}

function describeException(thrown: unknown): CrashReportException {
  // An error without a stack gives the text "undefined", in which no call is found, so its frames
  // are empty.
  if (!(thrown instanceof Error)) return { type: typeof thrown, value: textOf(thrown) };
  return { type: thrown.name, value: thrown.message, frames: stackFrames(String(thrown.stack)) };
}

function textOf(thrown: unknown): string {
  try {
    // Null counts as an object and becomes "null". `JSON.stringify` throws for an object that
    // contains itself, which leads to the fixed text below.
    return typeof thrown === "object" ? JSON.stringify(thrown) : String(thrown);
  } catch {
    return "a value that can't be shown";
  }
}

/** Files go by their bare names: the folders before them are the user's. */
function stackFrames(stack: string): CrashReportException["frames"] {
  // Reads V8's stack lines: "at load (/a/b/main.js:10:5)" gives load, main.js, 10 and 5. Without
  // brackets the function's name is undefined, and lines without a position, such as the message,
  // are passed over.
  const call = /^\s*at (?:([^\\/]+?) \()?(?:.*[\\/])?([^\\/()]+):(\d+):(\d+)\)?$/gm;
  return Array.from(stack.matchAll(call), ([, name, file, line, column]) => ({
    function: name,
    file,
    line: Number(line),
    column: Number(column),
  }));
}

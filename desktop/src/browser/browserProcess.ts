import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";

export interface BrowserProcess {
  /** A command of the browser's debugging protocol; for one page when a session is given. */
  // biome-ignore lint/suspicious/noExplicitAny: the protocol's answers are described by its own documentation.
  ask(method: string, parameters?: object, session?: string): Promise<any>;
  /** Opens a window of its own, without tabs and address field. */
  openWindow(address: string): void;
  /** Once the process has ended, whoever ended it: the reason, unless it was its own will. */
  ended: Promise<string | null>;
  /** Whether it ended at once because another browser still has the profile. */
  gaveWay(): boolean;
  /** Lets it write down what pages have stored. */
  stop(): Promise<void>;
}

export interface BrowserEvent {
  method: string;
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  params: any;
  sessionId?: string;
}

export interface BrowserOptions {
  program: string;
  profile: string;
  isHeadless: boolean;
  switches: Map<string, string | undefined>;
  /**
   * Shown in a window from the start; without it there is none at first. The browser ends with its last window when it
   * came with one.
   */
  firstPage?: string;
  onEvent(event: BrowserEvent): void;
}

// A studio needs none of what a browser does beside showing pages, and a closed network must not hold it up.
const QUIET = {
  "disable-background-networking": undefined,
  // A minimized studio still plays: its clicks, lights and recordings are timed by the page.
  "disable-background-timer-throttling": undefined,
  "disable-backgrounding-occluded-windows": undefined,
  "disable-renderer-backgrounding": undefined,
  "disable-component-update": undefined,
  "disable-default-apps": undefined,
  "disable-extensions": undefined,
  "disable-quic": undefined,
  "disable-sync": undefined,
  // In an administrator's terminal, Windows would start it anew with fewer rights, and without our pipes.
  "do-not-de-elevate": undefined,
  "hide-crash-restore-bubble": undefined,
  "no-default-browser-check": undefined,
  "no-first-run": undefined,
  // On a full disk it would lay a box of its own over the studio's, which says what to do.
  noerrdialogs: undefined,
  // With less than 2 GB free, it would throw the downloaded instruments away minutes after each start.
  "unlimited-storage": undefined,
  // The profile keeps no passwords, so the system's key store has nothing to ask the user for.
  "password-store": "basic",
  "use-mock-keychain": undefined,
  // The page's scripts are kept compiled from start to start; read in the background, they would be compiled anew.
  "disable-features": [
    "Translate",
    "MediaRouter",
    "OptimizationHints",
    "HttpsUpgrades",
    "AutofillServerCommunication",
    "BackgroundResourceFetch",
    // Who scrolls sideways past the beginning of a song doesn't want to leave the studio.
    "OverscrollHistoryNavigation",
  ].join(),
};

/** The first start on a slow disk takes its time. */
const START_TIMEOUT_MS = 60_000;
const STOP_TIMEOUT_MS = 3000;

const START_FAILURE = "The browser could not be started:";

/** Whether the browser has ended before it could show anything. */
export const isStartFailure = (error: unknown): boolean =>
  error instanceof Error && error.message.startsWith(START_FAILURE);

/** The exit codes of a browser that finds its profile in use: with a window to hand over, and without. */
const GAVE_WAY = new Set<number | null>([0, 21]);

/**
 * Starts the browser. Its commands go over two pipes that only this process holds; when they break,
 * the browser ends itself, so it never outlives the application.
 */
export function startBrowser(options: BrowserOptions): BrowserProcess {
  const { program, profile, isHeadless, switches, firstPage, onEvent } = options;
  // "test-type" keeps away the bar that warns of switches such as the one that says where the page's host is.
  const ownArgs = [`--user-data-dir=${profile}`, "--test-type", ...asRoot()];
  const child = spawnBrowser(
    program,
    [
      ...ownArgs,
      "--remote-debugging-pipe",
      firstPage ? `--app=${firstPage}` : "--no-startup-window",
      ...(isHeadless ? ["--headless=new", "--mute-audio"] : []),
      ...switchArgs(switches),
    ],
    {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      // Otherwise its crashes would lie among those of the browser that the user reads with.
      env: { ...process.env, BREAKPAD_DUMP_LOCATION: crashFolder(profile) },
      // Ctrl+C in the terminal must leave the page alone until the application has asked it for what it holds.
      detached: process.platform !== "win32",
    },
  );
  const commands = child.stdio[3] as Writable;
  const waiting = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>();
  let askedBefore = 0;
  let complaints = "";
  let hasAnswered = false;

  const giveUp = setTimeout(() => child.kill("SIGKILL"), START_TIMEOUT_MS);
  readMessages(child.stdio[4] as Readable, (message) => {
    hasAnswered = true;
    clearTimeout(giveUp);
    if (!message.id) return onEvent(message as BrowserEvent);
    const command = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) command?.reject(new Error(message.error.message));
    else command?.resolve(message.result);
  });
  child.stderr?.on("data", (data) => (complaints = (complaints + data).slice(-2000)));
  commands.on("error", () => {});

  const ended = new Promise<string | null>((resolve) => {
    const end = (reason: string | null) => {
      clearTimeout(giveUp);
      for (const { reject } of waiting.values()) reject(new Error(reason ?? "The browser has ended."));
      waiting.clear();
      resolve(reason);
    };
    child.on("error", (error) => end(`${START_FAILURE} ${error.message}`));
    child.on("exit", (code, signal) => {
      const how = signal ? `was ended by ${signal}` : `ended with code ${code}`;
      // What it says on the way is noise, unless it never got so far as to answer.
      if (hasAnswered) end(code === 0 ? null : `The browser ${how}.`);
      else end(`${START_FAILURE} it ${how}.\n${complaints.trim()}`);
    });
  });
  const endNow = () => void child.kill("SIGKILL");
  const messengers = new Set<ChildProcess>();
  const endWithProcess = () => {
    for (const one of [child, ...messengers]) one.kill("SIGTERM");
  };
  process.on("exit", endWithProcess);
  void ended.then(() => {
    process.off("exit", endWithProcess);
    endWithProcess();
  });

  const ask: BrowserProcess["ask"] = (method, params = {}, sessionId = undefined) =>
    new Promise((resolve, reject) => {
      if (child.exitCode !== null || child.signalCode) return reject(new Error("The browser has ended."));
      const id = ++askedBefore;
      waiting.set(id, { resolve, reject });
      commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });

  return {
    ask,
    ended,
    gaveWay: () => !hasAnswered && GAVE_WAY.has(child.exitCode),
    // A second start with the same profile hands its window to the running browser and ends. Were that just ending, it
    // would become a browser of its own, which nobody knows.
    openWindow(address) {
      if (child.exitCode !== null || child.signalCode) return;
      const messenger = spawn(program, [...ownArgs, `--app=${address}`], { stdio: "ignore" });
      messengers.add(messenger);
      messenger.on("error", () => {}).on("exit", () => messengers.delete(messenger));
    },
    async stop() {
      const timer = setTimeout(endNow, STOP_TIMEOUT_MS);
      ask("Browser.close").catch(() => {});
      await ended;
      clearTimeout(timer);
    },
  };
}

/** The system refuses some programs at once, such as one for another processor. */
function spawnBrowser(program: string, args: readonly string[], options: SpawnOptions): ChildProcess {
  try {
    return spawn(program, args, options);
  } catch (error) {
    throw new Error(`${START_FAILURE} ${(error as Error).message}`, { cause: error });
  }
}

/** Where the browser writes down its crashes and those of its pages. */
export const crashFolder = (profile: string): string => join(profile, "Crashpad");

/** Chromium refuses its sandbox to root, and only to root. */
export const asRoot = (): string[] => (process.getuid?.() === 0 ? ["--no-sandbox"] : []);

function switchArgs(switches: Map<string, string | undefined>): string[] {
  const all = new Map<string, string | undefined>(Object.entries(QUIET));
  for (const [name, value] of switches) {
    const before = name.endsWith("-features") ? all.get(name) : undefined;
    all.set(name, before ? `${before},${value}` : value);
  }
  return [...all].map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`));
}

interface Message extends Partial<BrowserEvent> {
  id?: number;
  result?: unknown;
  error?: { message: string };
}

/** Messages end with a zero byte. */
function readMessages(pipe: Readable, take: (message: Message) => void) {
  let parts: Buffer[] = [];
  pipe.on("data", (data: Buffer) => {
    let rest = data;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const text = Buffer.concat([...parts, rest.subarray(0, end)]).toString();
      parts = [];
      rest = rest.subarray(end + 1);
      take(JSON.parse(text));
    }
    if (rest.length) parts.push(rest);
  });
  pipe.on("error", () => {});
}

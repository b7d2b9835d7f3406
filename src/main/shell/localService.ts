import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";

/** The hosted service in small, which runs beside the studio where no other is named. */
export interface LocalService {
  /** Where everything of it is kept. */
  readonly dataFolder: string;
  /** Where it listens; until it says so, where it did the last time. */
  address(): string;
  /** Whether that was another address at first. */
  hasMoved(): boolean;
  /** Whether it listens there. */
  isRunning(): boolean;
  /** Tells that it has ended, and that it listens at the same address again. */
  onStanding(listener: (isRunning: boolean) => void): void;
  /** Once, when the studio is the one that runs. A service that ends before it is stopped is started again. */
  start(onMoved: () => void): void;
  /** Once it can't read its data, also when that was before. */
  onDamage(listener: () => void): void;
  /** Once it can't start for another reason, also when that was before. It is tried again all the same. */
  onFailure(listener: (reason: string) => void): void;
  /** Ends the service, has its data changed, and starts it again. */
  repair(changeData: () => void): Promise<void>;
  /** Asks as the owner of the service's data. Waits for the service, but not for ever. */
  askAsOwner(path: string, body: object): Promise<unknown>;
  /** A studio that starts right after this one then finds its data free. */
  stop(): Promise<void>;
}

const DATA_DAMAGED = 2;
const DEFAULT_ADDRESS = "http://127.0.0.1:8787";
/** On a busy machine it takes its time. */
const START_TIMEOUT_MS = 60_000;
const STOP_TIMEOUT_MS = 3000;
const ASK_AGAIN_MS = 200;
/** One that ends sooner than this has failed, and the next has to wait: each time twice as long. */
const STEADY_MS = 30_000;
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 30_000;

export function createLocalService(program: string, dataFolder: string): LocalService {
  let listening = Promise.withResolvers<string>();
  const firstAddress = lastAddress(dataFolder);
  let address = firstAddress;
  let stop = async () => {};
  let isRunning = false;
  const listeners = new Set<(isRunning: boolean) => void>();
  const damaged = Promise.withResolvers<void>();
  const failed = Promise.withResolvers<string>();
  let startNext = () => {};

  function tellStanding(): void {
    for (const listener of listeners) listener(isRunning);
  }

  function run(onMoved: () => void, pauseMs: number): void {
    // It ends when its input does, so it outlives the studio in no case. The port is its own to choose and keep.
    const { PORT: _, ...environment } = process.env;
    const child = spawn(process.execPath, [program], {
      env: { ...environment, RAVO_SERVICE_DATA: dataFolder, RAVO_SERVICE_PREPARES_INSTRUMENTS: "1" },
      stdio: ["pipe", "pipe", "inherit"],
      // Ctrl+C in the terminal leaves it alone while the page still sends what it holds.
      detached: true,
      windowsHide: true,
    });
    const startedAt = performance.now();
    let next: NodeJS.Timeout | undefined;
    let isWanted = true;
    let hasStarted = false;
    let failure: string | undefined;
    child.stdin.on("error", () => {});
    const ended = new Promise<string>((resolve) => {
      child.on("error", ({ message }) => resolve(message));
      child.on("exit", (code, signal) => {
        if (code === DATA_DAMAGED) damaged.resolve();
        resolve(`It ended with ${signal ?? `code ${code}`}.`);
      });
    });
    // By then it has been heard out.
    child.on("close", async (code) => {
      if (isWanted && !hasStarted && code !== DATA_DAMAGED) failed.resolve(failure ?? (await ended));
    });
    void ended.then((reason) => {
      isRunning = false;
      tellStanding();
      if (!isWanted) return;
      console.warn("[service] The studio's own service is started again:", reason);
      listening = Promise.withResolvers();
      const hasFailed = performance.now() - startedAt < STEADY_MS;
      const nextPauseMs = hasFailed ? Math.min(pauseMs * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
      next = setTimeout(run, hasFailed ? pauseMs : 0, onMoved, nextPauseMs).unref();
    });
    stop = async () => {
      isWanted = false;
      clearTimeout(next);
      child.stdin.end();
      const timer = setTimeout(() => child.kill("SIGKILL"), STOP_TIMEOUT_MS);
      await ended;
      clearTimeout(timer);
    };
    createInterface(child.stdout).on("line", (line) => {
      const { listening: url, failed: reason } = messageIn(line);
      failure = reason;
      if (!url) return;
      hasStarted = true;
      const hasMoved = url !== address;
      address = url;
      isRunning = true;
      listening.resolve(url);
      if (hasMoved) onMoved();
      else tellStanding();
    });
    child.unref();
    for (const stream of [child.stdin, child.stdout]) (stream as unknown as { unref(): void }).unref();
  }

  return {
    dataFolder,
    address: () => address,
    hasMoved: () => address !== firstAddress,
    isRunning: () => isRunning,
    onStanding: (listener) => void listeners.add(listener),
    start(onMoved) {
      startNext = () => run(onMoved, FIRST_PAUSE_MS);
      startNext();
    },
    stop: () => stop(),
    onDamage: (listener) => void damaged.promise.then(listener),
    onFailure: (listener) => void failed.promise.then(listener),
    async repair(changeData) {
      await stop();
      listening = Promise.withResolvers();
      try {
        changeData();
      } finally {
        startNext();
      }
      await listening.promise;
    },
    async askAsOwner(path, body) {
      const late = AbortSignal.timeout(START_TIMEOUT_MS);
      const tooLate = new Promise<never>((_, reject) =>
        late.addEventListener("abort", () => reject(new Error("The service doesn't answer."))),
      );
      let response: Response | undefined;
      while (!response) {
        const url = await Promise.race([listening.promise, tooLate]);
        const ownerKey = (await readFile(join(dataFolder, "owner-key"), "utf8")).trim();
        try {
          response = await fetch(`${url}${path}`, {
            method: "POST",
            headers: { "content-type": "application/json", "x-ravo-owner-key": ownerKey },
            body: JSON.stringify(body),
            signal: late,
          });
        } catch (error) {
          if (late.aborted) throw error;
          // It has just ended, and another one is on its way.
          await pause(ASK_AGAIN_MS);
        }
      }
      if (!response.ok) throw new Error(`The service answered with status ${response.status}.`);
      return response.json();
    },
  };
}

function lastAddress(dataFolder: string): string {
  try {
    const port = Number(readFileSync(join(dataFolder, "port"), "utf8"));
    return Number.isInteger(port) && port > 0 ? `http://127.0.0.1:${port}` : DEFAULT_ADDRESS;
  } catch {
    return DEFAULT_ADDRESS;
  }
}

/** Other lines are for who reads along. */
function messageIn(line: string): { readonly listening?: string; readonly failed?: string } {
  try {
    const { listening, failed } = JSON.parse(line);
    return { listening: listening?.replace(/\/+$/, ""), failed };
  } catch {
    return {};
  }
}

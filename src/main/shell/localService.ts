import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";

/** The hosted service in small, which runs beside the studio where no other is named. */
export interface LocalService {
  /** Where it listens; until it says so, where it did the last time. */
  address(): string;
  /** Whether that was another address at first. */
  hasMoved(): boolean;
  /** Once, when the studio is the one that runs. */
  start(onMoved: () => void): void;
  /** Asks as the owner of the service's data. Waits for the service, but not for ever. */
  askAsOwner(path: string, body: object): Promise<unknown>;
  /** A studio that starts right after this one then finds its data free. */
  stop(): Promise<void>;
}

const DEFAULT_ADDRESS = "http://127.0.0.1:8787";
const START_TIMEOUT_MS = 10_000;
const STOP_TIMEOUT_MS = 3000;

export function createLocalService(program: string, dataFolder: string): LocalService {
  const listening = Promise.withResolvers<string>();
  // Whoever needs it asks; nobody has to.
  listening.promise.catch(() => {});
  const firstAddress = lastAddress(dataFolder);
  let address = firstAddress;
  let stop = async () => {};

  return {
    address: () => address,
    hasMoved: () => address !== firstAddress,
    start(onMoved) {
      // It ends when its input does, so it outlives the studio in no case. The port is its own to choose and keep.
      const { PORT: _, ...environment } = process.env;
      const child = spawn(process.execPath, [program], {
        env: { ...environment, RAVO_SERVICE_DATA: dataFolder },
        stdio: ["pipe", "pipe", "inherit"],
        // Ctrl+C in the terminal leaves it alone while the page still sends what it holds.
        detached: process.platform !== "win32",
        windowsHide: true,
      });
      child.stdin.on("error", () => {});
      child.on("error", listening.reject);
      const ended = new Promise<void>((resolve) => {
        child.on("exit", (code) => {
          listening.reject(new Error(`The service has ended with code ${code}.`));
          resolve();
        });
      });
      stop = async () => {
        child.stdin.end();
        const timer = setTimeout(() => child.kill("SIGKILL"), STOP_TIMEOUT_MS);
        await ended;
        clearTimeout(timer);
      };
      createInterface(child.stdout).on("line", (line) => {
        const url = addressIn(line);
        if (!url) return;
        listening.resolve(url);
        address = url;
        if (url !== firstAddress) onMoved();
      });
      child.unref();
      for (const stream of [child.stdin, child.stdout]) (stream as unknown as { unref(): void }).unref();
    },
    stop: () => stop(),
    async askAsOwner(path, body) {
      const late = AbortSignal.timeout(START_TIMEOUT_MS);
      const tooLate = new Promise<never>((_, reject) =>
        late.addEventListener("abort", () => reject(new Error("The service doesn't answer."))),
      );
      const url = await Promise.race([listening.promise, tooLate]);
      const response = await fetch(`${url}${path}`, {
        method: "POST",
        headers: {
          "content-type": "application/json",
          "x-ravo-owner-key": (await readFile(join(dataFolder, "owner-key"), "utf8")).trim(),
        },
        body: JSON.stringify(body),
        signal: late,
      });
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
function addressIn(line: string): string | undefined {
  try {
    const { listening } = JSON.parse(line);
    return typeof listening === "string" ? listening.replace(/\/+$/, "") : undefined;
  } catch {
    return undefined;
  }
}

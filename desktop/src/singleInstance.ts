import { spawnSync } from "node:child_process";
import { mkdirSync, rmSync, statSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

export interface InstanceLock {
  release(): void;
}

/** What the running instance says to a later launch. */
export interface LaunchAnswer {
  /** Opens its page, where it has no window. */
  pageLink: string | null;
}

const SOCKET = "instance";
const CLEARING = "instance.clearing";
/** The exit code of handOver.mjs for a socket that no process listens on. */
const NOBODY_THERE = 3;

/**
 * Makes this process the one that owns the folder, by the socket on which it then hears of later launches. When another
 * owns it already, that one gets the arguments, and its answer is returned; unless it doesn't take them, because it is
 * about to end: then this one waits for its place.
 */
export function takeInstanceLock(
  folder: string,
  args: string[],
  onLaunch: (args: string[]) => LaunchAnswer | null,
  answerTimeoutMs = 10_000,
): InstanceLock | LaunchAnswer {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const ask = () => handOver(folder, args, answerTimeoutMs);
  for (;;) {
    const server = listen(folder, onLaunch);
    if (server) return { release: () => release(server, folder) };
    const answer = ask();
    if (answer) return answer;
    // A killed instance left its socket. Of several launches that find it, one at a time looks again and clears it away.
    if (enterClearing(folder)) {
      try {
        const lateAnswer = ask();
        if (lateAnswer) return lateAnswer;
        rmSync(join(folder, SOCKET), { force: true });
      } finally {
        rmSync(join(folder, CLEARING), { recursive: true, force: true });
      }
    } else pause(50);
  }
}

/** Undefined when the place is taken: by a living process, or by what a killed one left. */
function listen(folder: string, onLaunch: (args: string[]) => LaunchAnswer | null): Server | undefined {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    // Whoever stops in the middle of it is no launch.
    socket.on("end", () => socket.destroy());
    socket.on("data", (part) => {
      text += part;
      if (!text.endsWith("\n")) return;
      const args = readArgs(text);
      // Something else may speak to this socket.
      if (!args) return socket.destroy();
      // Unanswered, the other one hears when this process has ended.
      const answer = onLaunch(args);
      if (answer) socket.end(JSON.stringify(answer));
    });
  });
  server.on("error", () => {});
  inFolder(folder, () => server.listen(socketPath(folder)));
  // A pipe is bound by the time `listen` returns; only the failure is told later.
  if (!server.listening) return undefined;
  server.unref();
  return server;
}

function readArgs(text: string): string[] | null {
  try {
    const args: unknown = JSON.parse(text);
    return Array.isArray(args) && args.every((arg) => typeof arg === "string") ? args : null;
  } catch {
    return null;
  }
}

/** Another process does it, because this one has to know before it goes on. */
function handOver(folder: string, args: string[], timeoutMs: number): LaunchAnswer | null {
  const program = fileURLToPath(new URL("./handOver.mjs", import.meta.url));
  const { status, stdout } = spawnSync(process.execPath, [program, socketPath(folder), String(timeoutMs)], {
    cwd: folder,
    input: `${JSON.stringify(args)}\n`,
    windowsHide: true,
  });
  if (status === 0) return JSON.parse(stdout.toString());
  if (status === NOBODY_THERE) return null;
  throw new Error("The application is already running, but it doesn't answer. End it first, then start it again.");
}

function enterClearing(folder: string): boolean {
  const marker = join(folder, CLEARING);
  try {
    mkdirSync(marker);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") removeAbandoned(marker);
    else assertWritable(folder);
    return false;
  }
}

/** Whoever was killed in the middle of it doesn't keep it for ever, nor until a clock that was set back has come there again. */
function removeAbandoned(marker: string): void {
  const since = statSync(marker, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
  if (Math.abs(Date.now() - since) > 30_000) rmSync(marker, { recursive: true, force: true });
}

/**
 * In a folder that can't be written to, waiting would never end. But Windows refuses also the name of a folder that another
 * launch is just removing.
 */
function assertWritable(folder: string): void {
  const trial = join(folder, `${CLEARING}-${process.pid}`);
  mkdirSync(trial, { recursive: true });
  rmSync(trial, { recursive: true, force: true });
}

const pause = (duration: number): void => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, duration);

function release(server: Server, folder: string) {
  if (process.platform !== "win32") rmSync(join(folder, SOCKET), { force: true });
  server.close();
}

/** The path of a socket may have only about a hundred characters, so it is named from within its folder. */
const socketPath = (folder: string): string =>
  process.platform === "win32" ? `\\\\.\\pipe\\${folder.replaceAll(/[\\/:]/g, "-")}` : SOCKET;

function inFolder(folder: string, work: () => void) {
  const before = process.cwd();
  process.chdir(folder);
  try {
    work();
  } finally {
    process.chdir(before);
  }
}

import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface Build {
  /** What is built, for who reads along. */
  name: string;
  /** What it is made of, and with. */
  sources: string[];
  /** The last file that the build puts in its place. */
  entryFile: string;
  /** What has to be done before. */
  prepare?: () => void;
  /** The arguments for Node that build it. */
  command: string[];
}

const TURN = "dist/.building";
const LOOK_EVERY_MS = 100;
/** So long a turn may have nobody's name on it. */
const NAMELESS_MS = 5000;
/** On the busiest machine. By then the name may be another process's. */
const LONGEST_BUILD_MS = 300_000;

/** Builds, unless nothing has changed since the last time. Who starts at the same time waits, and uses it too. */
export function buildOnce(build: Build): void {
  if (isBuilt(build)) return;
  const release = takeTurn();
  try {
    if (!isBuilt(build)) run(build);
  } finally {
    release();
  }
}

function isBuilt({ entryFile, sources }: Build): boolean {
  const builtAt = existsSync(entryFile) ? statSync(entryFile).mtimeMs : 0;
  // One from a day when the clock was ahead would seem newer than any change until then.
  return builtAt <= Date.now() && newestChange(sources.filter(existsSync)) <= builtAt;
}

/**
 * A folder is made by one only, who puts a name on it. Whoever has ended without taking it away again is not waited for;
 * whoever still builds is: a second build would take away what the first one has written.
 */
function takeTurn(): () => void {
  mkdirSync("dist", { recursive: true });
  for (;;) {
    try {
      mkdirSync(TURN);
      writeFileSync(join(TURN, String(process.pid)), "");
      return () => rmSync(TURN, { recursive: true, force: true });
    } catch {
      if (!isTaken()) rmSync(TURN, { recursive: true, force: true });
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_EVERY_MS);
    }
  }
}

function isTaken(): boolean {
  try {
    const [name] = readdirSync(TURN);
    const ageMs = Date.now() - statSync(TURN).mtimeMs;
    if (name === undefined) return ageMs < NAMELESS_MS;
    return ageMs < LONGEST_BUILD_MS && process.kill(Number(name), 0);
  } catch (error) {
    // Only a process that is no more has left it behind. One that has just finished has taken it away.
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

function run({ name, entryFile, prepare, command }: Build): void {
  console.log(`Building the studio's ${name}.`);
  // Vite makes this folder while it builds, which would look like a change of the sources at the next start.
  mkdirSync("workspace/node_modules", { recursive: true });
  prepare?.();
  const start = new Date();
  const { status } = spawnSync(process.execPath, command, { stdio: "inherit" });
  if (status !== 0) {
    console.error(`The studio's ${name} could not be built; Vite says why above.`);
    rmSync(TURN, { recursive: true, force: true });
    process.exit(1);
  }
  // What was changed while it was being built may be missing in it.
  utimesSync(entryFile, start, start);
}

/** Folders count too: a file that was deleted leaves its trace only there. */
function newestChange(paths: string[]): number {
  let newest = 0;
  for (const path of paths) {
    const entry = statSync(path);
    // A built file's time is set in whole milliseconds, so a change of the same one must not seem later.
    newest = Math.max(newest, Math.floor(entry.mtimeMs));
    if (!entry.isDirectory()) continue;
    const inside = readdirSync(path).filter((name) => name !== "node_modules" && name !== "dist");
    newest = Math.max(newest, newestChange(inside.map((name) => join(path, name))));
  }
  return newest;
}

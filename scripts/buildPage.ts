import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";

/** Where the page's own code lies, and what it is built with. */
const SOURCES = ["page", "playback", "editors", "chat", "workspace", "bridge", "packages", "package-lock.json"];
const BUILT_PAGE = "dist/renderer";
const ENTRY_FILE = `${BUILT_PAGE}/index.html`;
const TURN = "dist/.building";
const LONGEST_BUILD_MS = 120_000;

/** Builds the page, unless nothing has changed since the last time. Who starts at the same time waits, and uses it too. */
export function buildPage(): void {
  if (isBuilt()) return;
  const release = takeTurn();
  try {
    if (!isBuilt()) build();
  } finally {
    release();
  }
}

function isBuilt(): boolean {
  const builtAt = existsSync(ENTRY_FILE) ? statSync(ENTRY_FILE).mtimeMs : 0;
  return newestChange(SOURCES.filter(existsSync)) <= builtAt;
}

/** A folder is made by one only. Whoever has ended without taking it away again is not waited for. */
function takeTurn(): () => void {
  mkdirSync("dist", { recursive: true });
  for (;;) {
    try {
      mkdirSync(TURN);
      return () => rmSync(TURN, { recursive: true, force: true });
    } catch {
      const since = statSync(TURN, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
      if (Date.now() - since > LONGEST_BUILD_MS) rmSync(TURN, { recursive: true, force: true });
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
    }
  }
}

function build(): void {
  console.log("Building the studio's page.");
  // Vite makes this folder while it builds, which would look like a change of the sources at the next start.
  mkdirSync("workspace/node_modules", { recursive: true });
  const start = new Date();
  const vite = join("node_modules", "vite", "bin", "vite.js");
  const args = [
    "build",
    "workspace",
    "--outDir",
    join(process.cwd(), BUILT_PAGE),
    "--emptyOutDir",
    "--logLevel",
    "warn",
  ];
  const { status } = spawnSync(process.execPath, [vite, ...args], { stdio: "inherit" });
  if (status !== 0) {
    console.error("The studio's page could not be built; Vite says why above.");
    rmSync(TURN, { recursive: true, force: true });
    process.exit(1);
  }
  // What was changed while it was being built may be missing in it.
  utimesSync(ENTRY_FILE, start, start);
}

/** Folders count too: a file that was deleted leaves its trace only there. */
function newestChange(paths: string[]): number {
  let newest = 0;
  for (const path of paths) {
    const entry = statSync(path);
    newest = Math.max(newest, entry.mtimeMs);
    if (!entry.isDirectory()) continue;
    const inside = readdirSync(path).filter((name) => name !== "node_modules" && name !== "dist");
    newest = Math.max(newest, newestChange(inside.map((name) => join(path, name))));
  }
  return newest;
}

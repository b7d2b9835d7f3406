/*
 * Runs buildPage in Node processes of its own, since waiting for a turn and ending the process
 * cannot be tried inside the test's. Each test makes a throwaway checkout in which a small script
 * lies where Vite's would, sets up what an earlier build left, and starts the program there. What
 * happened is then read from the files: the script's mark in "builds", or what remains under
 * "dist".
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";

/** Stands for Vite. It first takes away what there is, and takes its time. */
const BUILDER = `const { appendFileSync, mkdirSync, rmSync, writeFileSync } = require("node:fs");
  appendFileSync("builds", "x");
  rmSync("dist/renderer", { recursive: true, force: true });
  setTimeout(() => {
    mkdirSync("dist/renderer", { recursive: true });
    writeFileSync("dist/renderer/index.html", "");
  }, 500);`;

/**
 * buildPage names its files relative to the working folder, so the module needs an absolute path
 * while the checkout is the cwd.
 */
const PROGRAM = `import { buildPage } from ${JSON.stringify(join(import.meta.dirname, "buildPage.ts"))}; buildPage();`;

function newCheckout(builder: string): string {
  const folder = mkdtempSync(join(tmpdir(), "build-page-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // The only one of the page's sources that exists here, so its time decides whether a build is
  // out of date.
  mkdirSync(join(folder, "workspace"));
  mkdirSync(join(folder, "node_modules", "vite", "bin"), { recursive: true });
  writeFileSync(join(folder, "node_modules", "vite", "bin", "vite.js"), builder);
  return folder;
}

const start = (cwd: string) =>
  spawn(process.execPath, ["--input-type=module", "--eval", PROGRAM], { cwd, stdio: "ignore" });

it("builds once for all that start together, although one that was killed had begun before", async () => {
  const folder = newCheckout(BUILDER);
  const killed = spawn(process.execPath, ["--eval", ""]);
  await once(killed, "exit");
  // A turn with the number of an ended process on it: isTaken gets ESRCH, so the folder is removed
  // and the turn taken anew.
  mkdirSync(join(folder, "dist", ".building"), { recursive: true });
  writeFileSync(join(folder, "dist", ".building", String(killed.pid)), "");

  const starts = [1, 2, 3].map(() => start(folder));
  // "exit" hands over code and signal, so [0, null] is an orderly end. Those that waited find the
  // page built once they get their turn.
  expect(await Promise.all(starts.map((each) => once(each, "exit")))).toEqual(Array(3).fill([0, null]));
  expect(readFileSync(join(folder, "builds"), "utf8")).toBe("x");
  expect(readdirSync(join(folder, "dist"))).toEqual(["renderer"]);
});

it("leaves the last build's files to a studio that still runs", async () => {
  const folder = newCheckout(`require("node:fs").writeFileSync("dist/renderer/assets/new.js", "")`);
  const renderer = join(folder, "dist", "renderer");
  mkdirSync(join(renderer, "assets"), { recursive: true });
  // In seconds after 1970, so older than the workspace folder, which forces a build. Files older
  // than index.html go: 100 is less than 200, while 201 stays.
  for (const [file, builtAt] of [
    ["assets/old.js", 100],
    ["index.html", 200],
    ["assets/last.js", 201],
  ] as const) {
    writeFileSync(join(renderer, file), "");
    utimesSync(join(renderer, file), builtAt, builtAt);
  }
  await once(start(folder), "exit");
  expect(readdirSync(join(renderer, "assets"))).toEqual(["last.js", "new.js"]);
});

it("builds anew what was built while the clock was ahead", async () => {
  const folder = newCheckout(BUILDER);
  const entry = join(folder, "dist", "renderer", "index.html");
  mkdirSync(join(entry, ".."), { recursive: true });
  writeFileSync(entry, "");
  // utimesSync takes seconds and Date.now gives milliseconds; 86,400 seconds are a day.
  const tomorrow = Date.now() / 1000 + 86_400;
  utimesSync(entry, tomorrow, tomorrow);
  await once(start(folder), "exit");
  expect(readFileSync(join(folder, "builds"), "utf8")).toBe("x");
});

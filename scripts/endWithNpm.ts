import { readFileSync } from "node:fs";

const LOOK_EVERY_MS = 1000;

/** npm that is ended, not interrupted, tells nobody: the studio would go on without the terminal that it belongs to. */
export function endWithNpm(): void {
  if (!process.env.npm_lifecycle_event) return;
  const starters = readStarters();
  const timer = setInterval(() => {
    if (readStarters() === starters) return;
    clearInterval(timer);
    // As if it had been asked to end: it first writes down what it holds.
    if (!process.emit("SIGTERM", "SIGTERM")) process.exit(1);
  }, LOOK_EVERY_MS);
  timer.unref();
}

/** The first start goes by way of a shell and a script on another Node, which npm leaves behind as well. */
function readStarters(): string {
  const starters = [process.ppid];
  try {
    for (let one = process.ppid; readFileSync(`/proc/${one}/cmdline`, "utf8").includes("prepare.mjs"); ) {
      one = Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${one}/status`, "utf8"))?.[1]);
      starters.push(one);
    }
    return starters.join(" ");
  } catch {
    // Other systems don't tell; on Windows the number stays when the process has gone.
    return isAlive(process.ppid) ? String(process.ppid) : "";
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

import { ppid } from "node:process";

const CHECK_MS = 500;

/** Calls back once the process that this one serves is no more: nobody else would ever end it. */
export function watchParent(parentPid: number, onGone: () => void): void {
  // A zombie process still answers to its id, but its children have another parent by then.
  const isChild = ppid === parentPid;
  const timer = setInterval(() => {
    if (isRunning(parentPid) && (!isChild || process.ppid === parentPid)) return;
    clearInterval(timer);
    onGone();
  }, CHECK_MS);
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

import { existsSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";

const RENDERER_INDEX_WAIT_MS = 12_000;

/** Answers false when the file has not come in time. */
export async function waitForExistingFile(
  path: string,
  { timeoutMs = RENDERER_INDEX_WAIT_MS, intervalMs = 100 } = {},
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (!existsSync(path)) {
    if (performance.now() >= deadline) return false;
    await pause(intervalMs);
  }
  return true;
}

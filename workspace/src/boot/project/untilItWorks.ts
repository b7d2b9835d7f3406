import { pageLogger } from "@corvane/page/log";

const MAX_RETRY_PAUSE_MS = 10_000;

/** Tries it again and again, each time a little later, until the signal. Only what is hopeless fails. */
export async function untilItWorks(
  boot: () => Promise<void>,
  signal: AbortSignal,
  isHopeless: (error: unknown) => boolean = () => false,
): Promise<void> {
  for (let attempt = 0; !signal.aborted; attempt += 1) {
    try {
      return await boot();
    } catch (error) {
      if (signal.aborted) return;
      if (isHopeless(error)) throw error;
      pageLogger.warn("[ProjectResourceManager] Boot sync failed; retrying in background:", error);
    }
    await pause(Math.min(1000 * 2 ** attempt, MAX_RETRY_PAUSE_MS), signal);
  }
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, ms);
  signal.addEventListener("abort", () => {
    clearTimeout(timer);
    resolve();
  });
  return promise;
}

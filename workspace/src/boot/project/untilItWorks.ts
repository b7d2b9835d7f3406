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

/**
 * For a project that comes from the service: ends once it is here, and goes on with the rest in the background. Some networks
 * never let the live connection through, and without it a song can still be worked on.
 */
export async function untilItIsHere(
  boot: () => Promise<void>,
  isHere: () => boolean,
  signal: AbortSignal,
  isHopeless?: (error: unknown) => boolean,
): Promise<void> {
  const arrival = Promise.withResolvers<void>();
  const bootAndLook = () => boot().finally(() => isHere() && arrival.resolve());
  await Promise.race([arrival.promise, untilItWorks(bootAndLook, signal, isHopeless)]);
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

const STEP_MS = 1000;

/**
 * Calls back after this time, and gives what calls it off. Of the time in which the computer sleeps, one step counts at
 * most: the answer that was on its way then is still to be read.
 */
export function startAwakeTimeout(onEnd: () => void, ms: number): () => void {
  let timer: NodeJS.Timeout;
  const wait = (leftMs: number) => {
    const stepMs = Math.min(leftMs, STEP_MS);
    timer = setTimeout(() => (leftMs > stepMs ? wait(leftMs - stepMs) : onEnd()), stepMs);
  };
  wait(ms);
  return () => clearTimeout(timer);
}

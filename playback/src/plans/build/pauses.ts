/** How long work may hold the page's thread until the page can draw a frame and take an input. */
const LONGEST_MS = 8;

/** For long work on the page's thread: awaited between its steps, it lets the page have its turn from time to time. */
export function createPauses(): () => Promise<void> {
  let start = performance.now();
  return async () => {
    if (performance.now() - start < LONGEST_MS) return;
    await nextTask();
    start = performance.now();
  };
}

/**
 * Lets the page draw what has just changed, and answer inputs, before more is done. A timer would wait for a second where
 * the window is hidden.
 */
export const nextTask = () =>
  new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });

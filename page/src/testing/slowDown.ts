import type { Page } from "playwright-core";

/**
 * Makes the page slow by chance: messages, timers, frames, sizes and answers come up to 80 ms late, each
 * in its order.
 * `RAVO_SLOW_PAGES=1 npx vitest run <a browser test>` shows whether the test reads once what comes a moment later.
 */
export async function slowDown(page: Page): Promise<void> {
  await page.addInitScript({ content: `(${slowPage})(${startLane})` });
  const expose = page.exposeFunction.bind(page);
  page.exposeFunction = (name, call) => {
    const answerLate = startLane(setTimeout);
    return expose(name, async (...args: never[]) => {
      try {
        return await (call as (...args: never[]) => unknown)(...args);
      } finally {
        await new Promise<void>(answerLate);
      }
    });
  };
}

/** What is given to the lane runs a little later, and after all that was given before. */
function startLane(sleep: (run: () => void, ms: number) => unknown): (run: () => void) => void {
  const waiting: (() => void)[] = [];
  return (run) => {
    waiting.push(run);
    sleep(() => waiting.shift()?.(), Math.random() * 80);
  };
}

/** Runs in the page, before its own scripts. */
function slowPage(startLaneWith: typeof startLane) {
  const { setTimeout, clearTimeout, setInterval, requestAnimationFrame, cancelAnimationFrame, fetch } = globalThis;
  // A test may stop the page's clock. The lanes keep to the real one.
  const startLane = () => startLaneWith(setTimeout);
  const later = startLane();
  const timers = new Set<unknown>();
  const stopTimer = (id: never) => {
    timers.delete(id);
    clearTimeout(id);
  };
  const startTimer =
    (start: (run: () => void, ms?: number) => unknown, isOnce: boolean) =>
    (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) => {
      const id = start(() => {
        later(() => {
          if (timers.has(id)) run(...args);
          if (isOnce) timers.delete(id);
        });
      }, ms);
      timers.add(id);
      return id;
    };

  const frameLater = startLane();
  const frames = new Map<number, number | undefined>();
  let asked = 0;

  const answerLater = startLane();
  const lanes = new WeakMap<MessagePort, ReturnType<typeof startLane>>();
  const { postMessage } = MessagePort.prototype;
  MessagePort.prototype.postMessage = function (this: MessagePort, ...message: unknown[]) {
    if (!lanes.has(this)) lanes.set(this, startLane());
    lanes.get(this)!(() => postMessage.apply(this, message as never));
  };

  const lateObserver = <Entry>(Observer: new (tell: (entries: Entry[]) => void, options?: object) => object) =>
    class extends Observer {
      constructor(tell: (entries: Entry[], observer: object) => void, options?: object) {
        const tellLater = startLane();
        super((entries) => tellLater(() => tell(entries, this)), options);
      }
    };

  Object.assign(globalThis, {
    ResizeObserver: lateObserver(ResizeObserver),
    IntersectionObserver: lateObserver(IntersectionObserver as never),
    setTimeout: startTimer(setTimeout, true),
    setInterval: startTimer(setInterval, false),
    clearTimeout: stopTimer,
    clearInterval: stopTimer,
    requestAnimationFrame(run: FrameRequestCallback) {
      asked += 1;
      const id = asked;
      frames.set(id, undefined);
      frameLater(() => {
        if (!frames.has(id)) return;
        const draw = (time: number) => {
          frames.delete(id);
          run(time);
        };
        frames.set(id, requestAnimationFrame(draw));
      });
      return id;
    },
    cancelAnimationFrame(id: number) {
      const frame = frames.get(id);
      if (frame !== undefined) cancelAnimationFrame(frame);
      frames.delete(id);
    },
    fetch: (...request: Parameters<typeof fetch>) => fetch(...request).finally(() => new Promise<void>(answerLater)),
  });
}

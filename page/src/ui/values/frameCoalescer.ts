interface FrameCoalescer<Value> {
  /** Replaces what still waits. */
  queue(value: Value): void;
  /** Writes what waits now. */
  flush(): void;
  /** Drops what waits. */
  cancel(): void;
}

/** Writes the newest of many values once a frame: a pointer moves more often than a sound can follow. */
export function createFrameCoalescer<Value>(
  write: (value: Value) => void,
  requestFrame: (callback: () => void) => number = (callback) => requestAnimationFrame(callback),
  cancelFrame: (frame: number) => void = (frame) => cancelAnimationFrame(frame),
): FrameCoalescer<Value> {
  let waiting: { readonly value: Value } | undefined;
  let frame: number | undefined;

  function forgetFrame() {
    if (frame !== undefined) cancelFrame(frame);
    frame = undefined;
  }
  function writeWaiting() {
    frame = undefined;
    const latest = waiting;
    waiting = undefined;
    if (latest) write(latest.value);
  }
  return {
    queue(value) {
      waiting = { value };
      frame ??= requestFrame(writeWaiting);
    },
    flush() {
      forgetFrame();
      writeWaiting();
    },
    cancel() {
      forgetFrame();
      waiting = undefined;
    },
  };
}

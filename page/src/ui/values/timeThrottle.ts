/** Writes at once, and then the newest value once an interval. */
export function createTimeThrottle<Value>(write: (value: Value) => void, intervalMs = 16) {
  let lastWrite = -Infinity;
  let waiting: { readonly value: Value } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function writeNow(value: Value) {
    lastWrite = performance.now();
    write(value);
  }
  function writeWaiting() {
    // Cleared before the write, so that a `schedule` from within `write` can start a new timer.
    timer = undefined;
    const latest = waiting;
    waiting = undefined;
    if (latest) writeNow(latest.value);
  }
  return {
    schedule(value: Value) {
      const rest = lastWrite + intervalMs - performance.now();
      // While a timer is pending, even an overdue one, a new value replaces the waiting one;
      // written directly, it would be followed by the older.
      if (rest <= 0 && timer === undefined) return writeNow(value);
      waiting = { value };
      timer ??= setTimeout(writeWaiting, rest);
    },
    cancel() {
      clearTimeout(timer);
      timer = undefined;
      waiting = undefined;
    },
  };
}

const CHECK_MS = 16;

interface StopWatch {
  readonly hasActed: boolean;
  /** Looks now, without waiting for the next turn. */
  check(): void;
  end(): void;
}

/** Acts once, as soon as the user has stopped the call, while something runs that can't notice it by itself. */
export function watchForStop(isCurrent: () => boolean, act: () => void): StopWatch {
  let hasActed = false;
  const check = () => {
    if (hasActed || isCurrent()) return;
    hasActed = true;
    act();
  };
  const timer = setInterval(check, CHECK_MS);
  return {
    get hasActed() {
      return hasActed;
    },
    check,
    end: () => clearInterval(timer),
  };
}

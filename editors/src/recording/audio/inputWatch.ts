import { subscribeEngineRestartEvents } from "@corvane/playback/bridge";
import { getEngineDiagnostics } from "@corvane/playback/host";

export const ENGINE_STOPPED = "The audio engine stopped, and the take ended with it. What was recorded is kept.";

const CHECK_MS = 250;

const hostError = (): string | null => getEngineDiagnostics()?.lastError?.message ?? null;

/**
 * To be begun before a take. The host plays on when its input is gone, and would go on recording nothing: each look answers
 * what is wrong since then.
 */
export function createInputWatch(): () => string | null {
  let known = hostError();
  return () => {
    const error = hostError();
    // Once it is over, the same trouble is a new one.
    if (error === null) known = null;
    return error === known ? null : error;
  };
}

/** For a take that nothing else follows. Answers what ends the watch, which also ends with the first trouble. */
export function whenInputIsGone(look: () => string | null, tell: (trouble: string) => void): () => void {
  const check = () => {
    const trouble = look();
    if (trouble !== null) end(trouble);
  };
  const timer = setInterval(check, CHECK_MS);
  const unsubscribe = subscribeEngineRestartEvents({ onExited: () => end(ENGINE_STOPPED), onRestarted() {} });
  const stop = () => {
    clearInterval(timer);
    unsubscribe();
  };
  const end = (trouble: string) => {
    stop();
    tell(trouble);
  };
  return stop;
}

import { useEffect, useState } from "react";
import { startDrawnStep } from "./drawnStep.ts";

/** Half a second: the engine tells of itself less often than the page paints. */
const STILL_FRAMES = 30;
const REST_MS = 50;

/**
 * The state of something that follows the engine's signal. `advance` makes the next from the last, and answers the same
 * one when nothing has changed; another `advance` begins anew from `start`, and null stays there.
 */
export function useFollowedSignal<State>(start: State, advance: ((state: State) => State) | null): State {
  const [state, setState] = useState(start);
  useEffect(() => {
    setState(start);
    if (!advance) return undefined;
    let current = start;
    return followSignal(() => {
      const next = advance(current);
      if (next === current) return false;
      current = next;
      setState(next);
      return true;
    });
  }, [start, advance]);
  return state;
}

/** Looks before every paint while `look` finds something new, and now and then while all is still: a silent rack costs nothing. */
function followSignal(look: () => boolean): () => void {
  let stop = () => {};
  function move() {
    let stillFrames = 0;
    stop = startDrawnStep(() => {
      stillFrames = look() ? 0 : stillFrames + 1;
      if (stillFrames < STILL_FRAMES) return;
      stop();
      rest();
    });
  }
  function rest() {
    const timer = setInterval(() => {
      if (!look()) return;
      stop();
      move();
    }, REST_MS);
    stop = () => clearInterval(timer);
  }
  move();
  return () => stop();
}

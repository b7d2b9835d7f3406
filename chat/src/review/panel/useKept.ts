import { useRef } from "react";

/**
 * Every edit of the song gives new records. What is still the same stays the very same here, so that notes which nobody
 * has changed aren't read again.
 */
export function useKept<Value>(now: Value, keep: (before: Value | undefined, now: Value) => Value): Value {
  const kept = useRef<Value>(undefined);
  kept.current = keep(kept.current, now);
  return kept.current;
}

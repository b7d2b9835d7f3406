import { type RefObject, useLayoutEffect, useRef } from "react";

/** What a drag reads of its control: props change while it runs, and its end must not write with old ones. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}

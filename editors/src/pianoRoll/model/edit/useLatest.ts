import { type RefObject, useLayoutEffect, useRef } from "react";

/** For what runs longer than a render, such as a gesture: it must not go on with old values. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}

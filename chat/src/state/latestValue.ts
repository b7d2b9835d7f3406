import { useLayoutEffect, useRef, useState } from "react";

/** Reads what the view was last given. The operation itself stays the same, so what outlives a render can hold it. */
export function useLatest<Value>(value: Value): () => Value {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  }, [value]);
  const [read] = useState(() => () => latest.current);
  return read;
}

/** A scroll position beside the views' state: what moves with it is moved, and nothing renders. */
export interface ScrollValueStore {
  get(): number;
  set(value: number): void;
  /** For a zoom at which the position stays. */
  notify(): void;
  subscribe(listener: () => void): () => void;
}

export function createScrollValueStore(initial: number): ScrollValueStore {
  let value = initial;
  const listeners = new Set<() => void>();
  function notify() {
    for (const listener of listeners) listener();
  }
  return {
    get: () => value,
    set(next) {
      if (next === value) return;
      value = next;
      notify();
    },
    notify,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

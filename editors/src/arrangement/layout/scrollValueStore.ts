/** A scroll position beside the views' state: what moves with it is moved, and nothing renders. */
export interface ScrollValueStore {
  get(): number;
  set(value: number): void;
  subscribe(listener: () => void): () => void;
}

export function createScrollValueStore(initial: number): ScrollValueStore {
  let value = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => value,
    set(next) {
      if (next === value) return;
      value = next;
      for (const listener of listeners) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

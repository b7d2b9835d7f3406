/** A scroll position outside the React state: its subscribers move elements, and no component renders. */
export interface ScrollValueStore {
  get(): number;
  set(value: number): void;
  /** Calls the subscribers without a new position, as after a zoom that keeps it. */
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

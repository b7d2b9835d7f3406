import { afterAppViewUpdates, subscribeAppViewChanges } from "@corvane/page/appState";
import { transportStore } from "@corvane/playback/host";
import { createStore } from "zustand/vanilla";

/** Of the engine as the page's transport uses it. */
export const engineLife = createStore(() => ({
  /** Another project is being opened: what is set now would still reach the old one. */
  isSwitching: false,
  /** Another number, another engine: it has to be told everything anew. */
  engineNumber: 0,
}));

/**
 * Runs the effect now, and anew whenever one of the values is another. What it answers ends it: before its next run, and
 * with the following.
 */
export function followValues<const Values extends readonly unknown[]>(
  read: () => Values,
  effect: (values: NoInfer<Values>) => (() => void) | undefined,
): () => void {
  let known: Values | null = null;
  let end: (() => void) | undefined;
  let isRunning = false;
  let isOver = false;
  function check(): void {
    // An effect may itself change a value.
    if (isRunning || isOver) return;
    isRunning = true;
    try {
      for (let values = read(); !isSame(known, values); values = read()) {
        known = values;
        end?.();
        end = undefined;
        end = effect(values);
      }
    } finally {
      isRunning = false;
    }
  }
  const hear = () => afterAppViewUpdates(check);
  const unsubscribes = [subscribeAppViewChanges(check), transportStore.subscribe(hear), engineLife.subscribe(check)];
  check();
  return () => {
    isOver = true;
    for (const unsubscribe of unsubscribes) unsubscribe();
    end?.();
  };
}

const isSame = (known: readonly unknown[] | null, values: readonly unknown[]): boolean =>
  known !== null && values.every((value, index) => Object.is(value, known[index]));

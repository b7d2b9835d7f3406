import { getEnvironmentData, setEnvironmentData } from "node:worker_threads";

// A thread that is ended while it loads a library of native code takes the whole program with it: the library goes on
// with what it couldn't make.

const KEY = "ravo-audio-host.library";
const FREE = 0;
const LOADING = 1;
const ENDING = 2;

/** Many times as long as it takes, for a thread that has died over it. */
const MAX_LOAD_MS = 1000;

/** Whether a thread loads a library, as it and the one that ends it see it. */
export type LibraryGate = Int32Array;

/** Makes a thread with a gate of its own. */
export function withLibraryGate<Made>(make: () => Made): { made: Made; gate: LibraryGate } {
  const gate = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  setEnvironmentData(KEY, gate);
  try {
    return { made: make(), gate };
  } finally {
    // Neither this thread nor those that others make from here have it.
    setEnvironmentData(KEY, undefined);
  }
}

/** Null when this thread is about to end. To be called once in each. */
export function loadLibrary<Library>(load: () => Library): Library | null {
  const gate = getEnvironmentData(KEY) as unknown as LibraryGate | undefined;
  if (!gate) return load();
  if (Atomics.compareExchange(gate, 0, FREE, LOADING) !== FREE) return null;
  try {
    return load();
  } finally {
    Atomics.store(gate, 0, FREE);
    Atomics.notify(gate, 0);
  }
}

/** Over once the thread can be ended: from then on it loads nothing. */
export async function closeLibraryGate(gate: LibraryGate): Promise<void> {
  if (Atomics.compareExchange(gate, 0, FREE, ENDING) !== LOADING) return;
  await Atomics.waitAsync(gate, 0, LOADING, MAX_LOAD_MS).value;
}

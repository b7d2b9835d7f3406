/*
 * Pretends a slow load inside loadLibrary: tells its parent, waits up to 200 ms, then sets a
 * shared flag.
 */
import { parentPort, workerData } from "node:worker_threads";
import { loadLibrary } from "../loadLibrary.ts";

const loaded: Int32Array = workerData;

loadLibrary(() => {
  parentPort!.postMessage({ news: "loading" });
  Atomics.wait(loaded, 0, 0, 200);
  Atomics.store(loaded, 0, 1);
});

/*
 * Stops a thread as soon as its first news arrives, and checks through shared memory that `stop`
 * was over only after the number there had become 1.
 */
import { expect, test } from "vitest";
import { Thread } from "./thread.ts";

test("a thread that loads a library is ended only after that", async () => {
  const loaded = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  const isLoading = Promise.withResolvers<void>();
  const thread = new Thread(new URL("./testing/loadSlowly.ts", import.meta.url), {
    workerData: loaded,
    onNews: () => isLoading.resolve(),
  });
  await isLoading.promise;
  await thread.stop();
  expect(Atomics.load(loaded, 0)).toBe(1);
});

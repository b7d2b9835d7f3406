// What a page's call to the main process costs, and its bytes, against the page fetching the same from the same server.
import { removeTemporaryFolders, startStudio } from "../src/testing/startStudio.ts";

const MOST_MS = 200;
const BYTES = 5_000_000;

/**
 * "take" answers with a length alone and "give" is asked without bytes, so each of the two loads
 * just one direction.
 */
const studio = await startStudio("<h1>Studio</h1>", {}, ({ requests, schemes }) => {
  requests.handle("take", (_, bytes) => (bytes as Uint8Array).length);
  requests.handle("give", () => new Uint8Array(BYTES));
  schemes.handle("testapp", async ({ url }) =>
    url.endsWith("/bytes")
      ? new Response(new Uint8Array(BYTES))
      : new Response("<h1>Studio</h1>", { headers: { "Content-Type": "text/html" } }),
  );
});

/**
 * The loop runs and is timed inside the page, so a duration covers the whole round trip as the
 * page sees it; the buffer is made before the clock starts. The middle index is worked out here: 9
 * runs give index 4 of the sorted durations, 101 runs give index 50.
 */
const median = async (call: string, runs: number): Promise<number> => {
  const script = `(async () => {
    const bytes = new Uint8Array(${BYTES});
    const durations = [];
    for (let run = 0; run < ${runs}; run += 1) {
      const start = performance.now();
      await ${call};
      durations.push(performance.now() - start);
    }
    return durations.sort((one, other) => one - other)[${runs >> 1}];
  })()`;
  return (await studio.evaluate(script)) as number;
};

const fetched = await median(`fetch("/bytes").then((answer) => answer.arrayBuffer())`, 9);
const report = (what: string, duration: number) =>
  console.log(`${what}: ${duration.toFixed(1)} ms, ${(duration / fetched).toFixed(2)} of a fetch of 5 MB`);

report("a call and its answer", await median(`channel.invoke("take", bytes.subarray(0, 1))`, 101));
const durations = [await median(`channel.invoke("take", bytes)`, 9), await median(`channel.invoke("give")`, 9)];
report("5 MB to the main process", durations[0]);
report("5 MB to the page", durations[1]);
await studio.quit();
await removeTemporaryFolders();
// Only the two 5 MB medians decide the exit code: 150 and 210 ms end with 1, because the slower
// one is over 200.
process.exit(Math.max(...durations) > MOST_MS ? 1 : 0);

// What it costs the page to open a chat of 2,000 messages, and to draw a frame in which more of a reply has come in.
// Painting isn't counted: on a usual machine, the graphics card does it.
import { openTranscriptPage } from "../testing/openTranscriptPage.ts";

const [MESSAGES, OPENINGS, FRAMES] = [2000, 12, 240];
const COUNTED = ["ScriptDuration", "LayoutDuration", "RecalcStyleDuration"];
const WORDS =
  "The left hand plays on every beat, so I’ll thin it to **beats 1 and 3**.\n\n- one\n- two\n\nMore [here](https://a.b).\n\n";

const { page, close } = await openTranscriptPage();
/**
 * The counters come over the DevTools protocol, which needs a Chromium browser.
 */
const devtools = await page.context().newCDPSession(page);
await devtools.send("Performance.enable");

/**
 * The browser reports running totals in seconds. This sums the counted ones in milliseconds, and
 * only the difference of two readings means anything.
 */
async function work(): Promise<number> {
  const { metrics } = await devtools.send("Performance.getMetrics");
  return metrics.filter(({ name }) => COUNTED.includes(name)).reduce((sum, { value }) => sum + value * 1000, 0);
}

/**
 * `prepare` and `step` are source text for the page, with INDEX replaced by the number of the run
 * in `prepare`. Each is followed by a wait for the next animation frame, and only `step` lies
 * between the two readings.
 */
async function measure(what: string, times: number, most: number, prepare: string, step: string): Promise<void> {
  const taken: number[] = [];
  for (let index = 0; index < times; index++) {
    await page.evaluate(`${prepare}; new Promise(requestAnimationFrame)`.replaceAll("INDEX", String(index)));
    const before = await work();
    await page.evaluate(`${step}; new Promise(requestAnimationFrame)`);
    taken.push((await work()) - before);
  }
  taken.sort((one, other) => one - other);
  // With 12 runs, these are the items at 6 and 11, so the late one is the slowest; with 240 runs,
  // they are at 120 and 228.
  const [median, late] = [taken[times >> 1]!, taken[Math.floor(times * 0.95)]!];
  console.log(`${what}: ${median.toFixed(1)} ms, at the 95th percentile ${late.toFixed(1)} ms (at most ${most} ms)`);
  // Sets the exit code without ending the process, so the next measurement and `close` still run.
  if (late > most) process.exitCode = 1;
}

// The helpers are globals of the page, because the later steps run there as text. Messages with an
// even index come from the user.
await page.evaluate(`
  globalThis.words = ${JSON.stringify(WORDS)}.repeat(12);
  globalThis.say = (id, role, text) => ({ id, role, parts: [{ type: "text", text }] });
  globalThis.chatOf = (name) => Array.from({ length: ${MESSAGES} }, (_, index) =>
    say(name + index, index % 2 ? "assistant" : "user", words.slice(0, 200)));
  globalThis.old = chatOf("old");
`);
const open = "probe.show({ messages: next })";
// The index becomes part of the message ids, such as "3-0" and "3-1", so no opening meets the ids
// of the one before.
await measure("Opening a long chat", OPENINGS, 100, "probe.show({ messages: [] }); next = chatOf('INDEX-')", open);
/**
 * The old messages stay the same objects in every frame; only the array around them and the live
 * reply are new.
 */
const grown = "next = [...old, say('live', 'assistant', words.slice(0, 8 * INDEX + 1))]";
await measure("A frame of a reply", FRAMES, 4, grown, `probe.show({ messages: next, isAssistantBusy: true })`);
await close();

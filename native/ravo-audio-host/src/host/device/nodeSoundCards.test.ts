/*
 * Opens real cards of the library without a sink, so that no sound hardware is needed, and watches
 * them from outside. The ring's counters show how fast sound is taken, and the process's own
 * figures show what the threads cost and how they are scheduled. What depends on a busy machine is
 * awaited instead of being checked once.
 */
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { framesAhead, newSoundRing, newsCount, readFrames, writeSound } from "../live/soundRing.ts";
import { until } from "../testing/client.ts";
import { CARD_PLACE, setRealTime } from "../threads/threadPriority.ts";
import { openCard } from "./nodeSoundCards.ts";

test("the sound is taken out of the ring, with a sound card or without", async () => {
  const ring = newSoundRing();
  const frames = 4800;
  writeSound(ring, new Float32Array(frames), new Float32Array(frames), frames);
  const card = await openCard({ type: "none" }, { sampleRate: 44_100, bufferFrames: 256 }, ring);
  onTestFinished(() => card.close());
  expect(card).toMatchObject({ sampleRate: 44_100, channels: 2 });
  await until(() => readFrames(ring) === frames);
});

test("silence is taken as fast as sound, also in large buffers", async () => {
  const ring = newSoundRing();
  const card = await openCard({ type: "none" }, { sampleRate: 48_000, bufferFrames: 2048 }, ring);
  onTestFinished(() => card.close());
  await until(() => newsCount(ring) > 1);
  const silence = new Float32Array(48_000);
  await until(async () => {
    // Fills the ring up to a whole second again, so that it can't run empty within the half second
    // that is measured.
    writeSound(ring, silence, silence, silence.length - framesAhead(ring));
    const [start, before] = [performance.now(), readFrames(ring)];
    await setTimeout(500);
    // At 48 frames per millisecond, 500 ms are 24,000 frames, of which 19,200 are enough. Buffers
    // of 2048 frames are taken whole, so the count may be off by one of about twelve.
    return readFrames(ring) - before > 0.8 * 48 * (performance.now() - start);
  });
});

test("an open sound card leaves the processor alone while it waits", async () => {
  const card = await openCard({ type: "none" }, { bufferFrames: 256 }, newSoundRing());
  onTestFinished(() => card.close());
  // What else this process does now and then, such as clearing up, isn't the card's.
  await until(async () => {
    const [start, before] = [performance.now(), process.cpuUsage()];
    await setTimeout(700);
    const { user, system } = process.cpuUsage(before);
    // Microseconds become milliseconds here: in 700 ms, all threads together may use less than 245
    // ms of processor time.
    return (user + system) / 1000 / (performance.now() - start) < 0.35;
  });
});

/** The names of this process's threads that never wait for others. */
function realTimeThreads(): string[] {
  const fifo = "1";
  return readdirSync("/proc/self/task").flatMap((id) => {
    try {
      // The name may itself hold spaces or brackets, so the greedy match runs to the last bracket.
      // The fields after it then start with the third, and index 38 is the 41st, the scheduling
      // policy.
      const [, name, fields] = /\((.*)\) (.*)/.exec(readFileSync(`/proc/self/task/${id}/stat`, "latin1"))!;
      return fields.split(" ")[38] === fifo ? [name] : [];
    } catch {
      // It has ended.
      return [];
    }
  });
}

test.runIf(process.platform === "linux")(
  "the thread that gives a card its sound never waits for others, where this user may ask for that",
  async ({ skip }) => {
    setRealTime(CARD_PLACE);
    const isAllowed = realTimeThreads().length > 0;
    // Without this, the test's own thread would stay in the list, and the last wait would never
    // end.
    setRealTime(null);
    if (!isAllowed) skip();
    const ring = newSoundRing();
    const card = await openCard({ type: "none" }, { bufferFrames: 256 }, ring);
    await until(() => newsCount(ring) > 1);
    expect(realTimeThreads()).toContain("WorkerThread");
    // Closed here and not when the test finishes, because the next line checks what closing leaves
    // behind.
    await card.close();
    await until(() => realTimeThreads().length === 0);
  },
);

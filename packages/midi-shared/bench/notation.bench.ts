// Reading and normalising a clip's text, against the fastest way there is to read the same notes.
import { normalizeRavoScript, parseRavoScript, serializePitchNote } from "../src/index.ts";

const MOST_TIMES_JSON = 10;
const MOST_GROWTH = 12;

const large = clip(10_000);
// Ten clips one after the other: one alone would stay in the processor's cache, where no user's clip is.
const smallOnes = Array.from({ length: 10 }, (_, index) => clip(1_000, index));
const records = JSON.stringify(parseRavoScript(large).notes.map(({ sourceLine, ...note }) => note));

const [json, normalizeLarge, normalizeSmallOnes] = medianTimes([
  () => JSON.parse(records),
  () => normalizeRavoScript(large),
  () => smallOnes.map((text) => normalizeRavoScript(text)),
]);

const timesJson = normalizeLarge! / json!;
const normalizeSmall = normalizeSmallOnes! / smallOnes.length;
const growth = normalizeLarge! / normalizeSmall;
const figure = `read and normalise 10,000 notes: ${normalizeLarge!.toFixed(2)} ms`;
console.log(`${figure}, ${timesJson.toFixed(1)} times JSON.parse of them (at most ${MOST_TIMES_JSON})`);
console.log(`${figure}, ${growth.toFixed(1)} times a clip of 1,000 (at most ${MOST_GROWTH})`);
process.exit(timesJson > MOST_TIMES_JSON || growth > MOST_GROWTH ? 1 : 0);

/** Three voices in eighths; some notes overlap the next of their pitch. */
function clip(count: number, transposed = 0): string {
  const notes = Array.from({ length: count }, (_, index) => ({
    pitch: 36 + transposed + ((index * 7) % 48),
    startBeats: Math.floor(index / 3) / 2,
    durationBeats: index % 5 === 0 ? 9 : 0.5,
    velocity: 60 + ((index * 13) % 60),
  }));
  return notes.map((note) => serializePitchNote(note)).join("\n");
}

/** All in turn, so that a busy machine slows them alike, and each without the garbage of the one before. */
function medianTimes(tasks: (() => void)[], rounds = 60): number[] {
  const times = tasks.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, task] of tasks.entries()) {
      globalThis.gc?.();
      const started = performance.now();
      task();
      times[index]!.push(performance.now() - started);
    }
  }
  return times.map((of) => of.toSorted((one, other) => one - other)[rounds / 2]!);
}

// Reading and normalising a clip's text, against the fastest way there is to read the same notes.
import { normalizeRavoScript, parseRavoScript, serializePitchNote } from "../src/index.ts";

const MOST_TIMES_JSON = 10;
const MOST_GROWTH = 12;

const small = clip(1_000);
const large = clip(10_000);
const records = JSON.stringify(parseRavoScript(large).notes.map(({ sourceLine, ...note }) => note));

const [json, normalizeLarge, normalizeSmall] = medianTimes([
  () => JSON.parse(records),
  () => normalizeRavoScript(large),
  () => normalizeRavoScript(small),
]);

const timesJson = normalizeLarge! / json!;
const growth = normalizeLarge! / normalizeSmall!;
report("read and normalise 10,000 notes", normalizeLarge!, timesJson, `JSON.parse of them, at most ${MOST_TIMES_JSON}`);
report("the same with 1,000 notes", normalizeSmall!, growth, `that for 10,000, at most ${MOST_GROWTH}`);
process.exit(timesJson > MOST_TIMES_JSON || growth > MOST_GROWTH ? 1 : 0);

/** Three voices in eighths; some notes overlap the next of their pitch. */
function clip(count: number): string {
  const notes = Array.from({ length: count }, (_, index) => ({
    pitch: 36 + ((index * 7) % 48),
    startBeats: Math.floor(index / 3) / 2,
    durationBeats: index % 5 === 0 ? 9 : 0.5,
    velocity: 60 + ((index * 13) % 60),
  }));
  return notes.map((note) => serializePitchNote(note)).join("\n");
}

/** All in turn, so that a busy machine slows them alike. */
function medianTimes(tasks: (() => void)[], rounds = 60): number[] {
  const times = tasks.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, task] of tasks.entries()) {
      const started = performance.now();
      task();
      times[index]!.push(performance.now() - started);
    }
  }
  return times.map((of) => of.toSorted((one, other) => one - other)[rounds / 2]!);
}

function report(what: string, milliseconds: number, ratio: number, reference: string) {
  console.log(`${what}: ${milliseconds.toFixed(2)} ms, ${ratio.toFixed(1)} times ${reference}`);
}

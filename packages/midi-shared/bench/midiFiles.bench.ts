// Reading the facts of a MIDI file, against a parser that only takes its bytes apart into events.
import { parseMidi, writeMidi } from "midi-file";
import { readMidiFileFacts } from "../src/midi/midiFileFacts.ts";

const MOST_TIMES_PARSER = 2;
const ROUNDS = 15;
/** In a row, so that each pays for its own garbage. */
const READINGS = 10;

const bytes = fileOf(100_000);
const times = { parser: [] as number[], facts: [] as number[] };
// In turn, so that a busy machine slows both alike.
for (let round = 0; round < ROUNDS; round += 1) {
  times.parser.push(timeOf(() => parseMidi(bytes)));
  times.facts.push(timeOf(() => readMidiFileFacts(bytes)));
}
const [parser, facts] = [median(times.parser), median(times.facts)];
const ratio = facts / parser;
console.log(
  `facts of 100,000 notes: ${facts.toFixed(1)} ms, ${ratio.toFixed(2)} times the parser's ${parser.toFixed(1)} ms, at most ${MOST_TIMES_PARSER}`,
);
process.exit(ratio > MOST_TIMES_PARSER ? 1 : 0);

/** Eight tracks of chords that overlap the next of their pitch now and then. */
function fileOf(noteCount: number): Uint8Array {
  const tracks = Array.from({ length: 8 }, (_, channel) => {
    const notes = Array.from({ length: noteCount / 8 }, (_, index) => {
      const noteNumber = 36 + ((index * 7) % 48);
      const start = Math.floor(index / 3) * 240;
      return [
        { ticks: start, type: "noteOn", channel, noteNumber, velocity: 60 + ((index * 13) % 60) },
        { ticks: start + (index % 5 === 0 ? 4320 : 240), type: "noteOff", channel, noteNumber, velocity: 0 },
      ] as const;
    });
    let reached = 0;
    return notes
      .flat()
      .sort((one, other) => one.ticks - other.ticks)
      .map(({ ticks, ...event }) => {
        const deltaTime = ticks - reached;
        reached = ticks;
        return { deltaTime, ...event };
      });
  });
  return Uint8Array.from(writeMidi({ header: { format: 1, numTracks: 8, ticksPerBeat: 480 }, tracks }));
}

function timeOf(reading: () => void): number {
  const started = performance.now();
  for (let time = 0; time < READINGS; time += 1) reading();
  return (performance.now() - started) / READINGS;
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!;
}

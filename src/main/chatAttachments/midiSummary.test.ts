/*
 * Gives the MIDI worker's tasks straight to runMidiWorkerTask, without a thread, and checks the
 * messages that come back through the same schemas that the main side uses. Facts from one answer
 * are fed into later tasks, to show that rendering from them equals reading the bytes again. The
 * last test starts a real thread and compares its message with the direct call.
 */
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { expect, test } from "vitest";
import { runMidiWorkerTask } from "./midiSummary.ts";
import {
  errorMessageSchema,
  parseMessageSchema,
  readMessageSchema,
  summaryMessageSchema,
} from "./midiWorkerMessages.ts";
import { midiFile } from "./testing/midiFile.ts";

/**
 * Three parts of one note each, C4, C#4 and D4 in turn. The middle one has no name, which shows
 * how a part is given by its number alone.
 */
const song = midiFile("Lead", "", "Bass");
const read = (bytes: Uint8Array, request: object) => runMidiWorkerTask({ task: "read", bytes, request });
const importOf = (bytes: Uint8Array, request: object) => runMidiWorkerTask({ task: "import", bytes, request });

test("summarizes a file", () => {
  const { summary } = summaryMessageSchema.parse(runMidiWorkerTask({ task: "summarize", bytes: song }));
  expect(summary).toMatchObject({
    parts: [{ index: 1, name: "Lead" }, { name: "" }, { name: "Bass", noteCount: 1 }],
    tempos: [{ bpm: 120, at: { bar: 1, beat: 1 }, implied: true }],
    lengthBars: 1,
  });
});

test("answers a read or an import of the facts as it does of the bytes", () => {
  const reading = readMessageSchema.parse(read(song, { part: 1 }));
  expect(reading.outcome).toMatchObject({
    reading: { ravoscript: '// Part 1 "Lead" — ch 1, 1 notes\nN: C4 @1:1 → 1' },
  });
  const { facts } = reading;
  expect(facts?.parts[0]?.notes).toBeInstanceOf(Float64Array);
  // The answer carries the outcome without the facts, since the caller already holds them.
  expect(runMidiWorkerTask({ task: "render", facts, request: { part: 1 } })).toEqual({ outcome: reading.outcome });

  // Part 2 is asked for twice and before part 1. The import gives it once and keeps the order
  // asked for, while partCount still tells the 3 parts of the file.
  const request = { parts: [2, 2, 1], merge: false };
  const imported = parseMessageSchema.parse(importOf(song, request));
  expect(imported).toEqual({
    facts,
    outcome: {
      parsed: {
        layout: "split",
        partCount: 3,
        tempo: 120,
        timeSignature: "4/4",
        parts: [
          { index: 2, name: "", noteCount: 1, ravoscript: "N: C#4 @1:1 → 1" },
          { index: 1, name: "Lead", noteCount: 1, ravoscript: "N: C4 @1:1 → 1" },
        ],
      },
    },
  });
  expect(runMidiWorkerTask({ task: "render-import", facts, request })).toEqual({ outcome: imported.outcome });
  // Without a choice of parts a merge takes the whole file, and the notes stand in one script with
  // no part names.
  expect(importOf(song, { merge: true })).toMatchObject({
    outcome: { parsed: { layout: "merge", ravoscript: "N: C4 @1:1 → 1\nN: C#4 @1:1 → 1\nN: D4 @1:1 → 1" } },
  });
});

test("says what a file doesn't have", () => {
  const names = Array.from({ length: 20 }, () => "");
  const listed = Array.from({ length: 16 }, (_, index) => index + 1).join(", ");
  // A selection that doesn't fit is an outcome with a text that names what the file does have, not
  // an error. Of the missing parts 9 and 8, the one asked for first is named.
  const selections: [message: object, invalidSelection: string][] = [
    [read(song, { part: 7 }), 'Part 7 does not exist. This file has 3 parts: 1 "Lead", 2, 3 "Bass".'],
    [importOf(midiFile("A"), { parts: [1, 9, 8], merge: true }), 'Part 9 does not exist. This file has 1 part: 1 "A".'],
    [read(midiFile(...names), { part: 21 }), `Part 21 does not exist. This file has 20 parts: ${listed}, … 20.`],
    [read(midiFile(), { part: 1 }), "Part 1 does not exist: this file has no parts with notes."],
    [read(song, { bars: { start: 9, end: 9 } }), "bars.start 9 is past the end of the file, which has 1 bar."],
    [
      importOf(midiFile(...Array(300).fill("")), { merge: false }),
      "This file has 300 parts. Pass parts with at most 256 part numbers to import it.",
    ],
  ];
  for (const [message, invalidSelection] of selections)
    expect(message).toMatchObject({ outcome: { invalidSelection } });
});

test("answers every failure with an error", () => {
  const { facts } = readMessageSchema.parse(read(song, {}));
  // Facts from a good read with just the meter changed, so that the task passes the check of its
  // form and fails in the import itself.
  const endless = { ...facts, meterChanges: [{ ticks: 0, numerator: 1000, denominator: 4 }] };
  const failures: [task: unknown, error: string | RegExp][] = [
    [undefined, "The MIDI worker got an invalid task"],
    [{ task: "render", request: {} }, "The MIDI worker got an invalid task"],
    [{ task: "read", bytes: song, request: { part: 0 } }, "The MIDI worker got an invalid task"],
    [{ task: "summarize", bytes: Buffer.from("Dear Sir or Madam") }, /^Bad MIDI file/],
    [
      { task: "render-import", facts: endless, request: { merge: true } },
      "The MIDI file has timing Corvane cannot import",
    ],
  ];
  for (const [task, error] of failures) {
    // The failure has to come back as a message: if the call threw instead, the test would end
    // here.
    expect(errorMessageSchema.parse(runMidiWorkerTask(task)).error).toMatch(error);
  }
});

test("a thread answers its task once and ends, the notes still packed", async () => {
  const task = { task: "read", bytes: song, request: {} };
  const worker = new Worker(new URL("./midiSummaryWorker.ts", import.meta.url), { workerData: task });
  const messages: unknown[] = [];
  // Gathers every message, so that a second answer would show in the comparison below.
  worker.on("message", (message) => messages.push(message));
  // Nobody terminates the thread, so this waits until it ends by itself. Code 0 means that it
  // ended without a failure.
  expect(await once(worker, "exit")).toEqual([0]);
  // Equal to the direct answer, so the packed notes come through the passage between threads
  // unchanged.
  expect(messages).toEqual([runMidiWorkerTask(task)]);
});

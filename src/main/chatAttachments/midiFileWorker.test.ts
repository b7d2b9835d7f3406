/*
 * Runs the MIDI file worker with real threads, counting loads to see what its cache spares, and
 * tests the slots on their own with promises that are ended by hand.
 */
import { expect, it, vi } from "vitest";
import { midiFileWorker } from "./midiFileWorker.ts";
import { createSlots } from "./slots.ts";
import { midiFile } from "./testing/midiFile.ts";

it("remembers the files that were read last", async () => {
  const { read, parse } = midiFileWorker();
  const load = vi.fn(async (key: string) => midiFile(key));
  const source = (key: string) => ({ key, load: () => load(key) });
  // Empties the record as it reads it, so each check sees the loads since the last one.
  const loaded = () => load.mock.calls.splice(0).flat();
  // Asked at once for one file, the second waits its turn and finds the facts of the first.
  const [first, second] = await Promise.all([read(source("A"), {}), parse(source("A"), { merge: true })]);
  expect([first, second]).toMatchObject([{ reading: {} }, { parsed: { parts: [{ name: "A" }] } }]);
  expect(loaded()).toEqual(["A"]);
  // With room for two, C pushes out B because A was used in between, and the last B pushes out C.
  for (const key of ["B", "A", "C", "A", "B"]) await read(source(key), {});
  expect(loaded()).toEqual(["B", "C", "B"]);
});

it("passes on what the thread fails with, and ends one that takes too long", async () => {
  await expect(midiFileWorker().summarize(Uint8Array.of(1))).rejects.toThrow(/MIDI|header|file/i);
  await expect(midiFileWorker({ timeoutMs: 1 }).summarize(midiFile("A"))).rejects.toThrow("The MIDI worker timed out");
});

it("lets two pieces of work run at once, and the others in order or not at all", async () => {
  const runInSlot = createSlots(2);
  const log: string[] = [];
  const works = ["a", "b", "c", "d"].map((name) => {
    const { promise, resolve: end } = Promise.withResolvers<void>();
    void runInSlot(() => {
      log.push(name);
      return promise;
    });
    return end;
  });
  const limit = { deadline: Date.now() + 10, lateError: () => new Error("late") };
  await expect(runInSlot(async () => log.push("e"), limit)).rejects.toThrow("late");
  expect(log).toEqual(["a", "b"]);
  // Ending b frees one slot, which goes to c, the first still waiting.
  works[1]!();
  await new Promise(setImmediate);
  expect(log).toEqual(["a", "b", "c"]);
  // Resolving b again does nothing, and d's promise is settled before d even starts.
  for (const end of works) end();
  await runInSlot(async () => log.push("f"));
  expect(log).toEqual(["a", "b", "c", "d", "f"]);
});

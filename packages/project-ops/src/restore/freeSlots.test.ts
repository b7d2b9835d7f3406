import { expect, it } from "vitest";
import { testClip } from "../testing/project.ts";
import { clipsCollide, handOver, orderIntoFreeSlots } from "./freeSlots.ts";

/** A clip of four beats from the given beat on. */
const at = (number: number, startBeat: number) => testClip(number, { startBeat });
const order = (wanted: ReturnType<typeof at>[], standing: ReturnType<typeof at>[]) =>
  orderIntoFreeSlots(wanted, standing, clipsCollide).map(({ name }) => name);

it("moves a clip only once its place is free", () => {
  expect(order([at(1, 4), at(2, 0)], [at(1, 8), at(2, 4)])).toEqual(["Clip 2", "Clip 1"]);
  expect(order([at(1, 4), at(2, 8)], [at(1, 0), at(2, 4)])).toEqual(["Clip 2", "Clip 1"]);
});

it("leaves clips that block each other in the order in which they were given", () => {
  expect(order([at(1, 4), at(2, 0), at(3, 12)], [at(1, 0), at(2, 4), at(3, 8)])).toEqual([
    "Clip 3",
    "Clip 1",
    "Clip 2",
  ]);
});

it("lets one of them step aside", () => {
  const aside = (clip: ReturnType<typeof at>) => ({ ...clip, startBeat: 100 });
  const steps = handOver([at(1, 4), at(2, 0)], [at(1, 0), at(2, 4)], clipsCollide, aside);
  expect(steps.map(({ name, startBeat }) => [name, startBeat])).toEqual([
    ["Clip 2", 100],
    ["Clip 1", 4],
    ["Clip 2", 0],
  ]);
});

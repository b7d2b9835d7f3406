/*
 * Checks the order in which clips get to their places, with clips reduced to a number and a start
 * beat. The first tests ask for the order alone, the later ones for every step of an exchange,
 * stepping aside included.
 */
import { expect, it } from "vitest";
import { testClip } from "../testing/project.ts";
import { clipsCollide, handOver, orderIntoFreeSlots } from "./freeSlots.ts";

/** A clip of four beats from the given beat on. */
const at = (number: number, startBeat: number) => testClip(number, { startBeat });
const order = (wanted: ReturnType<typeof at>[], standing: ReturnType<typeof at>[]) =>
  orderIntoFreeSlots(wanted, standing, clipsCollide).map(({ name }) => name);

it("moves a clip only once its place is free", () => {
  // Clip 1 wants beats 4 to 8, where Clip 2 stands until it has gone to 0. Clips that only touch
  // don't collide.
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
  // Clip 1 waits for Clip 2 and the other way round. The walk starts at Clip 1, so its blocker,
  // Clip 2, is the one to go to 100.
  const steps = handOver([at(1, 4), at(2, 0)], [at(1, 0), at(2, 4)], clipsCollide, aside);
  expect(steps.map(({ name, startBeat }) => [name, startBeat])).toEqual([
    ["Clip 2", 100],
    ["Clip 1", 4],
    ["Clip 2", 0],
  ]);
});

it("lets one step aside for each pair, with a thousand clips to exchange", () => {
  const numbers = Array.from({ length: 1000 }, (_, number) => number);
  // With a turn of 1, clip 0 changes places with 1, 2 with 3 and so on: 500 pairs of three steps
  // each make 1500.
  const clips = (turn: number) => numbers.map((number) => at(number, (number ^ turn) * 4));
  let asked = 0;
  const steps = handOver(
    clips(1),
    clips(0),
    (clip, other) => {
      asked += 1;
      return clipsCollide(clip, other);
    },
    (clip) => ({ ...clip, startBeat: 10_000 + clip.startBeat }),
  );
  expect(steps).toHaveLength(1500);
  // Once for every two clips, and once for each that moves.
  expect(asked).toBeLessThan(3 * 1000 ** 2);
});

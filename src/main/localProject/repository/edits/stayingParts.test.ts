/*
 * Counts, with a proxy around a step's clips, how often planning its undo lists them all, so that
 * work growing with the square of their number is noticed.
 */
import { indexById } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { planBesideParts } from "./stayingParts.ts";

it("doesn't look through all clips of a step for each of them: another meter and deleted tracks reach thousands", () => {
  const clips = Array.from({ length: 50 }, (_, index) => testClip({ id: testId(index + 11), startBeat: 4 * index }));
  let looks = 0;
  const watched = new Proxy(Object.fromEntries(indexById(clips)), {
    // Object.values and Object.entries ask for the keys once a pass, a lookup by id doesn't.
    ownKeys(all) {
      looks++;
      return Reflect.ownKeys(all);
    },
  });
  const all = { tracks: {}, clips: watched, automationLanes: {} };
  const meter = { before: "4/4", after: "4/4" };
  const undo = (after: typeof all) => ({ direction: "undo", bases: [{ before: all, after, meter }] }) as const;
  const back = planBesideParts(openTestStore(), undo({ ...all, clips: {} }), testSnapshot({ clips: [] }));
  expect(back.restored).toBe(clips.length);
  // A single pass within the loop over the clips would already make 50.
  expect(looks).toBeLessThan(clips.length);
});

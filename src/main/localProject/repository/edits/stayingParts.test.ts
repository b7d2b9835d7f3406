import { indexById } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { withoutTurnedFronts } from "./stayingParts.ts";

it("looks through the clips of a step once, not once for each of them: another meter changes thousands", () => {
  const clips = Array.from({ length: 20 }, (_, index) => testClip({ id: testId(index + 11), startBeat: 4 * index }));
  const side = { tracks: {}, clips: Object.fromEntries(indexById(clips)), automationLanes: {} };
  let looks = 0;
  const watched = new Proxy(side.clips, {
    ownKeys(all) {
      looks++;
      return Reflect.ownKeys(all);
    },
  });
  const step = { direction: "undo", bases: [{ before: side, after: { ...side, clips: watched } }] } as const;
  expect(withoutTurnedFronts(testSnapshot({ clips }), step)).toEqual({ step, turnedCount: 0 });
  expect(looks).toBeLessThan(clips.length);
});

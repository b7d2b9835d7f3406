import { expect, it } from "vitest";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { snapshotJson } from "./snapshotJson.ts";

it("says the same as plain JSON, in any script", () => {
  const clips = [testClip({ name: "Стих 🎹 → 1" }), testClip({ id: testId(4) })];
  for (const snapshot of [testSnapshot({ clips, automationLanes: [] }), testSnapshot({ tracks: [] })]) {
    expect(JSON.parse(snapshotJson(snapshot).toString())).toEqual(snapshot);
  }
});

it("keeps everything else in its place when a record changes a little", () => {
  const clips = Array.from({ length: 100 }, (_, index) => testClip({ id: testId(100 + index) }));
  const before = snapshotJson(testSnapshot({ clips }));
  const after = snapshotJson(testSnapshot({ clips: clips.with(50, { ...clips[50]!, name: "Chorus" }) }));
  const changed = before.filter((byte, index) => byte !== after[index]).length;
  expect(after.length).toBe(before.length);
  expect(changed).toBeLessThan(4096);
});

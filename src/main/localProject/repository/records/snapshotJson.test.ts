/*
 * Checks the stored JSON of a snapshot for three things: that it parses back to the same value,
 * that a small edit leaves the other bytes in place, and that cached texts don't pile up while old
 * records are still referenced.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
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
  // With 16 records to a part, clip 50 lies in the fourth one, clips 48 to 63. The room at its end
  // takes up the new name's length, so the parts after it don't move.
  const clips = Array.from({ length: 100 }, (_, index) => testClip({ id: testId(100 + index) }));
  const before = snapshotJson(testSnapshot({ clips }));
  const after = snapshotJson(testSnapshot({ clips: clips.with(50, { ...clips[50]!, name: "Chorus" }) }));
  const changed = before.filter((byte, index) => byte !== after[index]).length;
  expect(after.length).toBe(before.length);
  expect(changed).toBeLessThan(4096);
});

it("holds no texts of what only undo still knows", () => {
  // The flag comes too late for the running context, but one created afterwards has `gc`.
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc") as () => void;
  const held = () => {
    // Memory is given back in the background. The second time begins when that is done.
    for (let time = 0; time < 2; time++) collectGarbage();
    return process.memoryUsage().arrayBuffers / 2 ** 20;
  };
  // About 1.2 MB as JSON, in one part with the edited clip. A hundred such texts would hold over
  // 100 MiB.
  const long = testClip({ id: testId(4), ravoscript: "N:C4\n".repeat(200_000) });
  const before = held();
  const edited = Array.from({ length: 100 }, (_, index) => {
    const clip = testClip({ name: `Edit ${index}` });
    snapshotJson(testSnapshot({ clips: [clip, long] }));
    return clip;
  });
  expect(held() - before).toBeLessThan(25);
  // Reading `edited` after the measurement keeps the clips, which are the cache's weak keys, alive
  // until then.
  expect(edited).toHaveLength(100);
});

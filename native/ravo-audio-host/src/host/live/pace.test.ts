/*
 * Feeds Pace shares of rendering time and checks when a song counts as crowded or large, and how
 * many blocks are then ordered.
 */
import { expect, test } from "vitest";
import { Pace } from "./pace.ts";

test("what is played by hand is heard later only in songs that need much of a core, until they stop", () => {
  const pace = new Pace();
  // 0.1 stays crowded while playing; once stopped, it only passes the 0.05 limit, which gives 4
  // blocks instead of 8.
  const areCrowded = [0.2, 0.5, 0.1, 0.1].map((share, index) => {
    pace.follow(share, index < 3);
    return pace.isCrowded;
  });
  expect(areCrowded).toEqual([false, true, true, false]);
  // So that nothing has to change when it starts.
  pace.trackCount = 100;
  pace.follow(0, false);
  expect(pace.isCrowded).toBe(true);
  pace.trackCount = 10;
  const areLarge = [true, false].map((isPlaying) => {
    pace.follow(0, isPlaying);
    return pace.isLarge;
  });
  expect(areLarge).toEqual([true, false]);
});

test("a longer delay after dropouts is used to render more blocks in a row", () => {
  const pace = new Pace();
  pace.follow(0.5, true);
  // Half the lead makes one order, so 8192 frames would give at least 32 blocks but for the cap.
  expect([2048, 3072, 8192].map((leadFrames) => pace.blocksFor(1, leadFrames))).toEqual([8, 12, 16]);
});

/*
 * Checks that a heavy report counts once per project, and that a light one after `forgetLoad`
 * leaves the next heavy one free to count.
 */
import { expect, test } from "vitest";
import { CONFIG } from "../../../engine/testing/playing.ts";
import { TrackSharing } from "./trackSharing.ts";

test("judges each project by what it takes itself", () => {
  const sharing = new TrackSharing({} as never, {} as never, CONFIG, () => {});
  const heavy = { playing: true, coreShare: 0.9 };
  expect([sharing.isOverloaded(heavy), sharing.isOverloaded(heavy)]).toEqual([true, false]);
  sharing.forgetLoad();
  expect([sharing.isOverloaded({ ...heavy, coreShare: 0.1 }), sharing.isOverloaded(heavy)]).toEqual([false, true]);
});

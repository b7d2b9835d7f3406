/*
 * Fills a `HistoryStepCache` up to its limits of count and room, and checks by `recall` which
 * steps are left.
 */
import type { HistoryStepBasis } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testClip } from "../../testing/projects.ts";
import { HISTORY_STEP_CACHE_BYTES, HISTORY_STEP_CACHE_LIMIT, HistoryStepCache } from "./historyStepCache.ts";

function step(ravoscript = ""): HistoryStepBasis {
  const clip = testClip({ ravoscript });
  const side = { tracks: {}, clips: { [clip.id]: clip }, automationLanes: {} };
  return { before: side, after: side, meter: { before: "4/4", after: "4/4" } };
}

it("keeps each project's latest steps", () => {
  const cache = new HistoryStepCache();
  const first = step();
  cache.remember("song", "0", first);
  cache.remember("other", "0", first);
  // With the first step these are exactly as many as the limit allows, so nothing is forgotten
  // yet.
  for (let request = 1; request < HISTORY_STEP_CACHE_LIMIT; request += 1) cache.remember("song", `${request}`, step());
  expect(cache.recall("song", "0")).toBe(first);
  // Remembering a key again makes it the newest, so the next new step pushes out "1" instead of
  // "0".
  cache.remember("song", "0", step("again"));
  cache.remember("song", "new", step());
  expect(cache.recall("song", "1")).toBeUndefined();
  expect(cache.recall("song", "0")).toEqual(step("again"));
  expect(cache.recall("other", "0")).toBe(first);
});

it("forgets old steps, and even a new one, that take too much room", () => {
  const cache = new HistoryStepCache();
  // A basis holds the text twice, and each character counts as two bytes.
  const half = step("x".repeat(HISTORY_STEP_CACHE_BYTES / 8));
  cache.remember("song", "1", half);
  // The texts alone fill the room exactly, and the keys and other values push it over, so the
  // older step goes.
  cache.remember("song", "2", half);
  expect([cache.recall("song", "1"), cache.recall("song", "2")]).toEqual([undefined, half]);
  // This text fills the whole room by itself, so the loop forgets the older step and then the new
  // one.
  cache.remember("song", "3", step("x".repeat(HISTORY_STEP_CACHE_BYTES / 4)));
  expect([cache.recall("song", "2"), cache.recall("song", "3")]).toEqual([undefined, undefined]);
  // Fits only if the forgotten steps have given their bytes back.
  cache.remember("song", "4", half);
  expect(cache.recall("song", "4")).toBe(half);
});

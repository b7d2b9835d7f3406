/*
 * Tests which paths count as inside /songs; neither dots that lead out of it nor a longer name
 * that begins alike will do.
 */
import { expect, it } from "vitest";
import { isPathContainedInRoot } from "./isPathContainedInRoot.ts";

it.each([
  ["/songs", true],
  ["/songs/take.wav", true],
  ["/songs/..take.wav", true],
  ["/songs/old/../take.wav", true],
  ["/songs/../take.wav", false],
  ["/songs of others/take.wav", false],
  ["/", false],
])("%s in /songs: %s", (path, isInside) => {
  expect(isPathContainedInRoot("/songs", path)).toBe(isInside);
});

/*
 * Keeps the copy waiting on an unfinished recording to see the window held, then answers that
 * saving failed and expects both the refusal and the window's release.
 */
import { expect, it } from "vitest";
import { isWindowHeld } from "../../desktop/index.ts";
import { copyConflictedProject } from "./conflictRecovery.ts";

it("lets the window ask before it closes while a conflicted project is being copied", async () => {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const copying = copyConflictedProject("song", "Song", { finishRecording: () => promise });
  expect(isWindowHeld()).toBe(true);
  resolve(false);
  await expect(copying).rejects.toThrow("still being saved");
  expect(isWindowHeld()).toBe(false);
});

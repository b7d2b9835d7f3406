/*
 * Pins how version guards behave when two operations of one batch change the same clip, under the
 * default policy and under "latest".
 */
import { expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { testClip, testSnapshot } from "./testing/project.ts";

const clip = testClip(1, { version: entityVersion(3) });
const snapshot = testSnapshot({ clips: [clip] });
const rename = (name: string, expected: number): ProjectOperation => ({
  type: "clip.update",
  clipId: clip.id,
  patch: { name, expectedVersion: entityVersion(expected) },
});
const renamings = [rename("Verse", 3), rename("Chorus", 3)];

// The first renaming raises the version from 3 to 4, so the second one's guard of 3 no longer
// fits. The throw must leave the given snapshot as it was.
it("counts an operation's own batch among the changes that it must know of", () => {
  expect(() => applyProjectOperations(snapshot, renamings)).toThrow("clip version conflict: expected 3, found 4.");
  expect(snapshot.clips).toEqual([clip]);
});

it("brings each guard up to date with the operations before it", () => {
  const result = applyProjectOperations(snapshot, renamings, { guardPolicy: "latest" });
  // The second guard is rewritten from 3 to 4, and its own change then makes version 5.
  expect(result.appliedOps).toEqual([rename("Verse", 3), rename("Chorus", 4)]);
  expect(result.snapshot.clips).toMatchObject([{ name: "Chorus", version: 5 }]);
});

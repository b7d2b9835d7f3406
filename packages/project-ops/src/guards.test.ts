/*
 * Tests how the version an operation expects is read and renewed, and how guarded entities are
 * compared by content. The operations at the top expect version 1, while the snapshot holds the
 * clip at 3 and the track at 4, so a renewed guard shows which entity it was taken from.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { compareGuardedEntities, guardOf, stableStringify, withLatestGuard } from "./guards.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const clip = testClip(1, { version: entityVersion(3) });
const track = testTrack(1, { version: entityVersion(4) });
const snapshot = testSnapshot({ tracks: [track], clips: [clip] });
const old = entityVersion(1);

/**
 * A clip update keeps its expected version inside the patch and a track update inside its updates;
 * the duplicate below has it at the top level.
 */
const updateClip: ProjectOperation = {
  type: "clip.update",
  clipId: clip.id,
  patch: { name: "x", expectedVersion: old },
};
const updateTrack: ProjectOperation = { type: "track.update", trackId: track.id, updates: { version: old } };

describe("guards", () => {
  it("brings each kind of guard up to date, in a copy", () => {
    const duplicate: ProjectOperation = {
      type: "track.duplicate",
      sourceTrackId: track.id,
      newTrackId: uuid("a", 2),
      clipIds: {},
      expectedVersion: old,
    };
    expect(withLatestGuard(snapshot, updateClip)).toEqual({ ...updateClip, patch: { name: "x", expectedVersion: 3 } });
    expect(withLatestGuard(snapshot, updateTrack)).toEqual({ ...updateTrack, updates: { version: 4 } });
    expect(withLatestGuard(snapshot, duplicate)).toEqual({ ...duplicate, expectedVersion: 4 });
    // The shared operation must still expect version 1, or later tests would start from a changed
    // one.
    expect(updateClip.patch.expectedVersion).toBe(1);
  });

  it("leaves alone what has no guard, and what guards something that is gone", () => {
    const unguarded: ProjectOperation = { type: "clip.delete", clipId: clip.id };
    // This one has a guard, but no clip to take a version from, so the very same object comes
    // back.
    const missing: ProjectOperation = { type: "clip.delete", clipId: uuid("c", 9), expectedVersion: old };
    expect(guardOf(unguarded)).toBeNull();
    expect(withLatestGuard(snapshot, unguarded)).toBe(unguarded);
    expect(withLatestGuard(snapshot, missing)).toBe(missing);
  });
});

describe("whether pending work may go on", () => {
  // The given content is spread last, so a case replaces a whole list and keeps the other.
  const after = (content: Parameters<typeof testSnapshot>[0]) =>
    compareGuardedEntities(snapshot, testSnapshot({ tracks: [track], clips: [clip], ...content }), [
      updateClip,
      updateTrack,
    ]);

  it("depends on the content of what it guards, not on its clocks", () => {
    // Version and update time are left out of the comparison, and a null asset counts as an absent
    // one.
    const renumbered = { ...clip, version: entityVersion(9), updatedAt: "2026-01-01T00:00:00Z", asset: null };
    expect(after({ clips: [renumbered] })).toBe("equal");
    // A track's ravoscript is ignored, while a clip's counts as content.
    expect(after({ tracks: [{ ...track, ravoscript: "other" }] })).toBe("equal");
    expect(after({ clips: [{ ...clip, ravoscript: "other" }] })).toBe("changed");
    expect(after({ clips: [] })).toBe("changed");
    // No defaults are filled in here: a written false differs from an absent field.
    expect(after({ tracks: [{ ...track, muted: false }] })).toBe("changed");
    // An operation without a guard leaves nothing to compare, hence "absent" and not "equal".
    expect(compareGuardedEntities(snapshot, testSnapshot(), [{ type: "device.clearPatch", trackId: track.id }])).toBe(
      "absent",
    );
  });

  it("compares records whatever the order of their fields", () => {
    // Keys sort by character code, so "B" comes before "b". The null field is dropped, but a null
    // in an array keeps its place.
    expect(stableStringify({ b: [1, null, { d: undefined }], a: null, B: "x" })).toBe('{"B":"x","b":[1,null,{}]}');
  });
});

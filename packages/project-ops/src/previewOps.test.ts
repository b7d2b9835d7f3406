/*
 * Runs preview decisions through the whole engine and checks the resulting text, version and
 * affected ids, or the error. One track and one clip carry the same preview, and `decide`
 * overrides fields of either, so a test states just what differs from a preview that can be
 * accepted. The expected entities are built with `clearProvisional`, so these tests show that it
 * is applied, not that its list of fields is complete.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { clearProvisional } from "./previewOps.ts";
import type { ProvisionalPreview } from "./records.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * The text is empty on purpose: a check for truthiness would take it for no preview at all.
 */
const preview: ProvisionalPreview = {
  provisionalRavoscript: "",
  provisionalBaseVersion: 3,
  provisionalPatchId: uuid("e", 1),
  provisionalCreatedAt: "2026-01-01T00:00:00.000Z",
  provisionalAddedLines: 0,
  provisionalRemovedLines: 1,
};
/**
 * The version equals the preview's base version, 3, so accepting works unless a test changes one
 * of them.
 */
const written = { ravoscript: "@1:1 C4 90 → 1", version: entityVersion(3) };
const track = testTrack(1, { ...written, ...preview });
const clip = testClip(1, { ...written, ...preview });
/**
 * `entity` is spread over the defaults, and `fields` over the operation, so either can replace
 * what stands here.
 */
const decide = (
  type: "preview.accept" | "preview.reject",
  fields: { clipId?: string; patchId?: string; lengthBeats?: number } = {},
  entity: { clip?: object; track?: object } = {},
) => {
  const clips = [{ ...clip, ...entity.clip }];
  // The second track gives a clip somewhere else to be, for the case where it isn't on the track
  // that is named.
  const snapshot = testSnapshot({ tracks: [{ ...track, ...entity.track }, testTrack(2)], clips });
  return applyProjectOperations(snapshot, [{ type, trackId: track.id, ...fields } as ProjectOperation]);
};

describe("a preview", () => {
  it("becomes the text when it is accepted, even an empty one", () => {
    // A length of 0.1 is below the smallest one, so 0.25 is expected in the clip.
    const ofClip = decide("preview.accept", { clipId: clip.id, lengthBeats: 0.1 });
    const accepted = { ravoscript: "", version: 4 };
    expect(ofClip.snapshot.clips).toEqual([{ ...clearProvisional(clip), ...accepted, lengthBeats: 0.25 }]);
    // Accepting for a clip reports its track as well, whereas rejecting, tested below, reports the
    // clip alone.
    expect(ofClip).toMatchObject({ affectedTrackIds: [track.id], affectedClipIds: [clip.id] });

    const ofTrack = decide("preview.accept", { patchId: uuid("e", 1) });
    expect(ofTrack.snapshot.tracks[0]).toEqual({ ...clearProvisional(track), ...accepted });
    expect(ofTrack).toMatchObject({ affectedTrackIds: [track.id], affectedClipIds: [] });
  });

  it("goes when it is rejected, whatever the text has become", () => {
    // Version 9 is far from base version 3 and would stop an acceptance. A rejection doesn't
    // compare them, and leaves the version at 9.
    const ofClip = decide("preview.reject", { clipId: clip.id }, { clip: { version: 9 } });
    expect(ofClip.snapshot.clips).toEqual([{ ...clearProvisional(clip), version: 9 }]);
    expect(ofClip).toMatchObject({ affectedTrackIds: [], affectedClipIds: [clip.id] });
    expect(decide("preview.reject").snapshot.tracks[0]).toEqual(clearProvisional(track));
  });

  it("without an id or a version is accepted by any", () => {
    // With both null there is nothing to compare, so a foreign patch id passes and version 7
    // simply becomes 8.
    const open = { provisionalPatchId: null, provisionalBaseVersion: null, version: 7 };
    const { snapshot } = decide("preview.accept", { clipId: clip.id, patchId: uuid("e", 2) }, { clip: open });
    expect(snapshot.clips[0]?.version).toBe(8);
  });

  const [ofClip, otherPatch] = [{ clipId: clip.id }, { patchId: uuid("e", 2) }];
  // Null means there is no preview, unlike the empty text above.
  const none = { provisionalRavoscript: null };
  // A clip on another track gives the same message as one without a preview. The messages name the
  // clip where one was meant, and leave the word out for a track.
  it.each([
    ["accept", ofClip, { clip: none }, "No provisional patch to accept"],
    ["accept", ofClip, { clip: { trackId: uuid("a", 2) } }, "No provisional patch to accept"],
    ["reject", {}, { track: none }, "No provisional patch to reject"],
    ["accept", { ...ofClip, ...otherPatch }, {}, "PatchId mismatch on clip accept"],
    ["accept", otherPatch, {}, "PatchId mismatch on accept"],
    ["reject", { ...ofClip, ...otherPatch }, {}, "PatchId mismatch on clip reject"],
    ["reject", otherPatch, {}, "PatchId mismatch on reject"],
    ["accept", ofClip, { clip: { version: 4 } }, "clip version conflict: expected 3, found 4."],
    ["accept", {}, { track: { version: 4 } }, "track version conflict: expected 3, found 4."],
  ] as const)("can't be decided on: %s %j of %j", (action, fields, entity, message) => {
    // Name, code and message are matched together, and the message has to be equal, not just
    // contained.
    expect(() => decide(`preview.${action}`, fields, entity)).toThrow(
      expect.objectContaining({ name: "ProjectOpError", code: "P0001", message }),
    );
  });
});

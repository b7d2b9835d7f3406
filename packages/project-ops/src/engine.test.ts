/*
 * Checks what holds for a batch as a whole: its single revision and lists of touched ids, that the
 * given snapshot survives, how expected versions are held, when notes on a track itself end, and
 * which batches are refused. The cases share one snapshot of two tracks and three clips, so none
 * may change it.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { ClipRecord } from "./records.ts";
import { testClip, testSnapshot, testTrack } from "./testing/project.ts";

const [first, second] = [testTrack(1), testTrack(2)];
/**
 * The first two clips are on the first track, the third is on the second.
 */
const clips = [testClip(1), testClip(2), testClip(3, { trackId: second.id })];
const snapshot = testSnapshot({ tracks: [first, second], clips });

const arm: ProjectOperation = { type: "automation.mode.set", trackId: first.id, mode: "write" };
const deleteClip = (index: number, expectedVersion?: number): ProjectOperation => ({
  type: "clip.delete",
  clipId: clips[index]!.id,
  ...(expectedVersion !== undefined && { expectedVersion: entityVersion(expectedVersion) }),
});

describe("a batch", () => {
  it("makes one revision and lists what it touched once", () => {
    const result = applyProjectOperations(snapshot, [deleteClip(0), arm, arm, deleteClip(2)]);
    // Arming twice raises the track's version twice but the revision once, from 5 to 6, and the
    // track is listed once.
    expect(result).toEqual({
      snapshot: {
        ...snapshot,
        revision: 6,
        project: { ...snapshot.project, revision: 6 },
        tracks: [{ ...first, automationMode: "write", version: 3 }, second],
        clips: [clips[1]],
      },
      appliedOps: [deleteClip(0), arm, arm, deleteClip(2)],
      affectedTrackIds: [first.id, second.id],
      affectedClipIds: [],
      affectedAutomationLaneIds: [],
      deletedClipIds: [clips[0]!.id, clips[2]!.id],
      deletedTrackIds: [],
      deletedAutomationLaneIds: [],
      projectUpdated: false,
    });
  });

  it("shares with the earlier snapshot what it left alone, and never touches that", () => {
    const before = structuredClone(snapshot);
    const { snapshot: after } = applyProjectOperations(snapshot, [arm, deleteClip(0)]);
    // Identity and not mere equality: an untouched record has to be the same object.
    expect(after.tracks[1]).toBe(second);
    expect(after.clips[0]).toBe(clips[1]);
    // The second deletion fails after two operations have gone through, so a write to the given
    // snapshot would show in the comparison with `before`.
    expect(() => applyProjectOperations(snapshot, [arm, deleteClip(0), deleteClip(0)])).toThrow("Clip not found");
    expect(snapshot).toEqual(before);
  });

  it("holds an operation to the version that it expects, unless the latest will do", () => {
    const stale = [arm, deleteClip(0, 7)];
    expect(() => applyProjectOperations(snapshot, stale)).toThrow(
      expect.objectContaining({ code: "P0001", message: "clip version conflict: expected 7, found 1." }),
    );
    const { appliedOps } = applyProjectOperations(snapshot, stale, { guardPolicy: "latest" });
    // The wrong 7 is replaced by the present 1, and an operation without a guard gets none.
    expect(appliedOps).toEqual([arm, deleteClip(0, 1)]);
  });

  it("that changes notes in a track's clips ends those that an older project has on the track itself", () => {
    const older = testTrack(1, { ravoscript: "N: C4 @1:1 → 1" });
    const [empty, written] = [testClip(1, { ravoscript: "" }), testClip(1, { ravoscript: "N: D4 @1:1 → 1" })];
    const textAfter = (operation: ProjectOperation, ...present: ClipRecord[]) =>
      applyProjectOperations({ ...snapshot, tracks: [older], clips: present }, [operation]).snapshot.tracks[0]
        ?.ravoscript;
    const create = ({ id, trackId, ravoscript }: ClipRecord): ProjectOperation => ({
      type: "clip.create",
      clip: { id, trackId, ravoscript },
    });
    expect(textAfter(create(written))).toBe("");
    // The deleted clip's notes are in the earlier snapshot only, so the engine has to look there
    // as well as in the later one.
    expect(textAfter(deleteClip(0), written)).toBe("");
    expect(textAfter(create(empty))).toBe(older.ravoscript);
    expect(textAfter(deleteClip(0), empty)).toBe(older.ravoscript);
  });

  // "constructor" must not pass as a type by way of an object's inherited properties, and a
  // missing type must still give a readable message.
  it.each([
    [[], "At least one project operation is required"],
    [[{ type: "constructor" }], "Unsupported project operation type: constructor"],
    [[{}], "Unsupported project operation type: <null>"],
  ])("of %j is refused", (operations, message) => {
    expect(() => applyProjectOperations(snapshot, operations as unknown as ProjectOperation[])).toThrow(
      expect.objectContaining({ name: "ProjectOpError", code: "22023", message }),
    );
  });
});

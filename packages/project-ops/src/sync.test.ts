/*
 * Parses records as the hosted service might send them and checks what is kept, converted, dropped
 * or refused. One event with several unfamiliar values serves both the test of lenient reading and
 * that of `findEnumDrift`. The last test covers whole snapshots, which are checked by outline
 * only.
 */
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { findEnumDrift, knownOrAbsent } from "./openEnum.ts";
import {
  chatRecordWireSchema,
  clipRecordWireSchema,
  engineProjectSnapshotWireSchema,
  projectSyncEventWireSchema,
  trackRecordWireSchema,
} from "./sync.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * Holds an operation type and a device kind that aren't known here, and a version written as text
 * with spaces around it. All three must get through, the version as the number 3.
 */
const event = {
  eventId: uuid("d", 1),
  projectId: uuid("b", 1),
  revision: 6,
  actorId: "someone",
  clientOpId: "op",
  source: "http",
  occurredAt: "2026-01-01T00:00:00Z",
  operations: [{ type: "clip.invented", anything: 1 }],
  tracks: [testTrack(1), { ...testTrack(2), deviceKind: "organ" }],
  clips: [{ ...testClip(1), version: " 3 " }],
  deletedClipIds: [],
  deletedTrackIds: [],
};

describe("records from the hosted service", () => {
  it("may know more than this program", () => {
    const clip = { ...testClip(1), version: "3", asset: null, colour: "red" };
    // Strict equality also notices members left as undefined: `colour` has to be gone, while the
    // null asset stays null.
    expect(clipRecordWireSchema.parse(clip)).toStrictEqual({ ...testClip(1), version: 3, asset: null });
    expect(projectSyncEventWireSchema.parse(event)).toMatchObject({
      operations: [{ type: "clip.invented", anything: 1 }],
      tracks: [{}, { deviceKind: "organ" }],
      clips: [{ version: 3 }],
    });
  });

  it("tells where an enumeration has grown", () => {
    // The path counts from zero, so 1 is the second track. The value "organ" is reported although
    // parsing accepts it.
    expect(findEnumDrift(projectSyncEventWireSchema, event)).toEqual([["tracks", 1, "deviceKind"]]);
    const preset = z.object({ id: knownOrAbsent(["quick", "deep"]) });
    expect(findEnumDrift(z.array(preset), [{ id: "deep" }, { id: "wide" }])).toEqual([[1, "id"]]);
    // Unlike the open device kind, which keeps the unknown value, this form turns it into
    // undefined.
    expect(preset.parse({ id: "wide" }).id).toBeUndefined();
    expect(preset.parse({ id: "deep" }).id).toBe("deep");
  });

  // Leniency ends at versions that can't be decoded and at payloads of the wrong shape: `effects`
  // may be left out, but an array is no record.
  it.each([
    [{ version: "" }, "version", "expected an EntityVersion"],
    [{ version: 1.5 }, "version", "expected an EntityVersion"],
    [{ version: undefined }, "version", "expected an EntityVersion"],
    [{ effects: [] }, "effects", "expected TrackEffects"],
  ])("are refused with %j", (change, path, message) => {
    expect(trackRecordWireSchema.safeParse({ ...testTrack(1), ...change }).error?.issues).toEqual([
      expect.objectContaining({ path: [path], message }),
    ]);
  });

  it("have a chat's metadata or none", () => {
    const chat = { id: "1", userId: "2", projectId: "3", createdAt: "", updatedAt: "" };
    // Null metadata becomes undefined, whereas a null title stays null.
    expect(chatRecordWireSchema.parse({ ...chat, metadata: null, title: null })).toEqual({ ...chat, title: null });
    expect(chatRecordWireSchema.parse({ ...chat, metadata: { pinned: true } }).metadata).toEqual({ pinned: true });
  });
});

it("looks at no more than a snapshot's outline", () => {
  const snapshot = testSnapshot();
  // `toBe` asks for the very same object, so parsing may neither copy the snapshot nor strip
  // fields from it.
  expect(engineProjectSnapshotWireSchema.parse(snapshot)).toBe(snapshot);
  for (const change of [{ automationLanes: null }, { tracks: {} }, { project: [] }, { revision: "5" }]) {
    expect(engineProjectSnapshotWireSchema.safeParse({ ...snapshot, ...change }).error?.issues[0]?.message).toBe(
      "expected an EngineProjectSnapshot",
    );
  }
});

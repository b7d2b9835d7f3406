/*
 * Feeds the conversions records with missing, null and surplus fields and compares the whole
 * result. toStrictEqual matters here, since it tells a key that holds undefined from a key that
 * isn't there, and the conversions promise the latter.
 */
import { expect, it } from "vitest";
import {
  buildEngineProjectSnapshot,
  buildProjectRecord,
  projectRecordForList,
  projectRecordToCompositionSettings,
  toConflictSnapshot,
} from "./recordConversions.ts";
import { testClip, testSnapshot, testTrack } from "./testing/project.ts";

it("builds a well-formed snapshot from lists with gaps", () => {
  // Put last in the list without its place and flags, this track has to get orderIndex 2 and two
  // false flags. Its volume of 0 has to survive, as does any value but undefined.
  const { orderIndex, recordArmed, monitorEnabled, ...bare } = testTrack(1, { instrumentId: null, volume: 0 });
  const tracks = [testTrack(2), testTrack(3), { ...bare, selected: true }];
  const clip = testClip(1, { asset: null, provisionalPatchId: null });
  const fromPage = { ...clip, color: 1 };

  const snapshot = buildEngineProjectSnapshot({
    projectId: "p",
    revision: 7,
    tracks,
    clips: [fromPage],
  });
  expect(snapshot.tracks[2]).toStrictEqual({
    id: bare.id,
    name: "Track 1",
    ravoscript: "",
    version: 1,
    projectId: "p",
    orderIndex: 2,
    recordArmed: false,
    monitorEnabled: false,
    volume: 0,
  });
  // Only `color` goes, which CLIP_FIELDS doesn't list; the nulls of `asset` and
  // `provisionalPatchId` stay.
  expect(snapshot.clips).toStrictEqual([clip]);
  expect(snapshot.project).toStrictEqual({ id: "p", name: "", revision: 7 });
  expect(Object.hasOwn(snapshot, "automationLanes")).toBe(false);
});

it("tells null from absent in a project record", () => {
  // The source's revision 3 wins over the 7 passed beside it.
  expect(buildProjectRecord("p", 7, { name: "Song", revision: 3, key: null, tempo: undefined })).toStrictEqual({
    id: "p",
    name: "Song",
    revision: 3,
    key: null,
  });
  expect(projectRecordToCompositionSettings({ key: null, tempo: null, quantization: 0.5 })).toStrictEqual({
    selectedKey: "Any",
    quantization: 0.5,
  });
  const record = { id: "p", name: "Song", revision: 3 };
  // -55 is raised to the lowest volume, -40.
  expect(projectRecordForList({ ...record, updatedAt: null, masterVolumeDb: -55 })).toStrictEqual({
    ...record,
    masterVolumeDb: -40,
  });
});

it("keeps the cloud's side of a conflict without the project record", () => {
  const track = testTrack(1, { instrumentId: null, muted: true });
  // The null instrument has to be gone as a key, while `muted` stays.
  const { instrumentId, ...rest } = track;
  const conflict = toConflictSnapshot(testSnapshot({ tracks: [track], clips: [testClip(1)] }));
  expect(conflict).toStrictEqual({
    projectId: testSnapshot().projectId,
    revision: 5,
    tracks: [rest],
    clips: [testClip(1)],
  });
});

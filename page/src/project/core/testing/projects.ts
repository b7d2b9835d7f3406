/*
 * Makes small, predictable project records for tests. Numbers become ids, so a clip names its
 * track by the same number the track was made with, and the last argument of each builder
 * overrides its defaults.
 */
import { type ClipRecord, type EngineProjectSnapshot, entityVersion, type TrackRecord } from "@corvane/project-ops";

/** The same id for the same number. */
export const testId = (number: number): string => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

/**
 * The number also gives the order, so testTrack(2) stands after testTrack(1) unless orderIndex is
 * overridden.
 */
export const testTrack = (number: number, fields: Partial<TrackRecord> = {}): TrackRecord => ({
  id: testId(number),
  name: `Track ${number}`,
  ravoscript: "",
  version: entityVersion(1),
  orderIndex: number,
  recordArmed: false,
  monitorEnabled: false,
  ...fields,
});

export const testClip = (number: number, track: number, fields: Partial<ClipRecord> = {}): ClipRecord => ({
  id: testId(number),
  trackId: testId(track),
  name: `Clip ${number}`,
  ravoscript: "",
  version: entityVersion(1),
  startBeat: 0,
  lengthBeats: 4,
  contentOffsetBeats: 0,
  ...fields,
});

export function testProject(
  projectId: string,
  tracks: readonly TrackRecord[],
  clips: readonly ClipRecord[],
  project: Partial<EngineProjectSnapshot["project"]> = {},
): EngineProjectSnapshot {
  // Used for both the snapshot and its project, so the two agree unless the caller overrides the
  // project's.
  const revision = 5;
  return {
    projectId,
    revision,
    project: { id: projectId, name: "Song", revision, tempo: 120, timeSignature: "4/4", ...project },
    tracks,
    clips,
  };
}

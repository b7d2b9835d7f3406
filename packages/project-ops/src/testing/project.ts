/*
 * Builds small records with fixed ids and plain defaults for tests. The fields passed in are
 * spread last and replace defaults whole, so a list of tracks given to the snapshot drops its
 * default track. Clips lie on track 1 unless told otherwise, so that track should be among those
 * given.
 */
import { entityVersion } from "../clocks.ts";
import type { ClipRecord, EngineProjectSnapshot, ProjectMetadataRecord, TrackRecord } from "../records.ts";

/** A readable id of the right form: `uuid("c", 7)` is the seventh clip's. */
export function uuid(letter: "a" | "b" | "c" | "d" | "e" | "f", number: number): string {
  // Digits are decimal and padded to twelve, so 10 ends in 000000000010.
  return `${letter.repeat(8)}-0000-4000-8000-${String(number).padStart(12, "0")}`;
}

export function testTrack(number: number, fields: Partial<TrackRecord> = {}): TrackRecord {
  return {
    id: uuid("a", number),
    name: `Track ${number}`,
    ravoscript: "",
    version: entityVersion(1),
    orderIndex: number - 1,
    recordArmed: false,
    monitorEnabled: false,
    ...fields,
  };
}

/** On the first track, one after the other. */
export function testClip(number: number, fields: Partial<ClipRecord> = {}): ClipRecord {
  return {
    id: uuid("c", number),
    trackId: uuid("a", 1),
    name: `Clip ${number}`,
    ravoscript: "",
    version: entityVersion(1),
    startBeat: (number - 1) * 4,
    lengthBeats: 4,
    contentOffsetBeats: 0,
    ...fields,
  };
}

export function testSnapshot(
  content: Partial<Pick<EngineProjectSnapshot, "tracks" | "clips" | "automationLanes">> = {},
  project: Partial<ProjectMetadataRecord> = {},
): EngineProjectSnapshot {
  // Used twice, because the snapshot and its project record must name the same project.
  const id = uuid("b", 1);
  return {
    projectId: id,
    revision: 5,
    project: { id, name: "Song", revision: 5, tempo: 120, timeSignature: "4/4", ...project },
    tracks: [testTrack(1)],
    clips: [],
    ...content,
  };
}

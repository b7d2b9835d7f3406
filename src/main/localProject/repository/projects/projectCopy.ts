import type { EngineProjectSnapshot } from "@corvane/project-ops";

/** The same content as another project. Its tracks, clips and lanes keep their ids. */
export function remapSnapshotProjectId(
  snapshot: EngineProjectSnapshot,
  projectId: string,
  name: string,
): EngineProjectSnapshot {
  return {
    ...snapshot,
    projectId,
    project: { ...snapshot.project, id: projectId, name },
    tracks: snapshot.tracks.map((track) => ({ ...track, projectId })),
  };
}

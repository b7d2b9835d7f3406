/*
 * Stores each project as one row in projects and one row in entities per track, clip and
 * automation lane, and keeps up to 24 parsed snapshots in memory. Reading takes the snapshot in
 * memory if there is one, and otherwise builds it from the rows. Writing touches only the
 * database: the caller adopts the new snapshot itself, or get goes on giving the old one.
 */
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMutationResult,
  TrackRecord,
} from "@corvane/project-ops";
import { selectById } from "@corvane/project-ops";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { findProject, recordOf } from "./projectAccess.ts";

/** So many projects stay in memory, those used last. */
const MAX_HELD = 24;

/** The projects as they stand. What is asked for again needn't be read and parsed again. */
export interface ProjectSnapshots {
  get(projectId: string): EngineProjectSnapshot;
  /**
   * `before` has to be the very snapshot the change was made from, since unchanged entities are
   * recognised by object identity.
   */
  writeChange(before: EngineProjectSnapshot, change: ProjectMutationResult): void;
  writeWhole(snapshot: EngineProjectSnapshot): void;
  adopt(snapshot: EngineProjectSnapshot): void;
  forget(projectId: string): void;
  forgetAll(): void;
}

type EntityKind = "track" | "clip" | "lane";

export function createProjectSnapshots(db: ServiceDatabase): ProjectSnapshots {
  const held = new Map<string, EngineProjectSnapshot>();

  function adopt(snapshot: EngineProjectSnapshot): void {
    // A Map keeps the order of insertion, so deleting first moves a known project to the end. The
    // first key is then the one unused for longest: a 25th project pushes it out.
    held.delete(snapshot.projectId);
    held.set(snapshot.projectId, snapshot);
    if (held.size > MAX_HELD) held.delete(held.keys().next().value!);
  }

  // The upsert changes only `record`, so an edited entity keeps its `place`, by which readSnapshot
  // orders the rows.
  const write = (projectId: string, kind: EntityKind, entities: readonly { readonly id: string }[]) => {
    const upsert = statement(
      db,
      `INSERT INTO entities (project_id, kind, id, record) VALUES (?, ?, ?, ?)
       ON CONFLICT (project_id, kind, id) DO UPDATE SET record = excluded.record`,
    );
    for (const entity of entities) upsert.run(projectId, kind, entity.id, JSON.stringify(entity));
  };

  const remove = (projectId: string, kind: EntityKind, ids: readonly string[]) => {
    const deletion = statement(db, "DELETE FROM entities WHERE project_id = ? AND kind = ? AND id = ?");
    for (const id of ids) deletion.run(projectId, kind, id);
  };

  // Only updates: without a row in projects this writes nothing, so insertProject comes first.
  const writeProject = ({ projectId, revision, project }: EngineProjectSnapshot) =>
    statement(db, "UPDATE projects SET revision = ?, record = ?, updated_at = ? WHERE id = ?").run(
      revision,
      JSON.stringify(project),
      Date.now(),
      projectId,
    );

  return {
    get(projectId) {
      const snapshot = held.get(projectId) ?? readSnapshot(db, projectId);
      adopt(snapshot);
      return snapshot;
    },
    writeChange(before, { snapshot, ...ids }) {
      const { projectId } = snapshot;
      writeProject(snapshot);
      remove(projectId, "track", ids.deletedTrackIds);
      remove(projectId, "clip", ids.deletedClipIds);
      remove(projectId, "lane", ids.deletedAutomationLaneIds);
      write(projectId, "track", changed(before.tracks, snapshot.tracks, ids.affectedTrackIds));
      write(projectId, "clip", changed(before.clips, snapshot.clips, ids.affectedClipIds));
      write(
        projectId,
        "lane",
        changed(before.automationLanes, snapshot.automationLanes, ids.affectedAutomationLaneIds),
      );
    },
    // Clears the project's rows first, so that no entity missing from the snapshot stays behind.
    // It opens no transaction itself; finalizePublication calls it within one.
    writeWhole(snapshot) {
      const { projectId, tracks, clips, automationLanes = [] } = snapshot;
      statement(db, "DELETE FROM entities WHERE project_id = ?").run(projectId);
      writeProject(snapshot);
      write(projectId, "track", tracks);
      write(projectId, "clip", clips);
      write(projectId, "lane", automationLanes);
    },
    adopt,
    forget: (projectId) => held.delete(projectId),
    forgetAll: () => held.clear(),
  };
}

/** An edit also names what it only looked at. */
function changed<Entity extends { readonly id: string }>(
  before: readonly Entity[] = [],
  after: readonly Entity[] | undefined,
  ids: readonly string[],
): Entity[] {
  // `includes` compares references. If an edit names clips a and b but replaced only b, a is still
  // the same object in `before`, and only b is written.
  return selectById(after, ids).filter((entity) => !before.includes(entity));
}

/**
 * The project has to exist, as its row is used unchecked.
 */
function readSnapshot(db: ServiceDatabase, projectId: string): EngineProjectSnapshot {
  const row = findProject(db, projectId)!;
  const rows = statement<{ kind: EntityKind; record: string }>(
    db,
    "SELECT kind, record FROM entities WHERE project_id = ? ORDER BY place",
  ).all(projectId);
  const entities = Map.groupBy(rows, ({ kind }) => kind);
  // A kind without rows gives an empty list. Tracks are then sorted by their own orderIndex, while
  // clips and lanes stay in row order.
  const listOf = <Item>(kind: EntityKind): Item[] => (entities.get(kind) ?? []).map(({ record }) => JSON.parse(record));
  return {
    projectId,
    revision: row.revision,
    project: recordOf(row),
    tracks: listOf<TrackRecord>("track").sort((one, other) => one.orderIndex - other.orderIndex),
    clips: listOf<ClipRecord>("clip"),
    automationLanes: listOf<AutomationLaneRecord>("lane"),
  };
}

/*
 * Creates projects as rows that hold their metadata as JSON. A new one is visible at once and
 * starts with default tempo and meter, while insertProject also takes a record made elsewhere and
 * another visibility.
 */
import { randomUUID } from "node:crypto";
import { firstAvailableDisplayName, type ProjectMetadataRecord } from "@corvane/project-ops";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { type ProjectRow, recordOf } from "./projectAccess.ts";

/** A studio takes revision 0 for a project that was never here. */
export const FIRST_REVISION = 1;

export function createProject(db: ServiceDatabase, userId: string, wantedName?: string): ProjectMetadataRecord {
  const others = statement<ProjectRow>(db, "SELECT * FROM projects WHERE user_id = ?").all(userId);
  // Projects in staging are counted too, so a new name doesn't clash with one that is still being
  // uploaded.
  const names = others.map((project) => recordOf(project).name);
  // A name of blanks is trimmed to nothing and gives way to "Untitled 1", as a missing one does.
  const record: ProjectMetadataRecord = {
    id: randomUUID(),
    name: firstAvailableDisplayName(wantedName?.trim() || "Untitled 1", names),
    revision: FIRST_REVISION,
    tempo: 120,
    timeSignature: "4/4",
    updatedAt: new Date().toISOString(),
  };
  insertProject(db, userId, "visible", record);
  return record;
}

export function insertProject(
  db: ServiceDatabase,
  userId: string,
  visibility: ProjectRow["visibility"],
  record: ProjectMetadataRecord,
): void {
  // The revision is stored in its own column and inside the record, both from the same value.
  const now = Date.now();
  statement(
    db,
    `INSERT INTO projects (id, user_id, visibility, revision, record, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  ).run(record.id, userId, visibility, record.revision, JSON.stringify(record), now, now);
}

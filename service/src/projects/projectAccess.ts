/*
 * Finds projects in three degrees of strictness: by id alone, by owner, and by owner and
 * publication. The stricter ones build on the looser and throw the same not-found refusal.
 */
import type { ProjectMetadataRecord } from "@corvane/project-ops";
import { notFound } from "../http/refusal.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

export interface ProjectRow {
  readonly id: string;
  readonly user_id: string;
  /**
   * Listing and editing need "visible"; the owner can still fetch or delete a project in
   * "staging".
   */
  readonly visibility: "staging" | "visible";
  readonly revision: number;
  /**
   * JSON text, like layout; recordOf parses it.
   */
  readonly record: string;
  readonly layout: string;
  readonly created_at: number;
  readonly updated_at: number;
}

/**
 * Checks no owner: whoever calls this directly has to compare user_id.
 */
export const findProject = (db: ServiceDatabase, projectId: string): ProjectRow | undefined =>
  statement<ProjectRow>(db, "SELECT * FROM projects WHERE id = ?").get(projectId);

/** Another user's project is answered like one that doesn't exist. */
export function ownProject(db: ServiceDatabase, userId: string, projectId: string): ProjectRow {
  const project = findProject(db, projectId);
  // Covers the missing project as well, since undefined never equals a user id.
  if (project?.user_id !== userId) throw notFound("This project");
  return project;
}

/** One that is published: while it is uploaded there is nothing in it. */
export function visibleProject(db: ServiceDatabase, userId: string, projectId: string): ProjectRow {
  const project = ownProject(db, userId, projectId);
  if (project.visibility !== "visible") throw notFound("This project");
  return project;
}

export const recordOf = ({ record }: ProjectRow): ProjectMetadataRecord => JSON.parse(record);

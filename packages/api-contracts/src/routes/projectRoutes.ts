/*
 * Describes the routes for projects, their snapshots and their operations, and how a project's
 * answer is read. The schemas build on the metadata record from `project-ops`. For a single
 * project `updatedAt` is taken out and `updated_at` read instead, and the layout has to be a
 * record, which is then sanitized into a complete one. A last step spreads the layout's fields
 * over the project, so they would win over a project field of the same name.
 */
import {
  chatRecordWireSchema,
  engineProjectSnapshotWireSchema,
  projectMetadataRecordWireSchema,
  projectSyncEventWireSchema,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { z } from "zod";
import { type ProjectLayoutSnapshot, sanitizeProjectLayout } from "../projectLayout/projectLayout.ts";
import { apiContract } from "./apiContract.ts";
import { acknowledgementSchema } from "./commonSchemas.ts";
import { publicationVisibilitySchema } from "./publicationRoutes.ts";

export const createdProjectSchema = z.object({ id: z.string(), name: z.string() });

/**
 * Both counts are required, and the list is a plain array: one item without them makes the whole
 * answer fail.
 */
export const projectListItemSchema = projectMetadataRecordWireSchema.extend({
  trackCount: z.number(),
  chatCount: z.number(),
  /** When one of its chats was last written in or renamed. */
  chatsUpdatedAt: z.string().nullish(),
});

/** The layout stands in it twice: under its own name, and spread out beside the project's fields. */
export const projectResponseSchema = projectMetadataRecordWireSchema
  .omit({ updatedAt: true })
  .extend({
    userId: z.string(),
    visibility: publicationVisibilitySchema.optional(),
    updated_at: z.string().nullish(),
    layout: z
      .custom<Record<string, unknown>>(isRecord, "expected a ProjectLayoutSnapshot")
      .transform(sanitizeProjectLayout),
  })
  .transform((project) => ({ ...project, ...projectLayoutPublicFields(project.layout) }));

/**
 * Leaves out `version`, which would otherwise look like the project's own. The copy is shallow:
 * the maps by track and clip are the same objects in the layout and beside the project's fields,
 * so changing one in place changes both.
 */
export function projectLayoutPublicFields(layout: ProjectLayoutSnapshot): Omit<ProjectLayoutSnapshot, "version"> {
  const { version: _, ...fields } = layout;
  return fields;
}

/**
 * Each key has to equal the part of the id after "projects.", which a test checks. `applyOps` and
 * `listOps` share one route and differ by method: posting answers a single sync event, reading a
 * list of them.
 */
export const projectContracts = {
  create: apiContract({
    id: "projects.create",
    method: "POST",
    route: "/agent/projects",
    response: createdProjectSchema,
  }),
  /** A new project with its first chat. */
  bootstrap: apiContract({
    id: "projects.bootstrap",
    method: "POST",
    route: "/agent/projects/bootstrap",
    response: z.object({ project: createdProjectSchema, chat: chatRecordWireSchema }),
  }),
  get: apiContract({
    id: "projects.get",
    method: "GET",
    route: "/agent/projects/:projectId",
    response: projectResponseSchema,
  }),
  list: apiContract({
    id: "projects.list",
    method: "GET",
    route: "/agent/projects",
    response: z.object({ projects: z.array(projectListItemSchema) }),
  }),
  update: apiContract({
    id: "projects.update",
    method: "PATCH",
    route: "/agent/projects/:projectId",
    response: acknowledgementSchema,
  }),
  remove: apiContract({
    id: "projects.remove",
    method: "DELETE",
    route: "/agent/projects/:projectId",
    response: acknowledgementSchema,
  }),
  snapshot: apiContract({
    id: "projects.snapshot",
    method: "GET",
    route: "/agent/projects/:projectId/snapshot",
    response: engineProjectSnapshotWireSchema,
  }),
  applyOps: apiContract({
    id: "projects.applyOps",
    method: "POST",
    route: "/agent/projects/:projectId/ops",
    response: projectSyncEventWireSchema,
  }),
  listOps: apiContract({
    id: "projects.listOps",
    method: "GET",
    route: "/agent/projects/:projectId/ops",
    response: z.object({ events: z.array(projectSyncEventWireSchema) }),
  }),
};

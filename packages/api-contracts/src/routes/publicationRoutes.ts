/*
 * Describes the steps by which a project is published: prepare, finalize or cancel, with a status
 * to ask for in between. They share the route of the project and answer with the attempt's id and
 * state.
 */
import { z } from "zod";
import { apiContract } from "./apiContract.ts";

/**
 * A closed list: a state that isn't in it fails the whole answer, unlike choices read with
 * `knownOrAbsent`.
 */
export const publicationAttemptStateSchema = z.enum([
  "prepared",
  "finalizing",
  "finalized",
  "blocked",
  "cancelled",
  "not_found",
]);

/** A project that is still being uploaded is "staging": nobody else sees it. */
export const publicationVisibilitySchema = z.enum(["staging", "visible"]);

/**
 * Shared by `prepare` and `status`. The reason and the revision may be missing in any state, as
 * the schema doesn't tie them to one. `finalize` has its own shape and accepts only "finalized"
 * and "visible", so an answer with the state "blocked" doesn't pass there.
 */
const attempt = z.object({
  projectId: z.string(),
  attemptId: z.string(),
  state: publicationAttemptStateSchema,
  visibility: publicationVisibilitySchema,
  blockingReason: z.string().nullish(),
  finalizedRevision: z.number().nullish(),
});

/** Each step can be sent again: `idempotent` tells that it had been taken before. */
export const publicationContracts = {
  prepare: apiContract({
    id: "publication.prepare",
    method: "POST",
    route: "/agent/projects/:projectId/publication/prepare",
    response: attempt.extend({ idempotent: z.boolean() }),
  }),
  status: apiContract({
    id: "publication.status",
    method: "GET",
    route: "/agent/projects/:projectId/publication/status",
    response: attempt.extend({ projectName: z.string().optional() }),
  }),
  finalize: apiContract({
    id: "publication.finalize",
    method: "POST",
    route: "/agent/projects/:projectId/publication/finalize",
    response: z.object({
      idempotent: z.boolean(),
      projectId: z.string(),
      attemptId: z.string(),
      state: z.literal("finalized"),
      visibility: z.literal("visible"),
      revision: z.number(),
      projectName: z.string().optional(),
      payload: z.unknown().optional(),
    }),
  }),
  cancel: apiContract({
    id: "publication.cancel",
    method: "POST",
    route: "/agent/projects/:projectId/publication/cancel",
    response: z.object({
      idempotent: z.boolean(),
      projectId: z.string(),
      attemptId: z.string(),
      state: publicationAttemptStateSchema,
      visibility: publicationVisibilitySchema.nullable(),
      stagingProjectRemoved: z.boolean(),
    }),
  }),
};

import { z } from "zod";
import { wholeFromZero } from "./fields.ts";
import { automationLaneIdSchema, clientOpIdSchema, uuidSchema } from "./identifiers.ts";
import { type ProjectOperation, projectOperationSchemaBase } from "./operationForms.ts";
import { refineProjectOperation } from "./refineProjectOperation.ts";

/** What a valid operation is. Use it wherever operations come in: the engine trusts what it is given. */
export const projectOperationSchema = projectOperationSchemaBase.superRefine(refineProjectOperation);
export const projectOperationRequestSchema = projectOperationSchema;

/** Throws the ZodError with every issue of every operation. */
export function validateOps(ops: unknown): ProjectOperation[] {
  return z.array(projectOperationSchema).parse(ops);
}

const sourceSchema = z.enum(["http", "realtime"]);

export const applyProjectOpsRequestSchema = z.strictObject({
  clientOpId: clientOpIdSchema,
  /** The confirmed revision that the operations were made against. */
  baseRevision: wholeFromZero,
  ops: z.array(projectOperationSchema).min(1),
  source: sourceSchema.optional(),
});

/** One applied batch, as the hosted service stores it. */
export const persistedProjectOperationPayloadSchema = z.strictObject({
  eventId: uuidSchema,
  projectId: uuidSchema,
  actorId: uuidSchema,
  revision: wholeFromZero,
  clientOpId: clientOpIdSchema,
  source: sourceSchema,
  occurredAt: z.string(),
  operations: z.array(projectOperationSchema),
  affectedTrackIds: z.array(uuidSchema),
  affectedClipIds: z.array(uuidSchema),
  deletedClipIds: z.array(uuidSchema),
  deletedTrackIds: z.array(uuidSchema).default([]),
  affectedAutomationLaneIds: z.array(automationLaneIdSchema).default([]),
  deletedAutomationLaneIds: z.array(automationLaneIdSchema).default([]),
  projectUpdated: z.boolean().optional(),
  audioClipEditingSchemaVersion: z.literal([0, 1]).default(0),
});

import {
  type DeepReadonly,
  engineProjectSnapshotWireSchema,
  type ProjectOperation,
  projectOperationWireSchema,
  validateOps,
} from "@corvane/project-ops";
import { z } from "zod";
import { idSchema } from "../edge.ts";

// The main process trusts what comes by these channels as little as it needs to: records are looked at where they come
// in, and whole projects and operations only in outline, since the store judges what it takes in.

/** What a caller hands over: it may hold parts of a project, which nobody may change. */
export type EdgeInput<Rule extends z.ZodType> = DeepReadonly<z.infer<Rule>>;

export const snapshotSchema = engineProjectSnapshotWireSchema;
export const operationsSchema = z.array(projectOperationWireSchema);
export const metadataSchema = z.record(z.string(), z.unknown());
/** Of one project, or of all. */
export const listPendingOptions = z.object({ projectId: idSchema.optional() });

/** Only judges: the store gets the operations as they were sent. */
export function deepCheckOperations(operations: readonly ProjectOperation[]): void {
  validateOps(operations);
}

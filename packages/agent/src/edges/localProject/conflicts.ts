import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import { type EdgeInput, snapshotSchema } from "./argumentRules.ts";
import { replayGeneratedIds } from "./failures.ts";
import type { ProjectState } from "./projectState.ts";

/** Why a project's local work can't be carried on on top of the hosted service's history. */
export const conflictContextSchema = z.object({
  /** What the service had at that point. */
  snapshot: snapshotSchema.optional(),
  project: z.unknown().optional(),
  conflictedClientOpIds: z.array(z.string()),
  reason: z.string(),
  occurredAt: z.number(),
  /** The service's history itself can't be replayed here: only a successful reseed lifts this. */
  syncBlocked: z.literal("cloud_history_needs_repair").optional(),
});
export type ConflictContext = EdgeInput<typeof conflictContextSchema>;

/** For what was stored, maybe by an older program: the reason is worth showing without its snapshot too. */
export const storedConflictContextSchema = conflictContextSchema.extend({
  snapshot: snapshotSchema.optional().catch(undefined),
});

export const conflictChannels = {
  getConflictContext: channel<[projectId: string], ConflictContext | null>({
    name: "localproject/get-conflict-context",
    args: z.tuple([idSchema]),
  }),
  setConflictContext: channel<[projectId: string, context: ConflictContext], void>({
    name: "localproject/set-conflict-context",
    args: z.tuple([idSchema, conflictContextSchema]),
  }),
  clearConflict: channel<[projectId: string], void>({
    name: "localproject/clear-conflict",
    args: z.tuple([idSchema]),
  }),
  restoreConflictedOperationsToPending: channel<[projectId: string], ProjectState>({
    name: "localproject/restore-conflicted-operations-to-pending",
    args: z.tuple([idSchema]),
    failures: [replayGeneratedIds],
  }),
  discardConflictedOperations: channel<[projectId: string], ProjectState>({
    name: "localproject/discard-conflicted-operations",
    args: z.tuple([idSchema]),
    failures: [replayGeneratedIds],
  }),
};

import type { EngineProjectSnapshot, MissingFromCloud } from "@corvane/project-ops";
import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import { type EdgeInput, snapshotSchema } from "./argumentRules.ts";
import type { ConflictContext } from "./conflicts.ts";
import { replayGeneratedIds } from "./failures.ts";
import type { ProjectedOutcome } from "./projectState.ts";
import type { RebasedWork } from "./sync.ts";

export const CLOUD_COPY_UNAVAILABLE = "Couldn't reach the cloud copy; nothing was discarded";

/** Operations of this device that the hosted service reports to have. */
const committedSchema = z.array(z.object({ clientOpId: idSchema, revision: z.int().min(0) }));

/** A repeated request carries the same `requestKey` and is carried out once. */
export const reseedFromCloudInput = z.object({
  projectId: idSchema,
  snapshot: snapshotSchema,
  requestKey: idSchema,
  /** What becomes of the local work that the hosted service doesn't have. */
  pending: z.enum(["reapply", "discard"]),
  /** Also over what others have changed in the meantime. */
  force: z.boolean().optional(),
  committed: committedSchema.optional(),
});
export type ReseedFromCloudInput = EdgeInput<typeof reseedFromCloudInput>;

export const resolveConflictInput = z.object({
  projectId: idSchema,
  action: z.enum(["keep-local", "restore-cloud"]),
  requestKey: idSchema,
  snapshot: snapshotSchema.optional(),
  committed: committedSchema.optional(),
});
export type ResolveConflictInput = EdgeInput<typeof resolveConflictInput>;

/** What taking over the hosted service's copy would mean for the local one. */
export interface ReseedPreview {
  /** Entries of the log that the service doesn't have. */
  readonly pendingCount: number;
  /** What is here and not there, and would be made again. */
  readonly missing: MissingFromCloud;
}

/** What a recovery did with local work, in entries of the log. */
export interface RecoveryCounts {
  readonly reapplied: number;
  readonly recreated: number;
  readonly discarded: number;
}

export type RecoveryOutcome =
  | (ProjectedOutcome &
      RebasedWork &
      RecoveryCounts & {
        readonly status: "applied";
        /** Present when the request had been carried out before and nothing was written. */
        readonly replayed?: true;
      })
  | (ProjectedOutcome & RebasedWork & { readonly status: "resolved" })
  | { readonly status: "unavailable"; readonly reason: typeof CLOUD_COPY_UNAVAILABLE }
  | { readonly status: "conflict"; readonly conflict: ConflictContext };

export const recoveryChannels = {
  previewReseed: channel<[projectId: string, cloudSnapshot: EngineProjectSnapshot], ReseedPreview>({
    name: "localproject/preview-reseed",
    args: z.tuple([idSchema, snapshotSchema]),
  }),
  reseedFromCloud: channel<[input: ReseedFromCloudInput], RecoveryOutcome>({
    name: "localproject/reseed-from-cloud",
    args: z.tuple([reseedFromCloudInput]),
    failures: [replayGeneratedIds],
  }),
  resolveConflict: channel<[input: ResolveConflictInput], RecoveryOutcome>({
    name: "localproject/resolve-conflict",
    args: z.tuple([resolveConflictInput]),
    failures: [replayGeneratedIds],
  }),
};

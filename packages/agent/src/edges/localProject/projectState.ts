import type {
  ConfirmedRevision,
  EngineProjectSnapshot,
  ProjectProjectionPatch,
  WorkingGeneration,
} from "@corvane/project-ops";
import { z } from "zod";
import { channel, confirmedRevisionSchema, idSchema } from "../edge.ts";
import { snapshotSchema } from "./argumentRules.ts";

export interface ProjectState {
  readonly projectId: string;
  /** The last revision that the hosted service confirmed. */
  readonly confirmedRevision: ConfirmedRevision;
  readonly confirmedSnapshot: EngineProjectSnapshot;
  /** What the user sees: the confirmed snapshot with the pending local operations on top. */
  readonly workingSnapshot: EngineProjectSnapshot;
  /** Counts the changes of the working snapshot. */
  readonly workingGeneration: WorkingGeneration;
  readonly updatedAt: number;
}

/** How a step left the project. */
export interface ProjectedOutcome {
  readonly state: ProjectState;
  readonly transition: {
    /** Null when the outcome only repeats an earlier one. */
    readonly baseWorkingGeneration: WorkingGeneration | null;
    readonly resultingWorkingGeneration: WorkingGeneration;
  };
  readonly patch: ProjectProjectionPatch;
}

/** The state holds two whole snapshots, which the page can do without when it gets the patch. */
export type WithoutState<Outcome> = Omit<Outcome, "state">;

export const stateChannels = {
  /** Answers whether there was none. */
  seedProjectStateIfAbsent: channel<
    [snapshot: EngineProjectSnapshot, revision?: ConfirmedRevision, updatedAt?: number],
    boolean
  >({
    name: "localproject/seed-project-state-if-absent",
    args: z.tuple([snapshotSchema, confirmedRevisionSchema.optional(), z.number().optional()]),
  }),
  getProjectState: channel<[projectId: string], ProjectState | null>({
    name: "localproject/get-project-state",
    args: z.tuple([idSchema]),
  }),
  /** Whether the project holds edits that the hosted service doesn't have. */
  hasPendingLocalWork: channel<[projectId: string], boolean>({
    name: "localproject/has-pending-local-work",
    args: z.tuple([idSchema]),
  }),
};

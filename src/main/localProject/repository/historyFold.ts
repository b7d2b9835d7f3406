import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { LocalProjectOperation } from "./records/operation.ts";
import type { ProjectState } from "./records/projectState.ts";
import type { LocalProjectStore } from "./store.ts";

export interface FoldInput {
  /** With the caller's own changes, which it has written. */
  readonly state: ProjectState;
  /** All of the project's pending entries in the order of the log, the caller's own included. */
  readonly pending: readonly LocalProjectOperation[];
  /** True within a mutation, whose entry is the newest. */
  readonly committingNewest: boolean;
  /** The snapshot after the pending entries up to this one, where the caller has it: saves replaying them. */
  readonly known?: { readonly throughLocalSequence: number; readonly snapshot: EngineProjectSnapshot };
  readonly now: number;
}

export interface FoldResult {
  /** How many entries were settled. */
  readonly folded: number;
  /** The new one, when any were: it belongs into the state that the caller returns. */
  readonly confirmedSnapshot?: EngineProjectSnapshot;
}

export const NOTHING_FOLDED: FoldResult = { folded: 0 };

/**
 * Settles the older pending entries of a project that no service knows, within the caller's transaction. Entries after
 * an active publication's fence stay, and so does the newest.
 */
export function foldLocalFirstHistoryTx(_store: LocalProjectStore, _input: FoldInput): FoldResult {
  throw new Error("not built yet");
}

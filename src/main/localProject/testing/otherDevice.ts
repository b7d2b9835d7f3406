/*
 * Plays both sides of a shared project against one store. `edit` makes a local change, `catchUp`
 * brings in a confirmed one from elsewhere, and the last two functions show what became of them:
 * the project as it now stands, and the operations waiting under a local edit's id. The project
 * has to be in the store first.
 */
import type { RemoteCatchUpOperation, RemoteCatchUpOutcome } from "@corvane/agent";
import { confirmedRevision, type EngineProjectSnapshot, type ProjectOperation } from "@corvane/project-ops";
import { applyLocalMutation } from "../repository/edits/localMutation.ts";
import { getProjectState } from "../repository/projectState.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { getOutboxEntry } from "../repository/sync/outboxRows.ts";
import { applyRemoteCatchUp } from "../repository/sync/remoteCatchUp.ts";
import { PROJECT_ID } from "./projects.ts";

// Two devices edit one project: this one, whose edits wait to be sent, and another one.

export const edit = (store: LocalProjectStore, clientOpId: string, ...ops: ProjectOperation[]) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops, guardPolicy: "latest" });

/** What the other device has done in the meantime. */
export function catchUp(store: LocalProjectStore, ...ops: ProjectOperation[]): RemoteCatchUpOutcome {
  // Follows directly on the last confirmed revision: 5 gives 6. All the operations of one call
  // share it.
  const revision = confirmedRevision(getProjectState(store, PROJECT_ID)!.confirmedRevision + 1);
  const operations: RemoteCatchUpOperation[] = [{ revision, ops, source: "http" }];
  return applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });
}

export const present = (store: LocalProjectStore): EngineProjectSnapshot =>
  getProjectState(store, PROJECT_ID)!.workingSnapshot;

/**
 * Undefined when the outbox has no entry for that id.
 */
export const sentTypes = (store: LocalProjectStore, clientOpId: string): string[] | undefined =>
  getOutboxEntry(store, clientOpId)?.operation.ops.map(({ type }) => type);

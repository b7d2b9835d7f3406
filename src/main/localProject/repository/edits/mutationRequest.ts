import type { LocalMutationResult, OperationMetadata, ShownContent } from "@corvane/agent";
import { type ProjectOperation, validateOps, type WorkingGeneration } from "@corvane/project-ops";
import { z } from "zod";
import { findOperationByClientOpId } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { buildIdempotentLocalMutationResult } from "./repeatedMutation.ts";
import { assertExpectedWorkingGeneration } from "./workingGenerationConflict.ts";

export interface LocalMutationInput {
  readonly projectId: string;
  /** A repeated request carries the same one and is applied once. */
  readonly clientOpId: string;
  readonly ops: readonly ProjectOperation[];
  /** From which the operations were made, where they write notes, points or settings whole. */
  readonly shown?: ShownContent;
  readonly metadata?: OperationMetadata;
  readonly requiredAssetIds?: readonly string[];
  readonly expectedWorkingGeneration?: WorkingGeneration;
  /** Absent: the versions that the operations expect must match. */
  readonly guardPolicy?: "latest";
}

/** The answer to a request that was applied before, whatever it asks for now. A new one is checked and gets null. */
export function answerRepeatedRequest(store: LocalProjectStore, input: LocalMutationInput): LocalMutationResult | null {
  const { projectId, clientOpId, ops, expectedWorkingGeneration } = input;
  const existing = findOperationByClientOpId(store, projectId, clientOpId);
  if (existing) return buildIdempotentLocalMutationResult(store, existing, clientOpId);
  assertExpectedWorkingGeneration(store, projectId, expectedWorkingGeneration);
  assertValidOperations(ops);
  return null;
}

/**
 * What the engine trusts is judged here in every build: an operation that is let in is part of the project for good. The
 * operations are kept as they were sent.
 */
export function assertValidOperations(operations: readonly ProjectOperation[]): void {
  try {
    validateOps(operations);
  } catch (error) {
    if (!(error instanceof z.ZodError)) throw error;
    const faults = error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
    throw new Error(`Invalid project operations: ${faults.join("; ")}`, { cause: error });
  }
}

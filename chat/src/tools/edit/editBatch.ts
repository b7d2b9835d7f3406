import {
  applyProjectOperations,
  assertExpectedVersion,
  type EngineProjectSnapshot,
  type EntityVersion,
  type ProjectOperation,
} from "@corvane/project-ops";

/** Makes the operations of edits that build on one another: each sees the project as the ones before it leave it. */
export async function buildEditBatch<Edit>(
  before: EngineProjectSnapshot,
  edits: readonly Edit[],
  toOperations: (
    edit: Edit,
    state: EngineProjectSnapshot,
  ) => readonly ProjectOperation[] | Promise<readonly ProjectOperation[]>,
): Promise<readonly ProjectOperation[]> {
  const operations: ProjectOperation[] = [];
  let state = before;
  for (const edit of edits) {
    const added = await toOperations(edit, state);
    state = applyProjectOperations(state, added, { guardPolicy: "latest" }).snapshot;
    operations.push(...added);
  }
  // Broken crossfades go at the end of a batch, which also raises versions. So after each edit by itself, a clip may have
  // another version than in the midst of the batch: the one that counts.
  return applyProjectOperations(before, operations, { guardPolicy: "latest" }).appliedOps;
}

interface Versioned {
  readonly id: string;
  readonly version: EntityVersion;
}

/**
 * Refuses an edit of what has changed since the agent saw it. The agent knows the versions from before the batch: those
 * that the batch itself has raised are as good, and what it has made, nobody else can have changed.
 */
export function assertSeenVersion(
  kind: "clip" | "track",
  { id, version }: Versioned,
  expected: number | undefined,
  before: readonly Versioned[],
): void {
  const known = before.find((each) => each.id === id);
  if (known && known.version !== expected) assertExpectedVersion(kind, expected, version);
}

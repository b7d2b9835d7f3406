import {
  applyProjectOperations,
  assertExpectedVersion,
  type EngineProjectSnapshot,
  type EntityVersion,
  ProjectOpError,
  type ProjectOperation,
} from "@corvane/project-ops";
import { type ClipCopy, clipCopiesOf, copiedCrossfades } from "./copiedCrossfades.ts";

interface NamedEdit {
  readonly op: string;
  readonly trackName: string;
  readonly clipName?: string;
}

type Operations = readonly ProjectOperation[];

/**
 * Makes the operations of edits that build on one another: each step sees the project as the ones before it leave it.
 * The operations of the edits in one step may be put in another order.
 */
export async function buildEditBatch<Edit extends NamedEdit>(
  before: EngineProjectSnapshot,
  steps: readonly (readonly Edit[])[],
  toOperations: (edit: Edit, state: EngineProjectSnapshot) => Operations | Promise<Operations>,
  inOrder: (operations: Operations, state: EngineProjectSnapshot) => Operations = (operations) => operations,
): Promise<Operations> {
  const count = steps.flat().length;
  const operations: ProjectOperation[] = [];
  const copies: ClipCopy[] = [];
  let state = before;
  for (const step of steps) {
    const made: Operations[] = [];
    for (const edit of step) {
      try {
        made.push(await toOperations(edit, state));
      } catch (error) {
        throw namingRefused(error, edit, count);
      }
    }
    const added = inOrder(made.flat(), state);
    for (const operation of added) copies.push(...clipCopiesOf(operation, state));
    try {
      state = applyProjectOperations(state, added, { guardPolicy: "latest" }).snapshot;
    } catch (error) {
      throw step.length === 1 ? namingRefused(error, step[0]!, count) : error;
    }
    operations.push(...added);
  }
  operations.push(...copiedCrossfades(copies, state));
  // Broken crossfades go at the end of a batch, which also raises versions. So after each edit by itself, a clip may have
  // another version than in the midst of the batch: the one that counts.
  return applyProjectOperations(before, operations, { guardPolicy: "latest" }).appliedOps;
}

/** Of many edits, the agent couldn't tell which to look at again. */
function namingRefused(error: unknown, { op, trackName, clipName }: NamedEdit, count: number): unknown {
  if (count === 1 || !(error instanceof ProjectOpError)) return error;
  const place = `${clipName === undefined ? "" : `clip "${clipName}" on `}track "${trackName}"`;
  const which = `Refused was "${op}" for ${place}; none of the ${count} operations was done.`;
  return new ProjectOpError(`${error.message} ${which}`, error.code, error.suggestion, error.detail);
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

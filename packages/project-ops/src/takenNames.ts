import { ProjectOpError } from "./errors.ts";
import type { ProjectOperation } from "./operationForms.ts";

/**
 * Applies operations whose names others may have given away in the meantime: two devices that each add a track both call
 * it "Track 2", and neither track should be lost for that. The name of the one that comes later gets a number.
 */
export function applyWithFreeNames<Applied>(
  operations: readonly ProjectOperation[],
  apply: (operations: readonly ProjectOperation[]) => Applied,
): Applied {
  try {
    return apply(operations);
  } catch (error) {
    const freeName = error instanceof ProjectOpError ? error.suggestion : undefined;
    if (freeName === undefined) throw error;
    const refused = findRefused(operations, apply);
    const renamed = withName(operations[refused]!, freeName);
    if (!renamed) throw error;
    return applyWithFreeNames(operations.with(refused, renamed), apply);
  }
}

/** They apply in order: it is the last of the fewest that fail. */
function findRefused(
  operations: readonly ProjectOperation[],
  apply: (operations: readonly ProjectOperation[]) => unknown,
): number {
  return operations.findIndex((_, index) => {
    try {
      apply(operations.slice(0, index + 1));
      return false;
    } catch {
      return true;
    }
  });
}

/** The operation with another name for what it names or moves to where the name is taken. */
function withName(op: ProjectOperation, name: string): ProjectOperation | undefined {
  switch (op.type) {
    case "track.create":
      return { ...op, track: { ...op.track, name } };
    case "track.update":
      return { ...op, updates: { ...op.updates, name } };
    case "clip.create":
      return { ...op, clip: { ...op.clip, name } };
    case "clip.update":
      return { ...op, patch: { ...op.patch, name } };
    case "track.duplicate":
    case "clip.duplicate":
      return { ...op, name };
    case "clip.split":
      return { ...op, rightClipName: name };
    case "clip.move":
    case "clip.transfer": {
      const { type, clipId, ...patch } = op;
      return { type: "clip.update", clipId, patch: { ...patch, name } };
    }
    default:
      return undefined;
  }
}

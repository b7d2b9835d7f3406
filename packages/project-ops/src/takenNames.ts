import { ProjectOpError } from "./errors.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { EngineProjectSnapshot } from "./records.ts";

type Apply<Applied> = (snapshot: EngineProjectSnapshot, operations: readonly ProjectOperation[]) => Applied;

/**
 * Applies operations whose names others may have given away in the meantime: two devices that each add a track both call
 * it "Track 2", and neither track should be lost for that. The name of the one that comes later gets a number.
 */
export function applyWithFreeNames<Applied extends { readonly snapshot: EngineProjectSnapshot }>(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  apply: Apply<Applied>,
): Applied {
  try {
    return apply(snapshot, operations);
  } catch (error) {
    if (suggestionIn(error) === undefined) throw error;
    return apply(snapshot, withFreeNames(snapshot, operations, apply));
  }
}

/** Each is tried on what those before it leave, so that a hundred taken names take no longer than a hundred edits. */
function withFreeNames(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  apply: Apply<{ readonly snapshot: EngineProjectSnapshot }>,
): ProjectOperation[] {
  let reached = snapshot;
  return operations.map((given) => {
    let operation = given;
    try {
      reached = apply(reached, [operation]).snapshot;
    } catch (error) {
      const freeName = suggestionIn(error);
      const renamed = freeName === undefined ? undefined : withName(operation, freeName);
      if (!renamed) throw error;
      operation = renamed;
      reached = apply(reached, [operation]).snapshot;
    }
    return operation;
  });
}

function suggestionIn(error: unknown): string | undefined {
  return error instanceof ProjectOpError ? error.suggestion : undefined;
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

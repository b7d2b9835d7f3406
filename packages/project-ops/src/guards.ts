import { type EntityVersion, entityVersion } from "./clocks.ts";
import { ProjectOpError } from "./errors.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { ClipRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";
import { findClip, findTrack } from "./workingSnapshot.ts";

/** The track or clip whose version an operation expects. */
export interface EntityGuard {
  readonly kind: "clip" | "track";
  readonly id: string;
}

export function guardOf(operation: ProjectOperation): EntityGuard | null {
  const guarded = guardedEntityOf(operation);
  return guarded && typeof guarded.version === "number" ? { kind: guarded.kind, id: guarded.id } : null;
}

function guardedEntityOf(op: ProjectOperation): (EntityGuard & { version: EntityVersion | undefined }) | null {
  switch (op.type) {
    case "clip.update":
      return { kind: "clip", id: op.clipId, version: op.patch.expectedVersion };
    case "clip.move":
    case "clip.resize":
    case "clip.transfer":
    case "clip.delete":
    case "clip.split":
    case "clip.content.replace":
      return { kind: "clip", id: op.clipId, version: op.expectedVersion };
    case "clip.duplicate":
      return { kind: "clip", id: op.sourceClipId, version: op.expectedVersion };
    case "track.update":
      return { kind: "track", id: op.trackId, version: op.updates.version };
    case "track.delete":
    case "track.reorder":
      return { kind: "track", id: op.trackId, version: op.expectedVersion };
    case "track.duplicate":
      return { kind: "track", id: op.sourceTrackId, version: op.expectedVersion };
    default:
      return null;
  }
}

/** Refuses an operation that was made against another version of what it changes. */
export function assertExpectedVersion(
  kind: EntityGuard["kind"],
  expected: number | null | undefined,
  current: EntityVersion,
): void {
  if (expected === undefined || expected === null || expected === current) return;
  throw new ProjectOpError(`${kind} version conflict: expected ${expected}, found ${current}.`, "P0001");
}

export function withGuardVersion(operation: ProjectOperation, version: EntityVersion): ProjectOperation {
  if (operation.type === "clip.update") {
    return { ...operation, patch: { ...operation.patch, expectedVersion: version } };
  }
  if (operation.type === "track.update") return { ...operation, updates: { ...operation.updates, version } };
  return "expectedVersion" in operation ? { ...operation, expectedVersion: version } : operation;
}

/** The operation for whatever version there is. */
export function withoutGuardVersion(operation: ProjectOperation): ProjectOperation {
  if (operation.type === "clip.update") {
    const { expectedVersion, ...patch } = operation.patch;
    return { ...operation, patch };
  }
  if (operation.type === "track.update") {
    const { version, ...updates } = operation.updates;
    return { ...operation, updates };
  }
  if (!("expectedVersion" in operation)) return operation;
  const { expectedVersion, ...unguarded } = operation;
  return unguarded;
}

/** The operation as if its maker had seen the snapshot. */
export function withLatestGuard(snapshot: EngineProjectSnapshot, operation: ProjectOperation): ProjectOperation {
  const guard = guardOf(operation);
  const entity = guard && guardedEntity(snapshot, guard);
  return entity ? withGuardVersion(operation, entity.version) : operation;
}

/**
 * The operation as if its maker had seen the later snapshot, where a change of tempo is all that has become of its sound
 * since: that gives the clip another length, and so another version.
 */
export function withRetimedGuard(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operation: ProjectOperation,
): ProjectOperation {
  const guard = guardOf(operation);
  if (guard?.kind !== "clip") return operation;
  const [earlier, later] = [findClip(before, guard.id), findClip(after, guard.id)];
  if (!earlier?.audioState || !later || earlier.version === later.version) return operation;
  const { lengthBeats, contentOffsetBeats } = later;
  const retimed = { ...earlier, lengthBeats, contentOffsetBeats };
  return contentKey("clip", retimed) === contentKey("clip", later)
    ? withMovedGuard(before, after, operation)
    : operation;
}

/**
 * The operation as if its maker had seen the later snapshot, where its track is still the same: what only tells others something
 * gives that another version, too.
 */
export function withSameTrackGuard(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operation: ProjectOperation,
): ProjectOperation {
  const isSame = guardOf(operation)?.kind === "track" && compareGuardedEntities(before, after, [operation]) === "equal";
  return isSame ? withMovedGuard(before, after, operation) : operation;
}

/** The operation with its expected version as far on, or back, as the entity's own is in the other snapshot. */
export function withMovedGuard(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operation: ProjectOperation,
): ProjectOperation {
  const guarded = guardedEntityOf(operation);
  if (typeof guarded?.version !== "number") return operation;
  const [earlier, later] = [guardedEntity(before, guarded), guardedEntity(after, guarded)];
  if (!earlier || !later || earlier.version === later.version) return operation;
  const version = guarded.version + later.version - earlier.version;
  // One that was never met, as with edits that go by no version, can lie before the first.
  return version < 0 ? operation : withGuardVersion(operation, entityVersion(version));
}

export function guardedEntityIds(operations: readonly ProjectOperation[]): EntityGuard[] {
  return operations.map(guardOf).filter((guard) => guard !== null);
}

export function guardedEntity(
  snapshot: EngineProjectSnapshot,
  { kind, id }: EntityGuard,
): ClipRecord | TrackRecord | undefined {
  return kind === "clip" ? findClip(snapshot, id) : findTrack(snapshot, id);
}

/**
 * Whether what the operations guard differs between two snapshots in content, or only in its version: pending work
 * may then go on against the later one.
 */
export function compareGuardedEntities(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): "absent" | "changed" | "equal" {
  let result: "absent" | "equal" = "absent";
  for (const guard of guardedEntityIds(operations)) {
    const [earlier, later] = [before, after].map((snapshot) => contentKey(guard.kind, guardedEntity(snapshot, guard)));
    if (earlier !== later) return "changed";
    if (earlier !== null) result = "equal";
  }
  return result;
}

/** What says when an entity was written, not what it is. */
export const CLOCK_AND_CACHE_FIELDS: ReadonlySet<string> = new Set([
  "version",
  "createdAt",
  "updatedAt",
  "provisionalBaseVersion",
]);

export function contentKey(kind: EntityGuard["kind"], entity: ClipRecord | TrackRecord | undefined): string | null {
  if (!entity) return null;
  const content = Object.entries(entity).filter(
    ([field]) => !CLOCK_AND_CACHE_FIELDS.has(field) && !(kind === "track" && field === "ravoscript"),
  );
  return stableStringify(Object.fromEntries(content));
}

/** One text for equal content. A field that is null counts as absent, unlike in the list of a batch's changes. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const entries = Object.entries(value)
    .filter(([, part]) => part !== null && part !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, part]) => `${JSON.stringify(key)}:${stableStringify(part)}`);
  return `{${entries.join(",")}}`;
}

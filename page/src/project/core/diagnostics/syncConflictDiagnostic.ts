/*
 * Describes a refused send of queued project operations as attributes of a `project.sync.conflict`
 * diagnostic. The message gives the class of conflict and the operations give the entities they
 * touch. Each entity's version is then looked up in the server's snapshot and in the local working
 * snapshot. One entity stands for the whole conflict in the result, beside the counts. Building
 * the attributes and emitting them are separate calls, and nothing is kept between them.
 */
import type { ProjectState } from "@corvane/agent";
import { type DiagnosticEventInput, safeParseDiagnosticIdentifier } from "@corvane/diagnostics";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import { emitDiagnostic, PAGE_SERVICE } from "../../../diagnostics/emitDiagnostic.ts";
import type { OpQueueEntry } from "../store/opQueueEntry.ts";
import { identifiersOf } from "./changeContext.ts";

/**
 * Bounds both the distinct operation types and the entities that are collected, so `entityCount`
 * stops at 64 however long the entry is.
 */
const MAX_LISTED = 64;

type SyncConflictAttributes = NonNullable<DiagnosticEventInput<"project.sync.conflict">["attributes"]>;

interface SyncConflict {
  readonly entry: Pick<OpQueueEntry, "ops" | "coalesceKey" | "confirmedRevisionAtClaim">;
  /** What the hosted service said. */
  readonly message: string;
  /** Of the send that failed. */
  readonly baseRevision?: number;
  readonly serverSnapshot?: EngineProjectSnapshot;
  readonly localState?: ProjectState | null;
}

export function emitSyncConflictDiagnostic(
  ids: { readonly projectId: string; readonly clientOpId: string },
  attributes: SyncConflictAttributes,
): void {
  emitDiagnostic({
    event: "project.sync.conflict",
    service: PAGE_SERVICE,
    context: identifiersOf(ids),
    attributes,
    error: { code: "PROJECT_SYNC_CONFLICT", recoverable: true },
  });
}

/** What the change expected of the project, and what was there instead; never what the project holds. */
export function buildSyncConflictAttributes(conflict: SyncConflict): SyncConflictAttributes {
  // An undefined `baseRevision` falls back to the revision the entry was claimed at.
  const { entry, message, baseRevision = entry.confirmedRevisionAtClaim, serverSnapshot, localState } = conflict;
  const conflictClass = classifyConflict(message);
  const entities = guardedEntities(entry.ops).map((entity) => ({
    ...entity,
    serverVersion: versionOf(serverSnapshot, entity),
    localVersion: versionOf(localState?.workingSnapshot, entity),
  }));
  // An unknown version on either side doesn't count as stale: sent 3 and found 4 is stale, sent 3
  // and nothing found isn't.
  const stale = entities.filter(
    ({ sentExpectedVersion: sent, serverVersion: found }) =>
      sent !== undefined && found !== undefined && sent !== found,
  );
  // The first stale entity is preferred, then the first one touched. Without any, the five fields
  // stay undefined.
  const { entityKind, entityId, sentExpectedVersion, serverVersion, localVersion } = stale[0] ?? entities[0] ?? {};
  const serverRevision = serverSnapshot?.revision;
  // Drift means a version conflict although both sides are at the same revision, such as base 7
  // and server 7.
  const hasDrifted = conflictClass === "version" && baseRevision !== undefined && baseRevision === serverRevision;
  const optional = {
    entityKind,
    entityId,
    sentExpectedVersion,
    serverVersion,
    localVersion,
    baseRevision,
    serverRevision,
    localConfirmedRevision: localState?.confirmedRevision,
    drift: hasDrifted || undefined,
  };
  return {
    conflictClass,
    opTypes: [...new Set(entry.ops.map(({ type }) => type))].slice(0, MAX_LISTED).join(","),
    entityCount: entities.length,
    staleEntityCount: stale.length,
    coalesced: entry.coalesceKey !== undefined,
    ...pickDefined(optional),
  };
}

function classifyConflict(message: string): SyncConflictAttributes["conflictClass"] {
  const text = message.toLowerCase();
  // The order of this list decides, not the place in the text: a message with both "revision" and
  // "version" is classed as "version".
  return (["overlap", "version", "revision"] as const).find((word) => text.includes(word)) ?? "other";
}

interface GuardedEntity {
  readonly entityKind: NonNullable<SyncConflictAttributes["entityKind"]>;
  readonly entityId: string;
  readonly sentExpectedVersion?: number;
}

function guardedEntities(operations: readonly ProjectOperation[]): GuardedEntity[] {
  const found = new Map<string, GuardedEntity>();
  for (const operation of operations) {
    const entity = conflictEntityOf(operation);
    if (!entity || safeParseDiagnosticIdentifier(entity.entityId) === undefined) continue;
    const key = `${entity.entityKind}:${entity.entityId}`;
    // The first operation on an entity wins, so the version it expected is the one reported.
    if (!found.has(key)) found.set(key, entity);
    if (found.size === MAX_LISTED) break;
  }
  return [...found.values()];
}

export function conflictEntityOf(operation: ProjectOperation): GuardedEntity | null {
  const fields: Readonly<Record<string, unknown>> = { ...operation };
  const { expectedVersion, patch, updates } = fields;
  // The first number wins, and 0 counts as one.
  const expected = [
    expectedVersion,
    isRecord(patch) ? patch.expectedVersion : undefined,
    isRecord(updates) ? updates.version : undefined,
  ].find((version) => typeof version === "number") as number | undefined;
  // Order matters: an operation with both a clip and a track id is about the clip.
  const kinds = { clip: fields.clipId, automationLane: fields.laneId, track: fields.trackId } as const;
  for (const [kind, id] of Object.entries(kinds)) {
    if (typeof id !== "string") continue;
    const entityKind = kind as keyof typeof kinds;
    return { entityKind, entityId: id, ...(expected !== undefined && { sentExpectedVersion: expected }) };
  }
  return null;
}

function versionOf(
  snapshot: EngineProjectSnapshot | undefined,
  { entityKind, entityId }: GuardedEntity,
): number | undefined {
  // Lanes get no version here, so they can't be stale.
  if (entityKind === "automationLane") return undefined;
  const entities = entityKind === "clip" ? snapshot?.clips : snapshot?.tracks;
  return entities?.find(({ id }) => id === entityId)?.version;
}

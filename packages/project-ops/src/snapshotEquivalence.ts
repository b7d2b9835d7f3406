import type { EngineProjectSnapshot } from "./records.ts";
import { valuesEqual } from "./valueEqual.ts";

/** Whether both hold the same, whatever the order of their members. */
export function snapshotsEquivalent(left: EngineProjectSnapshot, right: EngineProjectSnapshot): boolean {
  return valuesEqual(left, right);
}

/** The same when what was edited is the same, also at different revisions. */
export function workingContentEquivalent(left: EngineProjectSnapshot, right: EngineProjectSnapshot): boolean {
  return snapshotsEquivalent(withoutRevisionFields(left), withoutRevisionFields(right));
}

export function withoutRevisionFields(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  return { ...snapshot, revision: 0, project: { ...snapshot.project, revision: 0 } };
}

/** One text for all equivalent snapshots. */
export function canonicalSnapshotJson(snapshot: EngineProjectSnapshot): string {
  return JSON.stringify(canonicalize(snapshot));
}

export function canonicalize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalize);
  if (typeof value !== "object" || value === null) return value;
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  members.sort(([a], [b]) => (a < b ? -1 : 1));
  return Object.fromEntries(members.map(([key, member]) => [key, canonicalize(member)]));
}

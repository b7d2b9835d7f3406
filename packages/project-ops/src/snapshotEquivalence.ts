import type { EngineProjectSnapshot } from "./records.ts";

/** Whether both hold the same, whatever the order of their members. */
export function snapshotsEquivalent(left: EngineProjectSnapshot, right: EngineProjectSnapshot): boolean {
  return equalAsJson(left, right);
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

/**
 * Whether the canonical texts of both would be the same. A project is compared at every opening: writing out two texts
 * would take longer than reading the project does.
 */
function equalAsJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (typeof left !== "object" || typeof right !== "object" || left === null || right === null) {
    return scalarText(left) === scalarText(right);
  }
  if (Array.isArray(left) || Array.isArray(right)) {
    if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false;
    return left.every((item, index) => equalAsJson(item, right[index]));
  }
  return sameMembers(left as Members, right as Members);
}

type Members = Readonly<Record<string, unknown>>;

function sameMembers(left: Members, right: Members): boolean {
  let count = 0;
  for (const key in left) {
    if (left[key] === undefined) continue;
    count += 1;
    if (right[key] === undefined || !equalAsJson(left[key], right[key])) return false;
  }
  for (const key in right) if (right[key] !== undefined) count -= 1;
  return count === 0;
}

/** As JSON has it, a number that isn't finite is null, and so is a missing item of a list. */
function scalarText(value: unknown): string {
  return typeof value === "object" && value !== null ? "" : (JSON.stringify(value) ?? "null");
}

import type { RunChangeSummary, RunTrackChange } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";

export interface RunChanges {
  /** What the run did to the project, in order. They may be stored by any older program, so nothing is taken for granted. */
  readonly operations: readonly unknown[];
  /** Tell the names of tracks from before the run. */
  readonly priorOperations?: readonly unknown[];
  /** Each a kind and an id, with a colon between them. */
  readonly affectedEntityReferences: readonly string[];
  readonly tracks: readonly { readonly id: string; readonly name: string | null }[];
  readonly clips: readonly TrackPart[];
  readonly automationLanes: readonly TrackPart[];
}

interface TrackPart {
  readonly id: string;
  readonly trackId: string | null;
}

export const NO_RUN_CHANGES: RunChangeSummary = { tracks: [], projectSettings: false };

type Change = RunTrackChange["change"];

/** Of all that a run did to a track, the strongest is told. */
export const RANK: Readonly<Record<Change, number>> = { edited: 1, removed: 2, added: 3 };

/** One line's worth of what a run changed. */
export function summarizeRunChanges(run: RunChanges): RunChangeSummary {
  const names = new Map<string, string>();
  absorbNames(names, run.priorOperations ?? []);
  for (const { id, name } of run.tracks) if (name?.trim()) names.set(id, name.trim());
  absorbNames(names, run.operations);

  const touched = new Map<string, Change[]>();
  const trackOfClip = new Map(run.clips.map(({ id, trackId }) => [id, trackId]));
  const trackOfLane = new Map(run.automationLanes.map(({ id, trackId }) => [id, trackId]));
  for (const operation of run.operations.filter(isRecord)) rememberOperation(touched, operation, trackOfClip);
  const references = run.affectedEntityReferences.map(splitReference);
  for (const [kind, id] of references) {
    if (kind === "track") remember(touched, id, "edited");
    if (kind === "clip") remember(touched, trackOfClip.get(id), "edited");
    if (kind === "automation_lane") remember(touched, trackOfLane.get(id), "edited");
  }

  const lasting = [...touched].filter(([, changes]) => !(changes.includes("added") && changes.includes("removed")));
  const tracks = lasting.map(([trackId, changes]) => ({ name: names.get(trackId), change: strongest(changes) }));
  const unnamedRemoved = tracks.filter(({ name, change }) => !name && change === "removed").length;
  return {
    tracks: tracks.filter((track): track is RunTrackChange => track.name !== undefined),
    projectSettings: run.operations.some(changesProject) || references.some(([kind]) => kind === "project"),
    ...(unnamedRemoved > 0 && { unnamedRemoved }),
  };
}

/** Takes the names that operations give to tracks; the last one holds. */
export function absorbNames(names: Map<string, string>, operations: readonly unknown[]): void {
  for (const operation of operations) {
    const { id, name } = namedTrack(operation);
    if (id && name) names.set(id, name);
  }
}

/** The track that the operation creates or updates, with the name that it gives to it. */
function namedTrack(operation: unknown): { readonly id?: string; readonly name?: string } {
  if (!isRecord(operation)) return {};
  const { type, trackId, track, updates } = operation;
  if (type === "track.create") return { id: textIn(track, "id"), name: textIn(track, "name") };
  return type === "track.update" ? { id: textOf(trackId), name: textIn(updates, "name") } : {};
}

function rememberOperation(
  touched: Map<string, Change[]>,
  operation: Readonly<Record<string, unknown>>,
  trackOfClip: ReadonlyMap<string, string | null>,
): void {
  const { type, clip } = operation;
  const trackId = textOf(operation.trackId);
  if (type === "track.create") remember(touched, namedTrack(operation).id, "added");
  if (type === "track.delete") remember(touched, trackId, "removed");
  if (type === "track.update") remember(touched, trackId, "edited");
  if (typeof type === "string" && type.startsWith("clip.")) {
    const clipId = textOf(operation.clipId) ?? textIn(clip, "id") ?? "";
    remember(touched, trackId ?? textIn(clip, "trackId") ?? trackOfClip.get(clipId), "edited");
  }
}

export function remember(touched: Map<string, Change[]>, trackId: string | null | undefined, change: Change): void {
  if (trackId) touched.set(trackId, [...(touched.get(trackId) ?? []), change]);
}

function strongest(changes: readonly Change[]): Change {
  return changes.reduce((strong, change) => (RANK[change] > RANK[strong] ? change : strong));
}

function changesProject(operation: unknown): boolean {
  return isRecord(operation) && (operation.type === "project.update" || operation.type === "project.create");
}

/** Without a kind when there is none before a colon. */
function splitReference(reference: string): [kind: string, id: string] {
  const colon = Math.max(reference.indexOf(":"), 0);
  return [reference.slice(0, colon), reference.slice(colon + 1)];
}

function textIn(record: unknown, field: string): string | undefined {
  return isRecord(record) ? textOf(record[field]) : undefined;
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim() || undefined : undefined;
}

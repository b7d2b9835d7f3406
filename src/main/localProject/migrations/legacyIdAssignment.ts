import { randomUUID } from "node:crypto";
import type { EngineProjectSnapshot, OperationOf, ProjectOperation } from "@corvane/project-ops";

/** A creation of a track that lacks the id of the track, or of the clip that the track starts with. */
export interface LegacyIdSlot {
  readonly operation: OperationOf<"track.create">;
  /** The operation's place among all pending ones. */
  readonly index: number;
  readonly needsTrackId: boolean;
  readonly needsClipId: boolean;
}

export type LegacyIdAssignments = ReadonlyMap<
  ProjectOperation,
  { readonly id: string; readonly initialClipId?: string }
>;

interface ObservedIds {
  readonly knownIds: ReadonlySet<string>;
  /** In the order of the operations. */
  readonly references: readonly IdReference[];
  /** What the user saw. */
  readonly stored: EngineProjectSnapshot;
}

interface IdReference {
  readonly kind: "track" | "clip";
  readonly id: string;
  /** The place of the operation that refers to it. */
  readonly index: number;
}

/** Tracks can be told by what later operations say of them, or by their names; neither is sure. */
type AssignmentStrategy = "references-first" | "names-first";

/** Null when a track can have no id. */
export function assignIds(
  strategy: AssignmentStrategy,
  slots: readonly LegacyIdSlot[],
  { knownIds, references, stored }: ObservedIds,
): LegacyIdAssignments | null {
  const orphanTracks = stored.tracks.filter(({ id }) => !knownIds.has(id));
  const orphanClips = stored.clips.filter(({ id }) => !knownIds.has(id));
  const claimed = new Set<string>();
  /** What no one has seen can have any id. */
  const claim = (candidates: readonly string[]) => {
    const id = candidates.find((candidate) => !claimed.has(candidate)) ?? randomUUID();
    claimed.add(id);
    return id;
  };

  const assignments = new Map<ProjectOperation, { id: string; initialClipId?: string }>();
  for (const { operation, index, needsTrackId, needsClipId } of slots) {
    const referencedAfter = (kind: IdReference["kind"]) => unknownReferencesAfter(references, kind, index, knownIds);
    let { id = "" } = operation.track;
    if (needsTrackId) {
      const namesakes = orphanTracks.filter((track) => track.name === operation.track.name && !claimed.has(track.id));
      const byName = namesakes.length === 1 ? namesakes.map((track) => track.id) : [];
      const byReference = referencedAfter("track");
      const best = strategy === "references-first" ? [...byReference, ...byName] : [...byName, ...byReference];
      id = claim([...best, ...orphanTracks.map((track) => track.id)]);
    }
    if (id === "") return null;
    claimed.add(id);
    const clipsOfTrack = orphanClips.filter(({ trackId }) => trackId === id).map((clip) => clip.id);
    const clipId = needsClipId && { initialClipId: claim([...clipsOfTrack, ...referencedAfter("clip")]) };
    assignments.set(operation, { id, ...clipId });
  }
  return assignments;
}

/** The ids that operations after this one refer to without any having made them, the first referred to first. */
export function unknownReferencesAfter(
  references: readonly IdReference[],
  kind: IdReference["kind"],
  index: number,
  knownIds: ReadonlySet<string>,
): string[] {
  return references
    .filter((reference) => reference.kind === kind && reference.index > index && !knownIds.has(reference.id))
    .map(({ id }) => id);
}

export const TRACK_REFERENCE_KEYS: ReadonlySet<string> = new Set(["trackId", "sourceTrackId"]);
export const CLIP_REFERENCE_KEYS: ReadonlySet<string> = new Set(["clipId", "sourceClipId"]);

/** All that an operation refers to, however deep. */
export function collectReferences(operation: ProjectOperation, index: number): IdReference[] {
  const collect = (value: unknown): IdReference[] => {
    if (typeof value !== "object" || value === null) return [];
    return Object.entries(value).flatMap(([key, part]) => {
      if (typeof part !== "string") return collect(part);
      if (TRACK_REFERENCE_KEYS.has(key)) return [{ kind: "track", id: part, index }];
      return CLIP_REFERENCE_KEYS.has(key) ? [{ kind: "clip", id: part, index }] : [];
    });
  };
  return collect(operation);
}

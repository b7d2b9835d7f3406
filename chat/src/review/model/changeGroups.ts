import type { AgentTurnMutation } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { changedClipPreviews, filledText } from "./clipPreviews.ts";

/** By entity reference, such as `"track:7"`, `"clip:7"` or `"automation_lane:7"`. */
export type EntityNames = ReadonlyMap<string, string>;

/** What the working project knows of the entities that changes only name. */
export interface ChangeGroupLookups {
  readonly names: EntityNames;
  readonly clipTrackById: ReadonlyMap<string, string>;
  /** Null for the lanes of the master. */
  readonly automationTrackById: ReadonlyMap<string, string | null>;
}

interface ChangeGroupIdentity {
  readonly key: string;
  readonly title: string;
  /** Null when the group has several tracks, or none. */
  readonly trackId: string | null;
  readonly trackIds: readonly string[];
}

/** The mutations of one turn that touch the same tracks. */
export interface ChangeGroup extends ChangeGroupIdentity {
  readonly mutations: readonly AgentTurnMutation[];
}

export const PROJECT_GROUP_KEY = "project";

export function groupMutationsByTrack(
  mutations: readonly AgentTurnMutation[],
  lookups: ChangeGroupLookups,
): readonly ChangeGroup[] {
  const groups = new Map<string, ChangeGroupIdentity & { readonly mutations: AgentTurnMutation[] }>();
  for (const mutation of mutations.map(withoutMadeRoom)) {
    const identity = changeGroupIdentity(mutationTrackIds(mutation, lookups), lookups);
    const group = groups.get(identity.key);
    if (group) group.mutations.push(mutation);
    else groups.set(identity.key, { ...identity, mutations: [mutation] });
  }
  return [...groups.values()];
}

/** Where a track comes or goes, the others below it only move up or down a row. */
function withoutMadeRoom(mutation: AgentTurnMutation): AgentTurnMutation {
  if (!mutation.changes.some(({ path }) => /^tracks\.[^.]+$/.test(path))) return mutation;
  const changes = mutation.changes.filter(({ path }) => !/^tracks\.[^.]+\.(orderIndex|version)$/.test(path));
  const changed = new Set(changes.map(({ path }) => path.split(".")[1]));
  const affectedEntityReferences = mutation.affectedEntityReferences.filter(
    (reference) => !reference.startsWith("track:") || changed.has(reference.slice("track:".length)),
  );
  return { ...mutation, changes, affectedEntityReferences };
}

/** What is gone has its name only in the change that deleted it or, when that was a revert, in the one that made it. */
export function namesOfGone(mutations: readonly Pick<AgentTurnMutation, "changes">[]): EntityNames {
  const changes = mutations.flatMap((mutation) => mutation.changes);
  const namesIn = (side: "before" | "after") =>
    changes.flatMap(({ path, [side]: entity }) => {
      const [root, id, ...rest] = path.split(".");
      const kind = root === "tracks" ? "track" : root === "clips" ? "clip" : null;
      const name = isRecord(entity) && rest.length === 0 ? filledText(entity.name) : undefined;
      return kind && id && name ? [[`${kind}:${id}`, name] as const] : [];
    });
  return new Map([...namesIn("after"), ...namesIn("before")]);
}

/** Names each track once: its changes can be in several groups, alone and together with other tracks. */
export function turnTitle(groups: readonly ChangeGroupIdentity[], names: EntityNames): string {
  const trackIds = new Set(groups.flatMap((group) => group.trackIds));
  const project = groups.filter(({ key }) => key === PROJECT_GROUP_KEY).map(({ title }) => title);
  return [...project, ...[...trackIds].map((id) => trackTitle(id, names))].join(", ");
}

const trackTitle = (trackId: string, names: EntityNames): string => names.get(`track:${trackId}`) ?? "Track";

export function changeGroupIdentity(
  trackIds: readonly string[],
  { names }: Pick<ChangeGroupLookups, "names">,
): ChangeGroupIdentity {
  const nameOf = (id: string) => trackTitle(id, names);
  const [trackId, ...others] = trackIds;
  if (trackId === undefined) return { key: PROJECT_GROUP_KEY, title: "Project settings", trackId: null, trackIds: [] };
  if (others.length === 0) return { key: `track:${trackId}`, title: nameOf(trackId), trackId, trackIds: [trackId] };
  const sorted = trackIds.toSorted();
  return {
    key: `tracks:${sorted.join(",")}`,
    title: sorted.map(nameOf).join(", "),
    trackId: null,
    trackIds: sorted,
  };
}

export function mutationTrackIds(
  mutation: Pick<AgentTurnMutation, "changes" | "clipPreviews" | "affectedEntityReferences">,
  { clipTrackById, automationTrackById }: ChangeGroupLookups,
): readonly string[] {
  const ids = new Set<string | null | undefined>(changedClipPreviews(mutation).map(({ trackId }) => trackId));
  for (const reference of mutation.affectedEntityReferences) {
    const [kind, id = ""] = reference.split(":");
    if (kind === "track") ids.add(id);
    if (kind === "clip") ids.add(clipTrackById.get(id));
    if (kind === "automation_lane") ids.add(automationTrackById.get(id));
  }
  for (const { path, before, after } of mutation.changes) {
    const [kind, id = ""] = path.split(".");
    if (kind === "tracks") ids.add(id);
    if (kind === "clips") ids.add(trackIdIn(after) ?? trackIdIn(before) ?? clipTrackById.get(id));
    if (kind === "automationLanes") ids.add(trackIdIn(after) ?? trackIdIn(before) ?? automationTrackById.get(id));
  }
  return [...ids].filter((id): id is string => Boolean(id));
}

const trackIdIn = (value: unknown): string | undefined => (isRecord(value) ? filledText(value.trackId) : undefined);

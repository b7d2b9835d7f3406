import type { LocalProjectOperation } from "@corvane/agent";
import { type EngineProjectSnapshot, type EntitySnapshots, findClip, valuesEqual } from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";

/**
 * The waiting entries that have come to nothing: the given one has made a clip, and a later undo has left all that they
 * touched as it was before. None when the service may know that clip.
 */
export function findUndoneWith(
  entry: LocalProjectOperation,
  pending: readonly LocalProjectOperation[],
  confirmed: EngineProjectSnapshot,
  shown: EngineProjectSnapshot,
): ReadonlySet<string> {
  const made = entry.ops.flatMap((op) => (op.type === "clip.create" ? (op.clip.id ?? []) : []));
  if (made.length === 0 || made.some((id) => findClip(confirmed, id) || findClip(shown, id))) return new Set();
  const since: TouchingEntry[] = [];
  for (const { id, metadata } of pending.slice(pending.findIndex(({ id }) => id === entry.id))) {
    const receipt = readLocalMutationReceipt(metadata);
    if (!receipt) return new Set();
    const { beforeSnapshots, afterSnapshots } = receipt.revert;
    const [before, after] = [entitiesOf(beforeSnapshots), entitiesOf(afterSnapshots)];
    since.push({ id, before, after, touched: new Set([...before.keys(), ...after.keys()]) });
    const together = isResolvedCommand(metadata) ? touchingTheSame(since) : [];
    if (together.length > 1 && leaveNothing(together)) return new Set(together.map((each) => each.id));
  }
  return new Set();
}

interface TouchingEntry {
  readonly id: string;
  readonly before: ReadonlyMap<string, object>;
  readonly after: ReadonlyMap<string, object>;
  readonly touched: ReadonlySet<string>;
}

function entitiesOf({ tracks, clips, automationLanes, project }: EntitySnapshots): ReadonlyMap<string, object> {
  const entities = [tracks, clips, automationLanes].flatMap((byId): [string, object][] => Object.entries(byId));
  return new Map(project ? [...entities, ["project", project]] : entities);
}

/** The first entry with those that have to do with the same, or with what these have to do with. */
function touchingTheSame(entries: readonly TouchingEntry[]): readonly TouchingEntry[] {
  let together = entries.slice(0, 1);
  for (;;) {
    const touched = new Set(together.flatMap((entry) => [...entry.touched]));
    const more = entries.filter((entry) => !entry.touched.isDisjointFrom(touched));
    if (more.length === together.length) return together;
    together = more;
  }
}

function leaveNothing(entries: readonly TouchingEntry[]): boolean {
  const touched = new Set(entries.flatMap((entry) => [...entry.touched]));
  return [...touched].every((id) => {
    const own = entries.filter((entry) => entry.touched.has(id));
    return valuesEqual(contentOf(own[0]?.before.get(id)), contentOf(own.at(-1)?.after.get(id)));
  });
}

/** Absent and null are the same. */
function contentOf(entity: object | undefined): unknown {
  const counted = ["version", "revision", "updatedAt"];
  const fields = Object.entries(entity ?? {}).filter(([name, value]) => value !== null && !counted.includes(name));
  return entity && Object.fromEntries(fields);
}

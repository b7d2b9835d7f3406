import { type RevertibleReceipt, touchedTrackIds } from "./stagedInverse.ts";

/** What a change was about, as far as another one can depend on it. */
export interface TouchedWork {
  /** Of clips, automation and tracks; null for the master. */
  readonly ids: ReadonlySet<string | null>;
  readonly isOfProject: boolean;
  /** The tempo and the meter concern everything. */
  readonly isOfTime: boolean;
  /** Tracks came, went or moved, which gives others another place. */
  readonly isOfOrder: boolean;
}

export function workOf({ inverse }: RevertibleReceipt): TouchedWork {
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const [earlier, later] = [before.project, after.project];
  return {
    ids: new Set([
      ...touchedTrackIds(inverse),
      ...[before, after].flatMap(({ clips, automationLanes }) => Object.keys({ ...clips, ...automationLanes })),
    ]),
    isOfProject: later !== undefined,
    isOfTime: earlier?.tempo !== later?.tempo || earlier?.timeSignature !== later?.timeSignature,
    isOfOrder: Object.keys({ ...before.tracks, ...after.tracks }).some(
      (id) => before.tracks[id]?.orderIndex !== after.tracks[id]?.orderIndex,
    ),
  };
}

export const meet = (one: TouchedWork, other: TouchedWork): boolean =>
  one.isOfTime ||
  other.isOfTime ||
  (one.isOfProject && other.isOfProject) ||
  (one.isOfOrder && other.isOfOrder) ||
  !one.ids.isDisjointFrom(other.ids);

export const together = (works: readonly TouchedWork[]): TouchedWork => ({
  ids: new Set(works.flatMap(({ ids }) => [...ids])),
  isOfProject: works.some(({ isOfProject }) => isOfProject),
  isOfTime: works.some(({ isOfTime }) => isOfTime),
  isOfOrder: works.some(({ isOfOrder }) => isOfOrder),
});

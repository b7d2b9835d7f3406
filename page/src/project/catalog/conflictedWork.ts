import { createdIds, type ProjectOperation, targetsOf } from "@corvane/project-ops";

interface Named {
  readonly name: string;
}
interface OnTrack {
  readonly trackId?: string | null;
}

/** Where to look for what operations name: in the project as the user sees it, or as they saw it. */
export interface KnownParts {
  readonly tracks: ReadonlyMap<string, Named>;
  readonly clips: ReadonlyMap<string, Named & OnTrack>;
  readonly automationLanes: ReadonlyMap<string, OnTrack>;
}

const MAX_NAMED = 3;

/**
 * `the clip “Lift” on “Rhodes” and the track “Bass”`: what operations change. New clips come first: a take that is nowhere else must
 * not hide behind "and 2 more". Null when nothing of it can be named.
 */
export function describeChangedParts(ops: readonly ProjectOperation[], known: KnownParts): string | null {
  const newFirst = ops.toSorted((one, other) => Number(makesClip(other)) - Number(makesClip(one)));
  const parts = [...new Set(newFirst.flatMap((op) => changedParts(op, known)))];
  if (parts.length === 0) return null;
  const more = parts.length - MAX_NAMED;
  const named = more > 1 ? [...parts.slice(0, MAX_NAMED), `${more} more`] : parts;
  return new Intl.ListFormat("en").format(named);
}

const makesClip = (op: ProjectOperation): boolean => op.type === "clip.create";

/** An undo or a recorded sound may need a slower tempo for a moment, to lie on other clips: that changes no setting. */
export function withoutMomentaryTempo(ops: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const isTempoAlone = (op: ProjectOperation) =>
    op.type === "project.update" && Object.keys(op.updates).join() === "tempo";
  return ops.filter(isTempoAlone).length > 1 ? ops.filter((op) => !isTempoAlone(op)) : ops;
}

function changedParts(op: ProjectOperation, { tracks, clips, automationLanes }: KnownParts): readonly string[] {
  if (op.type === "project.update") return ["the project’s settings"];
  // An effect's or a point's id begins with that of what it is in.
  const targetIds = targetsOf(op).map(({ id }) => id.split("\0")[0]!);
  const clipsOf = (ids: readonly string[]) =>
    ids.flatMap((id) => {
      const clip = clips.get(id);
      const track = clip && tracks.get(clip.trackId ?? "");
      return clip ? `the clip “${clip.name}”${track ? ` on “${track.name}”` : ""}` : [];
    });
  if (op.type.startsWith("clip.")) {
    const changed = clipsOf(targetIds);
    const shown = changed.length > 0 ? changed : clipsOf(createdIds(op));
    if (shown.length > 0) return shown;
  }
  const trackIds = [...targetIds, ...createdIds(op)].map((id) => automationLanes.get(id)?.trackId ?? id);
  return trackIds.flatMap((id) => {
    const track = tracks.get(id);
    return track ? `the track “${track.name}”` : [];
  });
}

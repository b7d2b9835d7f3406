import type { TrackKind } from "@corvane/project-ops";

/** Where an import begins. */
export type ImportTarget =
  | { readonly kind: "track"; readonly trackId: string; readonly trackKind: TrackKind; readonly startBeat: number }
  /** Without a track to follow, the new ones come last. */
  | { readonly kind: "newTrack"; readonly insertAfterTrackId: string | null; readonly startBeat: number };

export interface PlannedFile {
  readonly key: string;
  readonly kind: TrackKind;
  /** In beats: one for each clip that the file becomes. */
  readonly partLengths: readonly number[];
}

type PlacementTrack =
  { readonly kind: "existing"; readonly trackId: string } | { readonly kind: "new"; readonly key: string };

interface ImportPlacement {
  readonly fileKey: string;
  readonly part: number;
  readonly track: PlacementTrack;
  readonly startBeat: number;
  readonly lengthBeats: number;
}

export interface ImportPlacementPlan {
  readonly insertAfterTrackId: string | null;
  /** In the order in which they are shown. */
  readonly newTracks: readonly { readonly key: string; readonly trackKind: TrackKind }[];
  readonly placements: readonly ImportPlacement[];
}

export interface ImportLayout {
  /** All files begin together, each on a track of its own. Otherwise those of a kind follow each other on one. */
  readonly stack?: boolean;
  /** Nobody has pointed at the place: they begin where the track has room for them, from there on. */
  readonly findRoom?: boolean;
}

/** Decides on which tracks and at which beats files land; the picture under a drag is made of the same plan. */
export function planImportPlacements(
  files: readonly PlannedFile[],
  target: ImportTarget,
  { stack = false }: ImportLayout = {},
): ImportPlacementPlan {
  const newTracks: ImportPlacementPlan["newTracks"][number][] = [];
  const placements: ImportPlacement[] = [];

  const addTrack = (key: string, trackKind: TrackKind): PlacementTrack => {
    newTracks.push({ key, trackKind });
    return { kind: "new", key };
  };
  const targetTrackFor = (kind: TrackKind): PlacementTrack | null =>
    target.kind === "track" && target.trackKind === kind ? { kind: "existing", trackId: target.trackId } : null;
  const place = ({ key, kind, partLengths }: PlannedFile, lane: PlacementTrack, startBeat: number) => {
    for (const [part, lengthBeats] of partLengths.entries()) {
      const track = part === 0 ? lane : addTrack(`part:${key}:${part}`, kind);
      placements.push({ fileKey: key, part, track, startBeat, lengthBeats });
    }
  };

  if (stack) {
    for (const [index, file] of files.entries()) {
      const lane = (index === 0 && targetTrackFor(file.kind)) || addTrack(`file:${file.key}`, file.kind);
      place(file, lane, target.startBeat);
    }
  } else {
    for (const kind of kindsInOrder(files, target)) {
      const lane = targetTrackFor(kind) ?? addTrack(`lane:${kind}`, kind);
      let startBeat = target.startBeat;
      for (const file of files.filter((each) => each.kind === kind)) {
        place(file, lane, startBeat);
        startBeat += Math.max(0, ...file.partLengths);
      }
    }
  }
  const insertAfterTrackId = target.kind === "track" ? target.trackId : target.insertAfterTrackId;
  return { insertAfterTrackId, newTracks, placements };
}

/** What fits the target track comes first, then what was named first. */
function kindsInOrder(files: readonly PlannedFile[], target: ImportTarget): readonly TrackKind[] {
  const kinds = [...new Set(files.map(({ kind }) => kind))];
  return target.kind === "track" && kinds[1] === target.trackKind ? kinds.reverse() : kinds;
}

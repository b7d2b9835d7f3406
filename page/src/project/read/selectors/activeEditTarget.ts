import { type ClipRecord, type EntityVersion, entityVersion, type TrackRecord } from "@corvane/project-ops";
import { type AppView, getAppView } from "../../../appState/appView.ts";
import { assignedInstrumentDisplayId, instrumentBaseId } from "../../../appState/instrumentDisplayId.ts";

/** The text that editors work on, and the instrument that plays it. */
export interface ActiveEditTarget {
  /** Empty when no track is selected. */
  readonly trackId: string;
  readonly clipId: string | null;
  readonly ravoscript: string;
  readonly version: EntityVersion;
  readonly presetId: string;
  readonly instrumentId: string;
}

export const DEFAULT_EDIT_INSTRUMENT = "Sine Wave";

export const EMPTY_EDIT_TARGET: ActiveEditTarget = Object.freeze({
  trackId: "",
  clipId: null,
  ravoscript: "",
  version: entityVersion(0),
  presetId: DEFAULT_EDIT_INSTRUMENT,
  instrumentId: instrumentBaseId(DEFAULT_EDIT_INSTRUMENT),
});

interface EditedEntities {
  readonly track: TrackRecord | undefined;
  readonly clip: ClipRecord | undefined;
  readonly hasClips: boolean;
}

type EditTargetView = Pick<AppView, "trackId" | "activeClipId" | "entities" | "lists">;

let latest: { readonly from: EditedEntities; readonly target: ActiveEditTarget } | null = null;

/** The same object for as long as the track, the clip and whether the track has clips are the same. */
export function selectActiveEditTarget({ trackId, activeClipId, entities, lists }: EditTargetView): ActiveEditTarget {
  const track = entities.tracks.get(trackId);
  const active = activeClipId ? entities.clips.get(activeClipId) : undefined;
  const clip = track && active?.trackId === track.id ? active : undefined;
  const hasClips = Boolean(lists.clipsByTrack.get(trackId)?.length);
  const known = latest?.from;
  if (latest && known?.track === track && known?.clip === clip && known?.hasClips === hasClips) return latest.target;
  const from = { track, clip, hasClips };
  latest = { from, target: editTargetOf(from) };
  return latest.target;
}

export const selectActiveEditTargetOfAppView = (): ActiveEditTarget => selectActiveEditTarget(getAppView());

function editTargetOf({ track, clip, hasClips }: EditedEntities): ActiveEditTarget {
  if (!track) return EMPTY_EDIT_TARGET;
  const presetId = assignedInstrumentDisplayId(track);
  // A track's own text is not the one to edit once its notes are in clips.
  const ownText = hasClips ? "" : track.ravoscript;
  return {
    trackId: track.id,
    clipId: clip?.id ?? null,
    ravoscript: clip ? (clip.ravoscript ?? "") : ownText,
    version: (clip ?? track).version ?? entityVersion(1),
    presetId,
    instrumentId: instrumentBaseId(presetId),
  };
}

import type { ProjectOperation } from "../operationForms.ts";
import { pickPresent } from "../recordFields/fieldTable.ts";
import { TRACK_CONTENT, TRACK_FIELDS } from "../recordFields/trackFields.ts";
import type { EngineProjectSnapshot, TrackRecord } from "../records.ts";
import { rewriteAutomationTargetTrackId } from "../trackDuplicate.ts";

const CREATED_FIELDS = TRACK_CONTENT.filter((field) => "create" in TRACK_FIELDS[field]);
const SET_LATER = TRACK_CONTENT.filter((field) => !("create" in TRACK_FIELDS[field]));

/** The operations that bring back a deleted track, without its clips and lanes. */
export function buildTrackCreateOps(track: TrackRecord): ProjectOperation[] {
  const { id, name, trackKind } = track;
  // Nothing is given by an empty name.
  const given = Object.entries(pickPresent(track, CREATED_FIELDS)).filter(
    ([, value]) => value !== null && value !== "",
  );
  // A new track takes a preset for its instrument when it is given no other.
  const instrument = track.presetId && !track.instrumentId ? { instrumentId: null } : {};
  const updates = { ...instrument, ...pickPresent(track, SET_LATER) };
  return [
    { type: "track.create", track: { id, name, ...(trackKind && { trackKind }), ...Object.fromEntries(given) } },
    ...(Object.keys(updates).length > 0 ? [{ type: "track.update", trackId: id, updates } as const] : []),
  ];
}

/**
 * The operations for a new track below another one, for clips that have no room there. It sounds like that one in `heard`,
 * with its automation, but neither records nor monitors: armed as well, it would record each take a second time.
 */
export function buildTrackBesideOps(
  track: TrackRecord,
  { id, name }: Pick<TrackRecord, "id" | "name">,
  heard: Pick<EngineProjectSnapshot, "tracks" | "automationLanes">,
): ProjectOperation[] {
  const sound = heard.tracks.find((each) => each.id === track.id) ?? track;
  const lanes = heard.automationLanes?.filter(({ trackId }) => trackId === track.id) ?? [];
  const orderIndex = (track.orderIndex ?? 0) + 1;
  return [
    ...buildTrackCreateOps({ ...sound, id, name, orderIndex, recordArmed: false, monitorEnabled: false }),
    ...lanes.map((lane): ProjectOperation => {
      const target = rewriteAutomationTargetTrackId(lane.target, track.id, id);
      return { type: "automation.lane.create", lane: { ...lane, id: crypto.randomUUID(), trackId: id, target } };
    }),
  ];
}

import type { ProjectOperation } from "../operationForms.ts";
import { pickPresent } from "../recordFields/fieldTable.ts";
import { TRACK_CONTENT, TRACK_FIELDS } from "../recordFields/trackFields.ts";
import type { TrackRecord } from "../records.ts";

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

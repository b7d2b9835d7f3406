import { pickDefined } from "@corvane/sound-catalog";
import type { ProjectOperation } from "../operationForms.ts";
import type { TrackRecord } from "../records.ts";

/** The operations that bring back a deleted track, without its clips and lanes. */
export function buildTrackCreateOps(track: TrackRecord): ProjectOperation[] {
  const { id, name, orderIndex, recordArmed, monitorEnabled, colorIndex, effects, instrumentSource } = track;
  const { volume, pan, muted, solo } = track;
  // A new track takes a preset for its instrument when it is given no other.
  const instrument = track.presetId && !track.instrumentId ? { instrumentId: null } : {};
  const updates = pickDefined({ ...instrument, volume, pan, muted, solo });
  const created = pickDefined({
    id,
    name,
    orderIndex,
    recordArmed,
    monitorEnabled,
    instrumentId: track.instrumentId || undefined,
    presetId: track.presetId || undefined,
    deviceKind: track.deviceKind || undefined,
    trackKind: track.trackKind || undefined,
    colorIndex,
    effects,
    instrumentSource,
    automationMode: track.automationMode,
  });
  return [
    { type: "track.create", track: created },
    ...(Object.keys(updates).length > 0 ? [{ type: "track.update", trackId: id, updates } as const] : []),
  ];
}

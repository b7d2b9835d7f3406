import type { TrackRecord } from "@corvane/project-ops";
import { inferDeviceKindFromAssignment, pickDefined } from "@corvane/sound-catalog";
import { instrumentBaseId, normalizeInstrumentDisplayId } from "../../../appState/instrumentDisplayId.ts";
import { proposalOf } from "./projectedClip.ts";

/** The store's record, with its instrument named in the one way in which the page knows it. */
export function projectTrackWithInstrument(projectId: string, record: TrackRecord, position?: number): TrackRecord {
  const assignedId = record.presetId || record.instrumentId;
  const presetId = normalizeInstrumentDisplayId(assignedId);
  const hasOnlyOwnSample = !assignedId && Boolean(record.instrumentSource?.samplerSample);
  const inferred = hasOnlyOwnSample ? "sampler" : inferDeviceKindFromAssignment({ presetId });
  const deviceKind = inferred === "sampler" ? (record.deviceKind ?? inferred) : inferred;
  return projectTrackRecord(projectId, { ...record, presetId, deviceKind }, position);
}

/** What the record leaves out, the track doesn't have; only its place, which old records lack, is then the given one. */
export function projectTrackRecord(projectId: string, record: TrackRecord, position?: number): TrackRecord {
  const presetId = normalizeInstrumentDisplayId(record.presetId || record.instrumentId);
  const playsOwnSample = !record.instrumentId && Boolean(record.instrumentSource?.samplerSample);
  const { instrumentId: _, ...rest } = pickDefined(record);
  return {
    ...pickDefined({ orderIndex: position }),
    ...rest,
    presetId,
    ...(!playsOwnSample && { instrumentId: instrumentBaseId(presetId) }),
    ravoscript: record.ravoscript ?? "",
    recordArmed: record.recordArmed ?? false,
    monitorEnabled: record.monitorEnabled ?? false,
    projectId: record.projectId ?? projectId,
    ...proposalOf(record),
  };
}

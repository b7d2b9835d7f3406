import type { TrackRecord } from "@corvane/project-ops";
import { inferDeviceKindFromAssignment, pickDefined } from "@corvane/sound-catalog";
import { instrumentBaseId, normalizeInstrumentDisplayId } from "../../../appState/instrumentDisplayId.ts";
import { previewFieldsOf, withPrevious } from "./previousFields.ts";

/** The store's record, with its instrument named in the one way in which the page knows it. */
export function projectTrackWithInstrument(
  projectId: string,
  record: TrackRecord,
  previous?: TrackRecord,
  position?: number,
): TrackRecord {
  const assignedId = record.presetId || record.instrumentId;
  const presetId = normalizeInstrumentDisplayId(assignedId);
  const hasOnlyOwnSample = !assignedId && Boolean(withPrevious(record, previous)("instrumentSource")?.samplerSample);
  const inferred = hasOnlyOwnSample ? "sampler" : inferDeviceKindFromAssignment({ presetId });
  const deviceKind = inferred === "sampler" ? (record.deviceKind ?? inferred) : inferred;
  return projectTrackRecord(projectId, { ...record, presetId, deviceKind }, previous, position);
}

/** What the record leaves out stays as it was. */
export function projectTrackRecord(
  projectId: string,
  record: TrackRecord,
  previous?: TrackRecord,
  position?: number,
): TrackRecord {
  const had = withPrevious(record, previous);
  const presetId = normalizeInstrumentDisplayId(
    record.presetId || record.instrumentId || previous?.presetId || previous?.instrumentId,
  );
  const playsOwnSample = !record.instrumentId && Boolean(had("instrumentSource")?.samplerSample);
  const orderIndex = [record.orderIndex, previous?.orderIndex, position].find((index) => typeof index === "number");
  const { instrumentId: _, ...rest } = { ...previous, ...pickDefined(record) };
  return {
    ...rest,
    presetId,
    ...(!playsOwnSample && { instrumentId: instrumentBaseId(presetId) }),
    ravoscript: record.ravoscript || previous?.ravoscript || "",
    ...(orderIndex !== undefined && { orderIndex }),
    recordArmed: had("recordArmed") ?? false,
    monitorEnabled: had("monitorEnabled") ?? false,
    projectId: had("projectId") ?? projectId,
    ...previewFieldsOf(had),
  };
}

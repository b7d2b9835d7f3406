/*
 * Compares what was shown before and after an adoption and sorts the differences by the part of
 * the sound that they touch. Tracks are first narrowed down by object identity, then compared by
 * value for instrument, params and effects, while tempo, meter and loop are compared directly.
 * Clip geometry and automation aren't worked out here but come from the adoption's summary.
 */
import { type TrackRecord, ZERO_WORKING_GENERATION } from "@corvane/project-ops";
import type { AppView } from "../../../appState/appView.ts";
import type { ProjectTransport } from "../../../appState/ports.ts";
import type { ProjectionChange, ProjectSession } from "../../../appState/projectView.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import { type ProjectAdoptionSummary, projectTrackIds } from "./adoptionSummary.ts";
import { isSameJson } from "./clipPlayback.ts";

/** What the page shows, and how the transport is set. */
export interface ShownProject {
  readonly view: AppView;
  readonly transport: ProjectTransport;
}

/** What of an adoption the sound has to follow. */
export function projectionChangeOf(
  session: ProjectSession,
  accepted: AcceptedWorkingState,
  { source, playableClipIds, trackListChanged, automationChanged }: ProjectAdoptionSummary,
  before: ShownProject,
  after: ShownProject,
): ProjectionChange {
  // Goes by the track list after the adoption, so a deleted track is in none of the lists below. A
  // record that was replaced by an equal one passes here and drops out in the comparison by value.
  const changedTracks = projectTrackIds(after.view, session.projectId).flatMap((id) => {
    const [old, now] = [before.view.entities.tracks.get(id), after.view.entities.tracks.get(id)];
    return now && old !== now ? [{ id, old, now }] : [];
  });
  // A new track has no old record and so is in all three lists. A changed effect puts its track
  // into both params and effects.
  const withOther = (keyOf: (track: TrackRecord) => unknown) =>
    changedTracks.filter(({ old, now }) => !old || !isSameJson(keyOf(old), keyOf(now))).map(({ id }) => id);
  // An intent gives no geometry, whatever clips it touched. A changed track list without playable
  // clips counts for the authoritative source only, and then clipIds is empty.
  const hasGeometry =
    source !== "intent" && (playableClipIds.length > 0 || (source === "authoritative" && trackListChanged));
  const [oldSettings, newSettings] = [before, after].map(({ view }) => view.activeCompositionSettings);
  return {
    stamp: { ...session, workingGeneration: accepted.workingGeneration ?? ZERO_WORKING_GENERATION },
    geometry: hasGeometry ? { clipIds: playableClipIds, trackListChanged } : null,
    instrument: withOther(({ presetId, instrumentId, deviceKind, instrumentSource }) => [
      presetId,
      instrumentId,
      deviceKind,
      instrumentSource ?? null,
    ]),
    params: withOther(({ volume, pan, muted, solo, effects }) => [volume, pan, muted, solo, effects ?? null]),
    effects: withOther(({ effects }) => effects ?? null),
    automation: automationChanged,
    transport: {
      tempo: oldSettings.tempo !== newSettings.tempo,
      meter: oldSettings.timeSignature !== newSettings.timeSignature,
      loop:
        before.transport.loopStart !== after.transport.loopStart ||
        before.transport.loopEnd !== after.transport.loopEnd ||
        before.transport.isLooping !== after.transport.isLooping,
    },
  };
}

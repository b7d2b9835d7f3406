/*
 * Answers a question about the project's tracks with a digest for each matching track, and adds
 * their clips when the request names tracks or beats. One snapshot is taken at the start, and the
 * digests and clip lists are all read from it. The helpers report what they can't give by pushing
 * onto one shared warnings array, which is sorted when the result is built. The budget of named
 * clips is shared too, so the project's track order decides whose clips are named first.
 */
import { inspectTracksInputSchema } from "@corvane/agent-contracts";
import {
  type AgentProjectSnapshot,
  countTrackAutomationLanes,
  faderPositionToDisplayDb,
  listProjectTrackIds,
  listTrackClipIds,
  listTrackClips,
  trackMixOf,
} from "@corvane/page/project/read";
import type { TrackRecord } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope, ToolWarning } from "../results/toolResultEnvelope.ts";
import { viewOf } from "../toolProjectState.ts";
import {
  adaptInspectToolRun,
  beginInspectTool,
  type InspectToolContext,
  incompleteProjectResult,
} from "./inspectCall.ts";
import { hasTrackList } from "./inspectProject.ts";
import { collectOmissions } from "./omissions.ts";

export const inspectTracksToolEntry = defineClientTool({
  tool: "inspect_tracks",
  run: adaptInspectToolRun(inspectTracksInputSchema, runInspectTracks),
  results: inspectToolResults,
});

export function runInspectTracks(
  { trackIds: wanted = [], startBeat, endBeat }: z.infer<typeof inspectTracksInputSchema>,
  context: InspectToolContext,
): ToolResultEnvelope {
  const { workingGeneration: projectRevision, envelopeBase } = beginInspectTool(context, "inspect.tracks");
  const snapshot = context.port.getSnapshot();
  if (!hasTrackList(snapshot)) return incompleteProjectResult(envelopeBase);

  const trackIds = listProjectTrackIds(viewOf(snapshot));
  // An unknown id doesn't fail the call: asked for a known and an unknown track, the answer holds
  // the first and a warning about the second.
  const warnings: ToolWarning[] = wanted
    .filter((id) => !trackIds.includes(id))
    .map((id) => ({ code: "ENTITY_NOT_FOUND", message: `Track not found: ${id}` }));
  const isPlaceGiven = startBeat !== undefined || endBeat !== undefined;
  // A missing bound leaves that side open: a startBeat of 16 alone asks for everything from beat
  // 16 on.
  const [from, to] = [startBeat ?? 0, endBeat ?? Number.POSITIVE_INFINITY];
  let left = MAX_NAMED_CLIPS;
  // Order is the track's place in the whole project, counted before tracks are dropped, so it can
  // have gaps in the answer.
  const tracks = trackIds.flatMap((id, order) => {
    if (wanted.length > 0 && !wanted.includes(id)) return [];
    if (wanted.length === 0 && !isPlaceGiven) return [trackDigest(snapshot, id, order, warnings)];
    const clips = clipsBetween(snapshot, id, from, to);
    // With beats given, a track without clips there is left out, even when it was asked for by id.
    // Without beats, a named empty track stays, with an empty list.
    if (isPlaceGiven && clips.length === 0) return [];
    // With 150 clips on the first track and 80 on the second, the first gets all its names and the
    // second 50, with a warning. Later tracks then get an empty list.
    const named = clips.slice(0, left);
    left -= named.length;
    if (named.length < clips.length) {
      const message = `Only ${named.length} of the ${clips.length} clips of this track are named: ask for fewer beats. ${id}`;
      warnings.push({ code: "RANGE_LIMITED", message });
    }
    return [{ ...trackDigest(snapshot, id, order, warnings), clips: named }];
  });
  return successToolResult({ projectRevision, tracks }, envelopeBase, { warnings: sortToolWarnings(warnings) });
}

const MAX_NAMED_CLIPS = 200;

/** A loop is cut to whole frames of its sound, so a copy behind it begins a hair before the bar that it stands for. */
const HAIR_BEATS = 0.01;

function clipsBetween(snapshot: AgentProjectSnapshot, trackId: string, from: number, to: number) {
  // For beats 4 to 8, a clip that ends at 4.005 or begins at 7.995 counts as a neighbour and is
  // left out.
  return listTrackClips(viewOf(snapshot), trackId)
    .filter(({ startBeat, lengthBeats }) => startBeat < to - HAIR_BEATS && startBeat + lengthBeats > from + HAIR_BEATS)
    .map(({ name, startBeat, lengthBeats, version }) => ({ clipName: name, startBeat, lengthBeats, version }));
}

function trackDigest(snapshot: AgentProjectSnapshot, trackId: string, order: number, warnings: ToolWarning[]) {
  // The cast holds because the ids come from the track list of this same snapshot.
  const track = snapshot.entities.tracks.get(trackId) as TrackRecord;
  const { name, trackKind = "midi", deviceKind, effects } = track;
  const { volume, pan, muted, solo } = trackMixOf(track);
  const missing = collectOmissions();
  if (!snapshot.armedTrackIds) {
    missing.omit(
      "recordMonitor.armed",
      "RECORD_MONITOR_UNAVAILABLE",
      "Armed track state is not available on the current project snapshot.",
      `Armed state is not available for track ${trackId}.`,
    );
  }
  warnings.push(...missing.warnings);
  // An empty string becomes undefined here, and an audio track's instrumentId is ignored. With
  // neither value left, the digest has no deviceDigest.
  const device = pickDefined({
    instrumentId: (trackKind !== "audio" && track.instrumentId) || undefined,
    deviceKind: deviceKind || undefined,
  });
  return {
    trackId,
    name,
    trackKind,
    order,
    mixer: { volume, volumeDb: faderPositionToDisplayDb(volume), pan, muted, solo },
    ...(snapshot.armedTrackIds && { recordMonitor: { armed: snapshot.armedTrackIds.includes(trackId) } }),
    clipCount: listTrackClipIds(viewOf(snapshot), trackId).length,
    ...(Object.keys(device).length > 0 && { deviceDigest: device }),
    effectDigest: { effectKeys: [...(effects?.insertOrder ?? [])] },
    automationDigest: { laneCount: countTrackAutomationLanes(viewOf(snapshot), trackId) },
    ...missing.fields(),
  };
}

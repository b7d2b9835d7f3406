/*
 * Works out how long an offline render must last, converting beats to seconds along the tempo map.
 */
import type { PlaybackEventLane, PlaybackPlan, PlaybackPlanEvent, PlaybackTempoMapSegment } from "@corvane/agent";

export const SHORTEST_RENDER_SECONDS = 0.5;

type TempoMap = readonly Pick<PlaybackTempoMapSegment, "startBeat" | "bpm">[];

/** As long as the composition, or as its last sound where that ends later. */
export function renderDurationSeconds(
  { tracks, tempoMap }: Pick<PlaybackPlan, "tracks" | "tempoMap">,
  compositionLengthBeats: number,
): number {
  let end = Math.max(SHORTEST_RENDER_SECONDS, tempoMapBeatsToSeconds(compositionLengthBeats, tempoMap));
  for (const lane of tracks.flatMap(({ eventLanes }) => eventLanes)) {
    for (const event of lane.events) end = Math.max(end, eventEndSeconds(event, lane, tempoMap));
  }
  return end;
}

function eventEndSeconds(event: PlaybackPlanEvent, lane: PlaybackEventLane, tempoMap: TempoMap): number {
  // A region is already placed in seconds, so the tempo map has no say here.
  if (event.kind === "audioRegion") return event.timelineStartSeconds + event.durationSeconds;
  // A lane at beat 8 with offset 2 plays its event of beat 3 at beat 9.
  const startBeat = lane.startBeat + event.startBeats - lane.contentOffsetBeats;
  return tempoMapBeatsToSeconds(startBeat + event.durationBeats, tempoMap);
}

export function tempoMapBeatsToSeconds(beats: number, tempoMap: TempoMap): number {
  const [first] = tempoMap;
  if (!first || beats <= first.startBeat) return (beats * 60) / (first?.bpm ?? 120);
  return tempoMap.reduce((seconds, { startBeat, bpm }, index) => {
    // With 120 bpm from beat 0 and 60 from beat 4, beat 6 gives 2 + 2 = 4 seconds. Segments that
    // start after the asked beat would count negative, hence the floor of 0.
    const end = Math.min(beats, tempoMap[index + 1]?.startBeat ?? beats);
    return seconds + (Math.max(0, end - startBeat) * 60) / bpm;
  }, 0);
}

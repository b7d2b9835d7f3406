/*
 * Brings a plan down to its event budget by dropping release samples only, the latest in the song
 * first. Attacks, synth notes and regions stay, so a plan can still be too large afterwards. The
 * tracks passed in are not changed: they come back as they are, or as copies with fewer events.
 */
import {
  PLAYBACK_PLAN_MAX_TOTAL_EVENTS,
  type PlaybackPlanEvent,
  type PlaybackPlanTrack,
  type PlaybackSamplerEvent,
} from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { clipToTimelineBeat, midiClipWindow } from "@corvane/page/project/read";
import { countEvents } from "./planLimits.ts";

/** A song with too many sounds does without those of keys that go up, from its end on. */
export function shedReleaseEvents(
  tracks: readonly PlaybackPlanTrack[],
  budget = PLAYBACK_PLAN_MAX_TOTAL_EVENTS,
): { readonly tracks: readonly PlaybackPlanTrack[]; readonly shedReleaseEventCount: number } {
  const excess = tracks.reduce((sum, { eventLanes }) => sum + countEvents(eventLanes), 0) - budget;
  if (excess <= 0) return { tracks, shedReleaseEventCount: 0 };
  const candidates = tracks.flatMap(({ eventLanes }, position) =>
    eventLanes.flatMap((lane) => {
      // Events start relative to their clip's content, so beats of different clips compare only
      // once they are on the timeline.
      const window = midiClipWindow(lane);
      return lane.events.filter(isRelease).map((event) => ({
        event,
        position,
        beat: clipToTimelineBeat(window, event.startBeats),
      }));
    }),
  );
  // Ties go to the later track, then to the greater event id, which keeps the choice the same from
  // build to build. With a budget of 100 and 103 events, the first three go. The set holds the
  // event objects themselves, so the filter below must see the same ones.
  const shed = new Set<PlaybackPlanEvent>(
    candidates
      .sort(
        (one, other) =>
          other.beat - one.beat || other.position - one.position || (other.event.eventId < one.event.eventId ? -1 : 1),
      )
      .slice(0, excess)
      .map(({ event }) => event),
  );
  if (shed.size === 0) return { tracks, shedReleaseEventCount: 0 };
  pageLogger.warn(
    `[buildPlaybackPlanFromProject] Dropped ${shed.size} of ${candidates.length} release samples, the latest in the ` +
      `arrangement, to fit the ${budget}-event plan budget`,
  );
  return {
    shedReleaseEventCount: shed.size,
    tracks: tracks.map((track) => ({
      ...track,
      eventLanes: track.eventLanes.map((lane) => ({
        ...lane,
        events: lane.events.filter((event) => !shed.has(event)),
      })),
    })),
  };
}

const isRelease = (event: PlaybackPlanEvent): event is PlaybackSamplerEvent =>
  event.kind === "sampler" && event.releaseOf !== undefined;

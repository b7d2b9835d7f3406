import type { PlaybackAudioRegionEvent } from "@corvane/agent/audioEngine";
import { softEdgeFrames } from "../dsp/softEdge.ts";

/** The fade at the beginning or the end of a region. */
export interface RegionEdge {
  readonly frames: number;
  /**
   * "straight" for fades, and for a crossfade between two regions that play the same sound; "power", at constant power,
   * for a crossfade between different sounds; "soft" for the few milliseconds that prevent a click.
   */
  readonly shape: "straight" | "power" | "soft";
}

/** A region as a track plays it, in frames of the output from the start of the timeline. */
export interface AudioRegion {
  readonly event: PlaybackAudioRegionEvent;
  readonly startFrame: number;
  readonly endFrame: number;
  /** The second of the recording that falls on the start of the timeline. The recording may not reach that far. */
  readonly sourceSeconds: number;
  /** True where the recording simply goes on from the region before. */
  readonly goesOn: boolean;
  /** The gain from which it comes in: that of the region before when it goes on, else 0. */
  readonly gainBefore: number;
  readonly fadeIn: RegionEdge;
  readonly fadeOut: RegionEdge;
}

/** How two regions meet that have no gap between them. */
interface Join {
  /** 0 when the one begins where the other ends. */
  crossfadeSeconds: number;
  /** Both play the same place of one recording at the same time. */
  isSameSound: boolean;
  /** The recording is heard as if it had never been cut. */
  goesOn: boolean;
}

/** Times that differ by less than this count as the same. */
const SAME_SECONDS = 1e-6;
/**
 * Clips begin and end on whole frames of their recording, so the halves of one that was cut in two may be a frame or
 * two apart. Nobody cuts out so little on purpose.
 */
const SAME_SOUND_SECONDS = 2e-4;

/** Puts a track's regions in their places, so that each goes over into the next without a gap, a click or a bump. */
export function placeAudioRegions(events: readonly PlaybackAudioRegionEvent[], sampleRate: number): AudioRegion[] {
  const inOrder = events.toSorted((a, b) => a.timelineStartSeconds - b.timelineStartSeconds);
  const joins = inOrder.map((event, index) => joinOf(event, inOrder[index + 1]));
  const regions: AudioRegion[] = [];
  for (const [index, event] of inOrder.entries()) {
    const before = joins[index - 1];
    const after = joins[index];
    const gainBefore = before?.goesOn ? inOrder[index - 1].gain : 0;
    regions.push({
      event,
      startFrame: Math.round(event.timelineStartSeconds * sampleRate),
      // Counted from the next region's start, since rounding both could leave a frame between them.
      endFrame: after
        ? Math.round(inOrder[index + 1].timelineStartSeconds * sampleRate) +
          Math.round(after.crossfadeSeconds * sampleRate)
        : Math.round((event.timelineStartSeconds + event.durationSeconds) * sampleRate),
      sourceSeconds: before?.isSameSound ? regions[index - 1].sourceSeconds : sourceSecondsOf(event),
      goesOn: before?.goesOn ?? false,
      gainBefore,
      fadeIn: edgeOf(event.crossfadeInSeconds, event.fadeInSeconds, before, sampleRate) ?? {
        frames: (before?.goesOn ? gainBefore !== event.gain : event.allowDeclickIn) ? softEdgeFrames(sampleRate) : 0,
        shape: "soft",
      },
      fadeOut: edgeOf(event.crossfadeOutSeconds, event.fadeOutSeconds, after, sampleRate) ?? {
        frames: event.allowDeclickOut && !after?.goesOn ? softEdgeFrames(sampleRate) : 0,
        shape: "soft",
      },
    });
  }
  return regions;
}

function joinOf(event: PlaybackAudioRegionEvent, next: PlaybackAudioRegionEvent | undefined): Join | undefined {
  if (!next) return;
  const isCrossfade = event.crossfadeOutSeconds > SAME_SECONDS && next.crossfadeInSeconds > SAME_SECONDS;
  const crossfadeSeconds = isCrossfade ? next.crossfadeInSeconds : 0;
  const overlap = event.timelineStartSeconds + event.durationSeconds - next.timelineStartSeconds;
  if (Math.abs(overlap - crossfadeSeconds) > (isCrossfade ? SAME_SOUND_SECONDS : SAME_SECONDS)) return;
  const isSameSound =
    event.bufferId === next.bufferId &&
    event.reverse === next.reverse &&
    Math.abs(sourceSecondsOf(event) - sourceSecondsOf(next)) < SAME_SOUND_SECONDS;
  const isFaded = event.fadeOutSeconds > SAME_SECONDS || next.fadeInSeconds > SAME_SECONDS;
  return { crossfadeSeconds, isSameSound, goesOn: isSameSound && !isCrossfade && !isFaded };
}

function sourceSecondsOf(event: PlaybackAudioRegionEvent): number {
  return event.reverse
    ? event.sourceStartSeconds + event.durationSeconds + event.timelineStartSeconds
    : event.sourceStartSeconds - event.timelineStartSeconds;
}

/**
 * A region's fade at one of its ends, in frames: the crossfade if there is one, else its own fade. Undefined without
 * either.
 */
function edgeOf(
  crossfadeSeconds: number,
  fadeSeconds: number,
  join: Join | undefined,
  sampleRate: number,
): RegionEdge | undefined {
  if (crossfadeSeconds > SAME_SECONDS) {
    return { frames: Math.round(crossfadeSeconds * sampleRate), shape: join?.isSameSound ? "straight" : "power" };
  }
  if (fadeSeconds > SAME_SECONDS) return { frames: Math.round(fadeSeconds * sampleRate), shape: "straight" };
}

/*
 * Fixes what an inspection will measure before anything slow begins: the named target is turned
 * into ids, the project into a playback snapshot without solo, and the wanted beats into a checked
 * range in beats and seconds. The steps depend on each other, since the range is worked out from
 * the snapshot and, for a clip, from the clip that was just found to be measurable. What can't be
 * measured ends in an AudioAnalysisPortError, so the later steps can look up the target's track
 * without checking again.
 */
import type { SidecarOfflineAnalysisTarget } from "@corvane/agent";
import {
  type AudioEvidenceBeatRange,
  type InspectAudioInput,
  validateAudioEvidenceBeatRange,
} from "@corvane/agent-contracts";
import { resolveMeter } from "@corvane/midi-shared";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { AudioAnalysisPortError } from "@corvane/playback/host";
import {
  buildPlaybackProjectSnapshot,
  type PlaybackClipRecord,
  type PlaybackProjectSnapshot,
} from "@corvane/playback/plans";
import { resolveClipByName, resolveTrackByName } from "@corvane/project-ops";
import { buildToolProjectState } from "../../toolProjectState.ts";

/** What is measured, of the project as it was when the call began. */
export interface CapturedAudio {
  readonly project: PlaybackProjectSnapshot;
  /** With the project's own ids. */
  readonly target: SidecarOfflineAnalysisTarget;
  readonly range: AudioEvidenceBeatRange;
  /** Of a mix: the tracks that the user was listening to alone. */
  readonly soloedTrackNames: readonly string[];
}

type ProjectTarget = Exclude<InspectAudioInput["target"], { kind: "attachment" }>;
type BeatSpan = Pick<AudioEvidenceBeatRange, "startBeat" | "endBeat">;

export function captureAudioTarget(
  snapshot: AgentProjectSnapshot,
  wanted: ProjectTarget,
  span?: BeatSpan,
): CapturedAudio {
  const target = resolveTarget(snapshot, wanted);
  const heard = buildPlaybackProjectSnapshot(snapshot);
  // Read from the snapshot before solo is cleared, as the names would be lost afterwards. A track
  // or clip target gets an empty list.
  const soloedTrackNames =
    target.kind === "mix"
      ? heard.trackIds.flatMap((id) => (heard.tracksById[id]!.solo ? heard.tracksById[id]!.name : []))
      : [];
  const project = withoutSolo(heard);
  // The ids come from the tool state but the render uses the playback snapshot, so the track must
  // be in both. Later lookups of the target's track assert that it exists and rely on this check.
  if (target.kind !== "mix" && !project.tracksById[target.trackId]) {
    throw targetNotFound("The selected audio target is not present in the captured project.");
  }
  if (target.kind === "clip") requireRegisteredClip(project, target);
  const range = resolveRange(project, target, span);
  return { project, target, range, soloedTrackNames };
}

const targetNotFound = (message: string) => new AudioAnalysisPortError("AUDIO_TARGET_NOT_FOUND", message);

function resolveTarget(snapshot: AgentProjectSnapshot, wanted: ProjectTarget): SidecarOfflineAnalysisTarget {
  // A mix needs no lookup, so the tool state isn't built for it.
  if (wanted.kind === "mix") return { kind: "mix" };
  const { tracks, clips } = buildToolProjectState(snapshot);
  if (wanted.kind === "track") {
    const track = resolveTrackByName(tracks, wanted.trackName);
    if (track.ok) return { kind: "track", trackId: track.entity.id };
  } else {
    const clip = resolveClipByName(tracks, clips, wanted);
    if (clip.ok) return { kind: "clip", trackId: clip.entity.trackId, clipId: clip.entity.id };
  }
  throw targetNotFound("The selected audio target was not found.");
}

/**
 * Only soloed tracks are copied and the others are shared with the input, which itself stays
 * unchanged.
 */
const withoutSolo = (project: PlaybackProjectSnapshot): PlaybackProjectSnapshot => ({
  ...project,
  tracksById: Object.fromEntries(
    Object.entries(project.tracksById).map(([id, track]) => [id, track.solo ? { ...track, solo: false } : track]),
  ),
});

export const clipOf = (
  project: PlaybackProjectSnapshot,
  target: SidecarOfflineAnalysisTarget,
): PlaybackClipRecord | undefined =>
  target.kind === "clip"
    ? project.clipsByTrack[target.trackId]?.find(({ clipId }) => clipId === target.clipId)
    : undefined;

/** Other clips have no sound of their own that could be measured. */
function requireRegisteredClip(
  project: PlaybackProjectSnapshot,
  target: Extract<SidecarOfflineAnalysisTarget, { kind: "clip" }>,
): void {
  const clip = clipOf(project, target);
  if (!clip) throw targetNotFound("The selected audio clip is not present in the captured project.");
  const { asset, assetRegion: region } = clip;
  // A clip without a region passes here. One with a region must agree with the asset on both id
  // and content hash, or the measurement could be of another sound.
  const isSameSound = !region || (region.assetId === asset?.assetId && region.contentHash === asset.contentHash);
  if (!project.tracksById[target.trackId]!.isAudioTrack || !asset || !isSameSound) {
    throw targetNotFound(
      "The selected clip is not a registered audio clip in the captured project. Measure its track over the clip's beats instead.",
    );
  }
}

function resolveRange(
  project: PlaybackProjectSnapshot,
  target: SidecarOfflineAnalysisTarget,
  span: BeatSpan | undefined,
): AudioEvidenceBeatRange {
  // A span that was asked for replaces the default as a whole; the two are never mixed.
  const { startBeat, endBeat } = span ?? defaultSpan(project, target);
  const range = {
    startBeat,
    endBeat,
    // In this order: a range that ends at exactly the latest second would otherwise come out later.
    startSeconds: (startBeat * 60) / project.tempoBpm,
    endSeconds: (endBeat * 60) / project.tempoBpm,
  };
  const checked = validateAudioEvidenceBeatRange(range);
  if (!checked.ok) throw new AudioAnalysisPortError(checked.error.code, checked.error.message);
  // The furthest of three ends is the limit, so a loop or a clip that runs past the composition's
  // length can still be measured.
  if (endBeat > Math.max(compositionBeats(project), project.loopEndBeat, lastBarEnd(project))) {
    throw new AudioAnalysisPortError(
      "AUDIO_RANGE_INVALID",
      "Audio evidence range exceeds the captured project extent.",
    );
  }
  return range;
}

/**
 * Gives a clip of no length a range that isn't empty: one on beat 8 is measured from 8 to
 * 8.0078125.
 */
const SHORTEST_CLIP_BEATS = 1 / 128;

function defaultSpan(project: PlaybackProjectSnapshot, target: SidecarOfflineAnalysisTarget): BeatSpan {
  const clip = clipOf(project, target);
  // The loop doesn't matter to a clip, whose own bounds come first. It applies only to a track or
  // a mix.
  if (clip) {
    return { startBeat: clip.startBeat, endBeat: clip.startBeat + Math.max(SHORTEST_CLIP_BEATS, clip.lengthBeats) };
  }
  const { loopEnabled, loopStartBeat, loopEndBeat } = project;
  if (loopEnabled && loopEndBeat > loopStartBeat) return { startBeat: loopStartBeat, endBeat: loopEndBeat };
  // With no clips, or none that ends after beat 0, the last end is 0 and the composition's length
  // is taken instead.
  return { startBeat: 0, endBeat: lastClipEnd(project) || compositionBeats(project) };
}

const compositionBeats = ({ compositionLengthBars, timeSignature }: PlaybackProjectSnapshot): number =>
  compositionLengthBars * resolveMeter(timeSignature).absoluteUnitsPerBar;

/**
 * Looks at the clips of all tracks, also when a single track is the target, and starts from 0 so
 * that an empty project gives 0.
 */
const lastClipEnd = ({ clipsByTrack }: PlaybackProjectSnapshot): number =>
  Object.values(clipsByTrack)
    .flat()
    .reduce((end, { startBeat, lengthBeats }) => Math.max(end, startBeat + lengthBeats), 0);

/** Whole bars are asked for, and a recording ends within one. */
function lastBarEnd(project: PlaybackProjectSnapshot): number {
  const { absoluteUnitsPerBar } = resolveMeter(project.timeSignature);
  // With 4 beats to a bar, a last clip that ends at beat 17.5 gives ceil(4.375) * 4 = 20. An end
  // exactly on a bar line, such as 16, stays where it is.
  return Math.ceil(lastClipEnd(project) / absoluteUnitsPerBar) * absoluteUnitsPerBar;
}

/*
 * Measures a clip's recording by letting the audio host render it with nothing else in the song.
 * The clip is cut into parts, and each becomes the sole clip of a copied project state, from which
 * a snapshot, a render request and a lease on the host's samples are made in turn. The parts are
 * measured one after another and the highest peak wins. Cancellation is looked for between these
 * steps, and the lease is given back whatever happens.
 */
import { type PlaybackEventLane, type PlaybackPlan, sanitizePlanId } from "@corvane/agent";
import { AUDIO_EVIDENCE_MAX_RANGE_SECONDS } from "@corvane/agent-contracts";
import { type ClipRecord, cloneAudioStateWithoutCrossfade } from "@corvane/project-ops";
import { AudioAnalysisPortError } from "../../host/analysis/audioAnalysisPortError.ts";
import type { DesktopAudioAnalysisPort } from "../../host/analysis/desktopAudioAnalysisPort.ts";
import { buildPlaybackProjectSnapshot, type PlaybackProjectState } from "../project/buildPlaybackProjectSnapshot.ts";
import { readSharedMultiTrackPlayer } from "../sharedMultiTrackPlayer.ts";
import { buildAnalysisRenderRequest } from "./buildAnalysisRenderRequest.ts";
import type { IsCurrent } from "./captureAnalysisResources.ts";
import { leaseAnalysisResources } from "./leaseAnalysisResources.ts";

/** The highest sample of what a clip plays of its recording, in dBFS, without the clip's own gain; null for silence. */
export async function analyzeSelectedSourcePeak(
  state: PlaybackProjectState,
  clip: ClipRecord,
  audioAnalysisPort: Pick<DesktopAudioAnalysisPort, "analyze">,
  isCurrent: IsCurrent = () => true,
): Promise<number | null> {
  let peakDb: number | null = null;
  for (const part of sourceParts(clip)) {
    const partPeakDb = await analyzePeak(withClipAlone(state, part), part, audioAnalysisPort, isCurrent);
    // A silent part changes nothing. The fallback to the part's own peak matters because Math.max
    // takes null for 0: a first part at -9 would come out as 0 dBFS.
    if (partPeakDb !== null) peakDb = Math.max(partPeakDb, peakDb ?? partPeakDb);
  }
  return peakDb;
}

async function analyzePeak(
  state: PlaybackProjectState,
  clip: ClipRecord,
  audioAnalysisPort: Pick<DesktopAudioAnalysisPort, "analyze">,
  isCurrent: IsCurrent,
): Promise<number | null> {
  // Called again after each wait, since the task may have been canceled meanwhile; a result that
  // comes too late is thrown away.
  const assertCurrent = () => {
    if (!isCurrent()) throw new AudioAnalysisPortError("AUDIO_ANALYSIS_CANCELED", "Peak Normalize was canceled.");
  };
  assertCurrent();
  const project = buildPlaybackProjectSnapshot(state);
  // The state holds this one clip, so the first of its track is the one to measure.
  const region = project.clipsByTrack[clip.trackId]?.[0]?.assetRegion;
  if (!region) throw targetNotFound("Peak Normalize requires a registered editable audio clip.");
  const player = readSharedMultiTrackPlayer();
  if (!player) {
    const message = "Peak Normalize requires the initialized project audio engine.";
    // Can be tried again, as the player may exist by then.
    throw new AudioAnalysisPortError("AUDIO_ANALYSIS_FAILED", message, { retryable: true });
  }
  const request = await buildAnalysisRenderRequest({ project, player, isCurrent });
  assertCurrent();

  const { playbackPlan, release } = await leaseAnalysisResources(request, isCurrent);
  // The lease is open from here on, so even the first check for cancellation must be inside the
  // try.
  try {
    assertCurrent();
    const { config, setupBatch } = request;
    const target = { kind: "clip", trackId: clip.trackId, clipId: sanitizePlanId(clip.id, "clip") } as const;
    // The part begins at beat 0, so its range runs from 0 to its own length: 96,000 frames at
    // 48,000 a second give 2 seconds.
    const rangeEndSeconds = (region.sourceEndFrame - region.sourceStartFrame) / region.sampleRate;
    const result = await audioAnalysisPort.analyze(
      { config, setupBatch, playbackPlan: withHardEdges(playbackPlan), target, rangeStartSeconds: 0, rangeEndSeconds },
      { isCurrent },
    );
    assertCurrent();
    if (result.kind === "clip") return result.content.level.samplePeak.value;
    throw new AudioAnalysisPortError("AUDIO_RESULT_INVALID", "Peak Normalize analysis returned the wrong target kind.");
  } finally {
    await release();
  }
}

const targetNotFound = (message: string) => new AudioAnalysisPortError("AUDIO_TARGET_NOT_FOUND", message);

/**
 * What the clip plays, in parts that the host measures at once. Each is at the song's start, for the host renders all that
 * comes before a range, and measures nothing late in a long song.
 */
function sourceParts(clip: ClipRecord): readonly ClipRecord[] {
  const audioState = cloneAudioStateWithoutCrossfade(clip.audioState);
  if (!audioState) throw targetNotFound("Peak Normalize requires an editable audio clip.");
  const { sourceStartSeconds, sourceDurationSeconds } = audioState;
  // Rounded up and then divided evenly, so no part exceeds the limit. Were it 30 seconds, a clip
  // of 70 would give three parts of about 23.3. A length of zero gives no parts, and the peak
  // stays null.
  const count = Math.ceil(sourceDurationSeconds / AUDIO_EVIDENCE_MAX_RANGE_SECONDS);
  const partSeconds = sourceDurationSeconds / count;
  // Each part keeps the clip's id, which is no clash because only one is in the state at a time.
  // Gain and fades are set to nothing, or they would change the level that is measured.
  return Array.from({ length: count }, (_, index) => ({
    ...clip,
    startBeat: 0,
    audioState: {
      ...audioState,
      sourceStartSeconds: sourceStartSeconds + index * partSeconds,
      sourceDurationSeconds: partSeconds,
      gainDb: 0,
      fadeInSeconds: 0,
      fadeOutSeconds: 0,
    },
  }));
}

/**
 * Both the clips and the track's list of them are replaced, so that they agree. The maps are new,
 * and the caller's state stays as it was.
 */
const withClipAlone = (state: PlaybackProjectState, clip: ClipRecord): PlaybackProjectState =>
  ({
    ...state,
    entities: { ...state.entities, clips: new Map([[clip.id, clip]]) },
    lists: { ...state.lists, clipsByTrack: new Map([[clip.trackId, [clip.id]]]) },
  }) as PlaybackProjectState;

/** What the host softens at a clip's ends may be its loudest part. */
const withHardEdges = (plan: PlaybackPlan): PlaybackPlan => ({
  ...plan,
  tracks: plan.tracks.map((track) => ({ ...track, eventLanes: track.eventLanes.map(withoutDeclick) })),
});

/**
 * The flags belong to audio regions; events of other kinds pass through unchanged.
 */
const withoutDeclick = (lane: PlaybackEventLane): PlaybackEventLane => ({
  ...lane,
  events: lane.events.map((event) =>
    event.kind === "audioRegion" ? { ...event, allowDeclickIn: false, allowDeclickOut: false } : event,
  ),
});

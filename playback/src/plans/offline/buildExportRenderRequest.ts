/*
 * Turns a project into one request that an engine can render without the page's live playback. The
 * input becomes a snapshot, from which the notes and the routings of the tracks are derived. Then
 * the samplers that are heard get loaded, their samples are captured into an ExportSampleSpace,
 * and the plan is built on the captured buffers. The order matters: capturing needs loaded
 * samplers, the duration is read off the finished plan, and the registrations are complete once
 * the capture is over. Errors about samples are reworded on the way out to name the track.
 */
import {
  type AudioEngineCommandBatch,
  type AudioEngineConfig,
  countPlaybackPlanEvents,
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  type PlaybackPlan,
  type SidecarOfflineTailPolicy,
} from "@corvane/agent";
import { barsToBeats } from "@corvane/midi-shared";
import { instrumentBaseId } from "@corvane/page/appState";
import { selectNotesByTrack } from "@corvane/page/project/read";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import type { ResolveSamplePath } from "../../sampler/hostSamples/hostSamples.ts";
import type { SampleRegistration } from "../../sampler/hostSamples/sampleRegistration.ts";
import { buildPlaybackPlanFromProject, playbackPlanRevisionId } from "../build/buildPlaybackPlanFromProject.ts";
import { type EngineTrackRouting, type RoutingBuilder, routingRequestOf } from "../build/planRouting.ts";
import { PlaybackPlanSamplerBufferError } from "../build/playbackPlanSamplerBufferError.ts";
import { collectNotesByTrack } from "../notes/collectNotesByTrack.ts";
import { isPlaybackProjectSnapshot, type PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { buildPlaybackProjectSnapshot, type PlaybackProjectState } from "../project/buildPlaybackProjectSnapshot.ts";
import { type PlaybackStateOwners, readPlaybackStateOwners } from "../project/playbackStateOwners.ts";
import { snapshotInstrumentSourcesByTrack } from "../project/trackProjections.ts";
import {
  isInstrumentMissing,
  missingInstrumentStatus,
  waitWhileInstrumentInstalling,
} from "../samples/missingInstruments.ts";
import { readSharedMultiTrackPlayer, type SharedMultiTrackPlayer } from "../sharedMultiTrackPlayer.ts";
import { assertExportFits, DEFAULT_EXPORT_TAIL } from "./assertExportFits.ts";
import { captureExportResources, instrumentMissingError } from "./captureExportResources.ts";
import { ExportRoutingBuilder } from "./exportRoutingBuilder.ts";
import { ExportSampleSpace } from "./exportSampleSpace.ts";
import { heardSamplers } from "./listMissingInstruments.ts";
import { buildOfflineSetupBatch } from "./offlineSetupBatch.ts";
import { renderDurationSeconds, SHORTEST_RENDER_SECONDS, tempoMapBeatsToSeconds } from "./renderDuration.ts";

type ExportPlayer = Pick<SharedMultiTrackPlayer, "prepareTrack" | "getTrackState">;

export interface ExportRenderOptions {
  readonly player?: ExportPlayer | null;
  readonly sampleRate?: number;
  /**
   * Makes the routings for the capture and is handed to the plan as well, so that both work with
   * the same numbers for the tracks.
   */
  readonly bridge?: RoutingBuilder;
  readonly owners?: PlaybackStateOwners;
  /** What tracks without clips play. */
  readonly notesByTrackFallback?: NotesByTrack;
  /**
   * Takes the place of the project's own length, as masterVolumeDb does for its volume.
   */
  readonly compositionLengthBars?: number;
  readonly masterVolumeDb?: number;
  readonly resolveSamplePath?: ResolveSamplePath;
  readonly tailPolicy?: SidecarOfflineTailPolicy;
  readonly masterOutputLimiter?: boolean;
}

/** All that it takes to render the song, or a stem of it, without the live engine. */
export interface ExportRenderRequest {
  readonly config: AudioEngineConfig;
  readonly playbackPlan: PlaybackPlan;
  readonly setupBatch: AudioEngineCommandBatch;
  readonly sampleRegistrations: SampleRegistration[];
  /** The song's length. The tail, in which effects and releases ring out, comes on top. */
  readonly durationSeconds: number;
  readonly tailPolicy: SidecarOfflineTailPolicy;
  readonly diagnostics: ExportRenderDiagnostics;
}

/**
 * Counts taken from the plan, not measured while it renders: the first three are the same number
 * of events, and the skipped notes and errors are zero.
 */
interface ExportRenderDiagnostics {
  readonly payloadNotes: number;
  readonly scheduledAttacks: number;
  readonly firedAttacks: number;
  readonly skippedNotes: number;
  readonly triggerErrors: number;
  readonly sampleRegistrations: number;
}

export async function buildExportRenderRequest(
  input: PlaybackProjectState | PlaybackProjectSnapshot,
  options: ExportRenderOptions = {},
): Promise<ExportRenderRequest> {
  // Null falls back to the shared player just as a missing option does.
  const player = options.player ?? readSharedMultiTrackPlayer();
  if (!player) throw new Error("Playback plan export requires an initialized MultiTrackPlayer");
  const {
    sampleRate = DEFAULT_EXPORT_AUDIO_SETTINGS.sampleRate,
    bridge = new ExportRoutingBuilder(),
    tailPolicy = DEFAULT_EXPORT_TAIL,
    masterOutputLimiter = true,
  } = options;
  // A snapshot is used as it stands, so the owners matter for a live state alone.
  const project = isPlaybackProjectSnapshot(input)
    ? input
    : buildPlaybackProjectSnapshot(input, readPlaybackStateOwners(options.owners));
  // The caller's fallback goes first. When neither it nor the input has any, undefined makes
  // collectNotesByTrack use its empty default.
  const notesByTrack = collectNotesByTrack(project, options.notesByTrackFallback ?? writtenNotes(input));
  const routings = bridge.buildRoutings(routingRequestOf(project, project.trackIds, player));
  // Must be done before the capture, which throws for a track with notes whose sampler isn't
  // loaded.
  await prepareExportSamplerTracks(project, routings, notesByTrack, player);

  // Starts empty and is filled by the capture below. The plan refers to its buffers by number, so
  // the request has to carry the registrations of this same space.
  const space = new ExportSampleSpace(project.projectId, options.resolveSamplePath);
  // The collected notes go to the capture and to the plan alike. If the two saw different notes,
  // the plan could ask for samples that were not captured.
  const { plan: playbackPlan } = await captureExportResources({ project, notesByTrack, routings, player, space })
    .then((capturedAnalysisResources) =>
      buildPlaybackPlanFromProject({
        project,
        player,
        sampleRate,
        routingBuilder: bridge,
        notesByTrackFallback: notesByTrack,
        revisionId: `${playbackPlanRevisionId(project)}-export`,
        capturedAnalysisResources,
      }),
    )
    .catch(async (error) => {
      // Covers the capture as well as the building of the plan. Other errors, such as that of a
      // synthesizer's missing sample, already name their track and pass through.
      throw error instanceof PlaybackPlanSamplerBufferError ? await unreadyTrackError(project, routings, error) : error;
    });

  const bars = options.compositionLengthBars ?? project.compositionLengthBars;
  const songBeats = barsToBeats(bars, project.timeSignature);
  const durationSeconds = renderDurationSeconds(playbackPlan, songBeats);
  // The length by bars and tempo alone, apart from the plan's events: 16 beats at 120 bpm are 8
  // seconds. It travels in the tail policy, next to a duration that may be longer.
  const songSeconds = Math.max(SHORTEST_RENDER_SECONDS, tempoMapBeatsToSeconds(songBeats, playbackPlan.tempoMap));
  // Can't come earlier, since the duration depends on the plan. A caller who knows the song's
  // seconds can ask assertSongFits before all this work.
  assertExportFits({ durationSeconds, sampleRate, channels: 2, tailPolicy });
  const sampleRegistrations = space.sampleRegistrations();
  const events = countPlaybackPlanEvents(playbackPlan);
  return {
    config: buildAudioEngineConfig(sampleRate),
    playbackPlan,
    setupBatch: buildOfflineSetupBatch({
      masterVolumeDb: options.masterVolumeDb ?? project.masterVolumeDb,
      masterOutputLimiter,
      playbackPlan,
      instrumentSourceByTrack: snapshotInstrumentSourcesByTrack(project),
    }),
    sampleRegistrations,
    durationSeconds,
    // The duration counts a cymbal whole, also where it has been faded out.
    tailPolicy: { ...tailPolicy, songSeconds },
    diagnostics: {
      payloadNotes: events,
      scheduledAttacks: events,
      firedAttacks: events,
      skippedNotes: 0,
      triggerErrors: 0,
      sampleRegistrations: sampleRegistrations.length,
    },
  };
}

/**
 * Chooses among three messages: the instrument isn't on this computer, it is there but didn't
 * load, or it loaded and has no sample for a note. The first is asked before the others, because a
 * sampler still in memory would make a removed instrument look like one with a gap.
 */
async function unreadyTrackError(
  project: PlaybackProjectSnapshot,
  routings: readonly EngineTrackRouting[],
  cause: PlaybackPlanSamplerBufferError,
): Promise<Error> {
  // The page still holds an instrument that was removed while a track used it.
  const routing = routings.find(({ trackId }) => trackId === cause.trackId);
  if (routing && isInstrumentMissing(routing.presetId)) return instrumentMissingError(project, routing);
  // The id stands in for the name of a track that the snapshot doesn't know.
  const name = project.tracksById[cause.trackId]?.name ?? cause.trackId;
  // The export has waited until it was loaded.
  const hasFailed = cause.reason === "sampler_node_missing" || cause.reason === "instrument_not_loaded";
  const reason = hasFailed
    ? "its instrument couldn't be loaded. Make sure that your disk has room, then try again."
    : "its instrument lacks the sample for one of the notes.";
  return new Error(`“${name}” can't be exported: ${reason}`, { cause });
}

/** The notes of the open project, also of tracks without clips. A snapshot holds only those of its clips. */
const writtenNotes = (input: PlaybackProjectState | PlaybackProjectSnapshot): NotesByTrack | undefined =>
  isPlaybackProjectSnapshot(input) || !("audioGeneration" in input) ? undefined : selectNotesByTrack(input);

/** Loads the samplers one after the other. */
async function prepareExportSamplerTracks(
  project: PlaybackProjectSnapshot,
  routings: readonly EngineTrackRouting[],
  notesByTrack: NotesByTrack,
  player: ExportPlayer,
): Promise<void> {
  // Silent tracks are left out, so neither their downloads nor their failures hold the export up.
  const heard = heardSamplers(routings, notesByTrack);
  // All running installations are awaited before the first sampler is loaded. The status is read
  // afterwards, in the next loop, where a failed download shows as missing.
  for (const { presetId } of heard) await waitWhileInstrumentInstalling(instrumentBaseId(presetId));
  for (const routing of heard) {
    if (missingInstrumentStatus(routing.presetId)) throw await instrumentMissingError(project, routing);
    await player.prepareTrack(routing.trackId, routing.presetId).catch(async (error) => {
      // Asks again, since the instrument can go missing while it loads. Any other failure keeps
      // its own error.
      throw isInstrumentMissing(routing.presetId) ? await instrumentMissingError(project, routing) : error;
    });
  }
}

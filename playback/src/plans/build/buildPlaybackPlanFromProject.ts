/*
 * Turns a project into the plan of tracks, tempo map and automation lanes that is played, exported
 * or measured. The routings decide which tracks are built and in what order. For each one
 * `buildTrack` chooses between audio regions, synth notes and sampler notes, and whatever has
 * something to play ends in `buildPlanTrack`. One `PlanBuild` is handed through the whole build;
 * the sampler path adds to its `missing` and `unreadySamplerTrackIds`, so both are read only after
 * the last track. Release shedding, latency compensation, automation and the song's limits work on
 * all tracks together and therefore follow the loop.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type EffectDescriptor,
  PLAYBACK_PLAN_SCHEMA_VERSION,
  type PlaybackEventLane,
  type PlaybackInstrumentProgram,
  type PlaybackPlan,
  type PlaybackPlanTrack,
  type PlaybackTempoMapSegment,
} from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { faderPositionToGain } from "@corvane/page/project/read";
import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import { buildTrackEffectDescriptors, ENGINE_EFFECT_SLOTS } from "../../host/effects/effectDescriptors.ts";
import { compensateTrackLatency } from "../../host/effects/trackLatency.ts";
import type { NotesByTrack, PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";
import { MultisampledInstrument } from "../../sampler/instrument/multisampledInstrument.ts";
import { projectAudioBufferId } from "../../sampler/projectAudio/projectAudioAssets.ts";
import { dropNotesStartingIn, type LoopReplaceMute } from "../notes/loopReplace.ts";
import type { PlaybackClipRecord, PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import {
  buildPlaybackProjectSnapshot,
  type PlaybackProjectState,
  playbackAutomationLanes,
} from "../project/buildPlaybackProjectSnapshot.ts";
import { buildAudioRegionLanes } from "../regions/audioRegionLanes.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";
import { type OscillatorBufferIds, synthInstrumentProgram } from "../synth/engineSynthPatch.ts";
import { type CapturedResources, projectAudioKey } from "./capturedResources.ts";
import { checkedPlan } from "./checkedPlan.ts";
import { clipLaneNotes, flatLaneNotes, type LaneNotes, withoutReplacedNotes } from "./laneNotes.ts";
import { capturedSounds, liveSounds, type MissingSamples } from "./noteSounds.ts";
import { createPauses } from "./pauses.ts";
import { planAutomationLanes, tracksWithAutomatedDynamics } from "./planAutomation.ts";
import { assertNotesFitTrack, assertSongCanBePlayed, tooManyTracks } from "./planLimits.ts";
import {
  type EngineTrackRouting,
  type InstrumentPlayer,
  isSamePreset,
  isSamplerRouting,
  type RoutingBuilder,
  routingRequestOf,
} from "./planRouting.ts";
import { PlaybackPlanSamplerBufferError } from "./playbackPlanSamplerBufferError.ts";
import { samplerLanes } from "./samplerLanes.ts";
import { shedReleaseEvents } from "./shedReleaseEvents.ts";
import { synthLanes } from "./synthLanes.ts";
import { createVoiceGroupAllocator } from "./voiceGroups.ts";

export interface PlaybackPlanBuildInput<Player extends InstrumentPlayer = InstrumentPlayer> {
  /**
   * Wins over `store` for everything but automation. One of the two has to be given, or the build
   * throws.
   */
  readonly project?: PlaybackProjectSnapshot;
  /** Read as it is now, where there is no snapshot. Automation always comes from here, if it is there. */
  readonly store?: PlaybackProjectState;
  /**
   * Wins over `bridge`, which is read only when this is absent. With neither, the build throws.
   */
  readonly routingBuilder?: RoutingBuilder<Player>;
  readonly bridge?: RoutingBuilder<Player>;
  /**
   * Where the live sampler instruments are found. Without it, and without captured resources, a
   * sampler track with notes counts as not ready.
   */
  readonly player?: Player | null;
  /** What tracks without clips play. */
  readonly notesByTrackFallback: NotesByTrack;
  /**
   * With "trusted-isolated-notes" the tracks are those with notes in `notesByTrackFallback`, and
   * clips, solo and `loopReplaceMute` have no effect.
   */
  readonly playbackPlanNotesMode?: PlaybackPlanNotesMode;
  readonly revisionId?: string;
  /**
   * Replaces the project's tempo throughout the plan: in the tempo map, the lanes, the synth
   * programs and the effects.
   */
  readonly tempoBpmOverride?: number;
  readonly sampleRate?: number;
  readonly loopReplaceMute?: LoopReplaceMute | null;
  /** The recordings that can't be played: their clips are left out. */
  readonly omittedAssetIds?: readonly string[];
  /**
   * Read only when the captured resources bring no such map of their own.
   */
  readonly synthSampleBufferIdsByTrack?: ReadonlyMap<string, OscillatorBufferIds>;
  /** In place of what the live engine holds. */
  readonly capturedAnalysisResources?: CapturedResources;
  /** Leaves out what isn't loaded yet, rather than playing nothing. */
  readonly failOpenUnreadySamplers?: boolean;
  /** As they sound now: they go on until their samplers are ready. */
  readonly installedTracksForUnreadySamplers?: ReadonlyMap<string, PlaybackPlanTrack>;
}

export interface PlaybackPlanBuildResult {
  readonly plan: PlaybackPlan;
  /**
   * Filled only with `failOpenUnreadySamplers`. It also names tracks that do play, with their
   * installed lanes.
   */
  readonly unreadySamplerTrackIds: readonly string[];
  /** The user's own samples that couldn't be played. */
  readonly unavailableUserSampleAssetIds: readonly string[];
  /**
   * By asset id, with the same assets in the same order as the list above.
   */
  readonly unavailableUserSampleTrackIds: ReadonlyMap<string, readonly string[]>;
}

const DEFAULT_SAMPLE_RATE = 48_000;

/** What the engine plays for the project. Only this writes plans: for playing, for exports and for measurements. */
export async function buildPlaybackPlanFromProject<Player extends InstrumentPlayer>(
  input: PlaybackPlanBuildInput<Player>,
): Promise<PlaybackPlanBuildResult> {
  const { store, sampleRate = DEFAULT_SAMPLE_RATE } = input;
  // A given snapshot is used as it stands, even if the store has moved on since.
  const project = input.project ?? (store && buildPlaybackProjectSnapshot(store));
  if (!project) throw new Error("buildPlaybackPlanFromProject requires project snapshot or store");
  const routingBuilder = input.routingBuilder ?? input.bridge;
  if (!routingBuilder) throw new Error("buildPlaybackPlanFromProject requires routingBuilder");

  const isIsolated = input.playbackPlanNotesMode === "trusted-isolated-notes";
  const { notesByTrackFallback: given } = input;
  // Also of tracks that the project no longer has: what was deleted is listened to as well.
  const trackIds = isIsolated ? Object.keys(given).filter((id) => given[id]!.length > 0) : project.trackIds;
  // With both a snapshot and a store, only the lanes are read anew from the store. A snapshot that
  // was just built from the store already carries them.
  const automation = input.project && store ? { automationLanes: playbackAutomationLanes(store) } : project;
  const build: PlanBuild = {
    input,
    project,
    isIsolated,
    tempoBpm: input.tempoBpmOverride ?? project.tempoBpm,
    automatedDynamics: tracksWithAutomatedDynamics(automation),
    missing: { releaseKeys: new Set(), ...(input.failOpenUnreadySamplers && { userSamples: new Map() }) },
    unreadySamplerTrackIds: [],
  };
  // May hold fewer tracks than were asked for, so what was left out is found by comparing ids
  // below.
  const routings = routingBuilder.buildRoutings(routingRequestOf(project, trackIds, input.player ?? undefined));
  const routed = new Set(routings.map(({ trackId }) => trackId));
  // A track that the engine has no room for would be silent, and nobody would know.
  if (!isIsolated && trackIds.some((trackId) => !routed.has(trackId) && hasMusic(trackId, build))) {
    throw tooManyTracks(trackIds.length, routings.length);
  }
  // Built one after the other, so the plan's tracks keep the order of the routings.
  const built: PlaybackPlanTrack[] = [];
  const pause = createPauses();
  for (const routing of routings) {
    // A null from `buildTrack` means that there is nothing to play, not that something failed. A
    // soloed track may still get an empty entry.
    const track = (await buildTrack(routing, build)) ?? silentSolo(routing, build);
    if (track) built.push(track);
    await pause();
  }

  // Events are shed first, so latency is compensated on the tracks that remain. Automation is then
  // planned against these final tracks, not against `built`.
  const tracks = compensateTrackLatency(shedReleaseEvents(built).tracks, sampleRate);
  const automationLanes = planAutomationLanes(automation, tracks);
  assertSongCanBePlayed(tracks, automationLanes, project.tracksById);
  const userSamples = [...(build.missing.userSamples ?? [])];
  const plan: PlaybackPlan = {
    schemaVersion: PLAYBACK_PLAN_SCHEMA_VERSION,
    engineAbiVersion: AUDIO_ENGINE_ABI_VERSION,
    revisionId: input.revisionId ?? playbackPlanRevisionId(project),
    tempoMap: [{ startBeat: 0, bpm: build.tempoBpm, ...planMeter(project.timeSignature) }],
    tracks,
    automationLanes,
  };
  // The plan returned is the one that `checkedPlan` hands back. It can be another object than
  // `plan`, with its automation lanes resolved.
  return {
    plan: await checkedPlan(plan, pause),
    unreadySamplerTrackIds: build.unreadySamplerTrackIds,
    unavailableUserSampleAssetIds: userSamples.map(([assetId]) => assetId),
    unavailableUserSampleTrackIds: new Map(userSamples.map(([assetId, ids]) => [assetId, [...ids]])),
  };
}

/**
 * Characters other than letters, digits, "_" and "-" become "_", and the id is cut to 64
 * characters. Project "my song/2" at generation 7 gives "plan-my_song_2-v7"; an empty project id
 * gives "plan-project-v7".
 */
export const playbackPlanRevisionId = ({
  projectId,
  audioGeneration,
}: Pick<PlaybackProjectSnapshot, "projectId" | "audioGeneration">): string =>
  `plan-${projectId.replace(/[^a-zA-Z0-9_-]/g, "_").slice(0, 64) || "project"}-v${audioGeneration}`;

function planMeter(
  timeSignature: string,
): Pick<PlaybackTempoMapSegment, "timeSignatureNumerator" | "timeSignatureDenominator"> {
  const [numerator, denominator] = timeSignature.split("/").map((part) => Number.parseInt(part, 10));
  // A part that is absent, not a number, zero or negative becomes 4: "6/8" gives 6 and 8, "3"
  // gives 3 and 4, and "x/8" gives 4 and 8.
  const positive = (part: number | undefined) => (part && part > 0 ? part : 4);
  return { timeSignatureNumerator: positive(numerator), timeSignatureDenominator: positive(denominator) };
}

/**
 * What stays the same for all tracks of one build. The fields are readonly, but the contents of
 * `missing` and `unreadySamplerTrackIds` grow while tracks are built, so a `PlanBuild` must not be
 * shared between builds.
 */
interface PlanBuild {
  readonly input: PlaybackPlanBuildInput;
  readonly project: PlaybackProjectSnapshot;
  readonly isIsolated: boolean;
  readonly tempoBpm: number;
  readonly automatedDynamics: ReadonlySet<string | null>;
  /**
   * `userSamples` is there only with `failOpenUnreadySamplers`; otherwise the result's lists of
   * unavailable samples are empty.
   */
  readonly missing: MissingSamples;
  readonly unreadySamplerTrackIds: string[];
}

/**
 * Null if the track has nothing to play. The project's record may be absent, since isolated notes
 * can belong to a deleted track; the routing then has to be enough.
 */
async function buildTrack(routing: EngineTrackRouting, build: PlanBuild): Promise<PlaybackPlanTrack | null> {
  const { trackId } = routing;
  const record = build.project.tracksById[trackId];
  // Isolated notes are built as notes even if the track is an audio track, since in that mode its
  // clips are not what is listened to.
  if (!build.isIsolated && (record?.isAudioTrack || routing.isAudioTrack)) {
    const eventLanes = audioLanes(routing, build);
    return eventLanes.length > 0 ? buildPlanTrack(routing, build, { kind: "audio" }, eventLanes) : null;
  }
  const notes = notesOfTrack(trackId, build);
  const noteCount = notes.reduce((sum, lane) => sum + lane.notes.length, 0);
  if (noteCount === 0) return null;
  // Checked before any lanes are built, so a track with too many notes fails before its samples
  // are looked up.
  assertNotesFitTrack(record?.name ?? trackId, noteCount);
  if (!isSamplerRouting(routing)) {
    return buildPlanTrack(routing, build, synthProgram(routing, build), synthLanes(notes, routing.engineTrackId));
  }
  try {
    // The `await` matters: if the promise were returned as it is, its rejection would pass by this
    // `catch`.
    return await buildSamplerTrack(routing, build, notes);
  } catch (error) {
    // Only a sampler that isn't ready may be left out. A preset that doesn't match throws a plain
    // `Error` and ends the build, even with `failOpenUnreadySamplers`.
    if (!build.input.failOpenUnreadySamplers || !(error instanceof PlaybackPlanSamplerBufferError)) throw error;
    build.unreadySamplerTrackIds.push(trackId);
    const installed = build.input.installedTracksForUnreadySamplers?.get(trackId);
    // Instrument and lanes are the installed ones, while gain, pan, mute, solo and effects follow
    // the current routing and project. The mixer therefore still works on a track that waits for
    // its samples.
    if (installed) return buildPlanTrack(routing, build, installed.instrument, installed.eventLanes);
    pageLogger.warn(
      `[buildPlaybackPlanFromProject] Skipping sampler track that is not ready for playback: ${trackId}: ${error.message}`,
    );
    return null;
  }
}

/**
 * Audio tracks count by their clips, even those whose recordings are omitted; other tracks count
 * by the notes that are left after the loop mute.
 */
const hasMusic = (trackId: string, build: PlanBuild): boolean =>
  build.project.tracksById[trackId]?.isAudioTrack
    ? (build.project.clipsByTrack[trackId] ?? []).length > 0
    : notesOfTrack(trackId, build).some(({ notes }) => notes.length > 0);

/** The live engine has all tracks, also those without music. A render knows only the plan, and needs their solo too. */
const silentSolo = (routing: EngineTrackRouting, build: PlanBuild): PlaybackPlanTrack | null =>
  routing.solo && build.input.capturedAnalysisResources ? buildPlanTrack(routing, build, { kind: "audio" }, []) : null;

/**
 * One shared array, so that the default is the same object at each call.
 */
const NO_ASSETS: readonly string[] = [];

function audioLanes({ trackId, engineTrackId }: EngineTrackRouting, { input, project, tempoBpm }: PlanBuild) {
  const { omittedAssetIds = NO_ASSETS, capturedAnalysisResources } = input;
  const clips = project.clipsByTrack[trackId] ?? [];
  const hasOmitted = clips.some(({ asset }) => asset && omittedAssetIds.includes(asset.assetId));
  // The list of omitted recordings is passed on only if one of this track's clips uses one.
  // Otherwise a recording that fails in one track would change the arguments of all others, and
  // their remembered lanes would be of no use.
  return lanesOfAudioClips(clips, {
    engineTrackId,
    tempoBpm,
    projectId: project.projectId,
    omittedAssetIds: hasOmitted ? omittedAssetIds : NO_ASSETS,
    captured: capturedAnalysisResources?.projectAudioBufferIds,
  });
}

/**
 * What the lanes depend on besides the clips. Anything more that `lanesOfAudioClips` comes to read
 * has to be passed in here too, or remembered lanes could be out of date.
 */
interface AudioTrack {
  readonly engineTrackId: number;
  readonly tempoBpm: number;
  readonly projectId: string;
  readonly omittedAssetIds: readonly string[];
  readonly captured: CapturedResources["projectAudioBufferIds"] | undefined;
}

const lanesOfAudioClips = rememberPerOwner(
  (clips: readonly PlaybackClipRecord[], { engineTrackId, projectId, captured, ...track }: AudioTrack) =>
    buildAudioRegionLanes({
      ...track,
      clips,
      nextVoiceId: createVoiceGroupAllocator(engineTrackId),
      // A captured buffer wins. One that wasn't captured falls back to the id made from project,
      // asset and content hash.
      bufferIdOf: ({ assetId, contentHash }) =>
        captured?.get(projectAudioKey(projectId, assetId, contentHash)) ??
        projectAudioBufferId(projectId, assetId, contentHash),
    }),
);

/**
 * Clips win over the fallback notes, which are used only when no clip lane has notes left. That
 * can also be because the loop mute has emptied them, so the mute is applied to the fallback as
 * well. Its loop bounds fit there unchanged: flat lanes start at beat 0, while clip lanes need
 * them converted to the beats of their content.
 */
function notesOfTrack(trackId: string, { input, project, isIsolated }: PlanBuild): readonly LaneNotes[] {
  const fallback = input.notesByTrackFallback[trackId] ?? [];
  if (isIsolated) return flatLaneNotes(fallback, trackId);
  const mute = input.loopReplaceMute?.trackId === trackId ? input.loopReplaceMute : null;
  const ofClips = clipLaneNotes(project.clipsByTrack[trackId] ?? [], project.timeSignature);
  const lanes = mute ? withoutReplacedNotes(ofClips, mute) : ofClips;
  if (lanes.length > 0) return lanes;
  return flatLaneNotes(mute ? dropNotesStartingIn(fallback, mute.loopStart, mute.loopEnd) : fallback, trackId);
}

function synthProgram({ trackId, presetId }: EngineTrackRouting, { input, project, tempoBpm }: PlanBuild) {
  const bufferIds = input.capturedAnalysisResources?.synthSampleBufferIdsByTrack ?? input.synthSampleBufferIdsByTrack;
  const source = project.tracksById[trackId]?.instrumentSource;
  return synthInstrumentProgram(presetId, source, tempoBpm, bufferIds?.get(trackId));
}

/**
 * Takes all its samples from one source, either the captured resources or the live instrument.
 * Throws `PlaybackPlanSamplerBufferError` where the sampler isn't ready, which `buildTrack` may
 * turn into a skipped track.
 */
async function buildSamplerTrack(
  routing: EngineTrackRouting,
  build: PlanBuild,
  notes: readonly LaneNotes[],
): Promise<PlaybackPlanTrack | null> {
  const { trackId, engineTrackId, presetId } = routing;
  const { input, tempoBpm, missing } = build;
  const isDynamicsAutomated = build.automatedDynamics.has(trackId);
  const captured = input.capturedAnalysisResources?.samplerByTrack.get(trackId);
  const node = input.player?.getTrackState(trackId)?.node;
  const instrument = node instanceof MultisampledInstrument ? node : null;
  // Once there are captured resources, a track that is absent from them is an error even if a live
  // instrument exists, since a render doesn't share the live engine's samples. Past this check,
  // `instrument` is set whenever `captured` isn't.
  if (!captured && (input.capturedAnalysisResources || !instrument)) {
    // Lanes without notes are left out where they are made, and `buildTrack` returns early for no
    // notes at all, so there is a first note to name.
    throw new PlaybackPlanSamplerBufferError(trackId, notes[0]!.notes[0]!, "sampler_node_missing");
  }
  const assertPreset = (loaded: string) => {
    if (isSamePreset(loaded, presetId)) return;
    throw new Error(`Playback plan track "${trackId}" sampler does not match captured preset "${presetId}"`);
  };

  const soundOf = captured ? capturedSounds(trackId, captured) : liveSounds(trackId, instrument!, missing);
  const eventLanes = await samplerLanes(notes, { engineTrackId, tempoBpm, isDynamicsAutomated }, soundOf);
  // Comes before the checks of preset and handles: a track without events needs neither.
  if (eventLanes.length === 0) return null;
  // Checked after the lanes were awaited, because a live instrument's preset could have changed
  // meanwhile. No `await` lies between this and the reading of the handles, so both describe the
  // same moment.
  assertPreset(captured ? captured.presetId : instrument!.presetId);
  const sampleHandles = captured ? [...captured.sampleHandles] : instrument!.collectRegisteredSidecarSampleHandles();
  if (sampleHandles.length === 0) {
    // No single note is at fault here, so pitch 0 only fills the place.
    throw new PlaybackPlanSamplerBufferError(trackId, { pitch: 0 }, "sampler_node_missing");
  }
  return buildPlanTrack(routing, build, { kind: "sampler", presetId, sampleHandles }, eventLanes);
}

/**
 * The project's effects win over those of the routing, which serve for tracks that the project no
 * longer has. The routing's `gain` is a fader position and is converted here, so callers must not
 * convert it first.
 */
const buildPlanTrack = (
  { trackId, engineTrackId, gain, pan, mute, solo, effects }: EngineTrackRouting,
  { project, tempoBpm, isIsolated }: PlanBuild,
  instrument: PlaybackInstrumentProgram,
  eventLanes: PlaybackEventLane[],
): PlaybackPlanTrack => ({
  trackId,
  engineTrackId,
  pan,
  mute,
  instrument,
  eventLanes,
  solo: solo && !isIsolated,
  gain: faderPositionToGain(gain),
  effects: effectSlots(project.tracksById[trackId]?.effects ?? effects, tempoBpm),
});

/**
 * The place in the array is the engine's slot, so the length is fixed and unused slots are null.
 * With two descriptors, slots 0 and 1 are filled and the others are null; descriptors beyond the
 * last slot are dropped.
 */
const effectSlots = rememberPerOwner(
  (effects: DeepReadonly<TrackEffects>, tempoBpm: number): (EffectDescriptor | null)[] => {
    const descriptors = buildTrackEffectDescriptors(effects, { tempoBpm });
    return Array.from({ length: ENGINE_EFFECT_SLOTS }, (_, slot) => descriptors[slot] ?? null);
  },
);

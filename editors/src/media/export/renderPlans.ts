/*
 * Builds the plans by which the open song is rendered: one for the mix, one for each stem, or one
 * for a single track. A build reads the project through a port, refuses it if its id or generation
 * isn't the requested one, narrows it to the wanted tracks and has renderPlanOf make the plan.
 * Notes of tracks without clips travel beside the project, so both must be narrowed to the same
 * ids. A mix leaves out unheard tracks, while stems and single tracks ignore that.
 */
import {
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  type ExportRenderPlan,
  listExportableStemTrackIds,
  listUnheardTrackIds,
  type MediaExportRequest,
} from "@corvane/agent";
import { meterUnitsPerBar } from "@corvane/midi-shared";
import { getWorkingAppView } from "@corvane/page/project/core";
import {
  type AgentProjectSnapshot,
  buildAgentProjectSnapshot,
  getWorkingGeneration,
  projectRavoScriptToNotesWithId,
} from "@corvane/page/project/read";
import { hasAudioHostBridge, type NotesByTrack, transportStore } from "@corvane/playback/host";
import {
  buildExportRenderRequest,
  buildPlaybackProjectSnapshot,
  createSamplePathResolver,
  type ExportRenderOptions,
  listMissingInstruments,
  type PlaybackProjectSnapshot,
  readSharedMultiTrackPlayer,
} from "@corvane/playback/plans";
import type { WorkingGeneration } from "@corvane/project-ops";
import { listAwaitedInstruments } from "../../transport/index.ts";

export interface ExportProjectPort {
  getSnapshot(): AgentProjectSnapshot;
  getWorkingGeneration(): WorkingGeneration;
}

/** The open project as the store has it. */
export const openProjectPort: ExportProjectPort = {
  // The view is read anew at each call, so the port follows the project through later edits.
  getSnapshot: () => buildAgentProjectSnapshot(getWorkingAppView(), transportStore.getState()),
  getWorkingGeneration: () => getWorkingGeneration(getWorkingAppView()),
};

export interface RenderPlanRequest {
  readonly projectId: string;
  /** Of the project as it is to be heard: on another one, no plan is made. */
  readonly workingGeneration: WorkingGeneration;
  readonly sampleRate?: number;
}

type StemPlans = NonNullable<MediaExportRequest["stemPlans"]>;

/** All that it takes to render the whole song. */
export function buildMixRenderPlan(port: ExportProjectPort, request: RenderPlanRequest): Promise<ExportRenderPlan> {
  const song = readSong(port, request, "mix");
  const heardIds = listHeardTrackIds(song.project);
  // Tracks are dropped before the plan is built, so that a muted one can't fail the mix for want
  // of its instrument.
  const heard = onlyTracks(song.project, heardIds);
  const notesByTrack = pickTracks(song.notesByTrack, heardIds);
  // The length given here replaces the one renderPlanOf would measure on the heard tracks alone.
  // If those end at beat 4 and a muted clip at beat 8, in 4/4, the mix lasts 2 bars and not 1.
  const plan = renderPlanOf(heard, request, {
    ...song.options,
    notesByTrackFallback: notesByTrack,
    // As long as the song, also where its end is muted.
    compositionLengthBars: clipsEndBar(song.project),
  });
  return plan.catch((error) => nameAllMissing(error, heard, notesByTrack));
}

/** One for each track that has something to be heard. */
export async function buildStemRenderPlans(port: ExportProjectPort, request: RenderPlanRequest): Promise<StemPlans> {
  const song = readSong(port, request, "stem");
  const plans: StemPlans = [];
  // Plans are made one after another, and the first failure ends them all: a caller gets every
  // stem or an error, not a part of them.
  for (const trackId of song.playingTrackIds) {
    const { name } = song.project.tracksById[trackId]!;
    // The whole project is searched for missing instruments, not just this track, so that one
    // error can name those of later stems as well.
    const plan = await oneTrackPlan(song, request, trackId).catch((error) =>
      nameAllMissing(error, song.project, song.notesByTrack),
    );
    plans.push({ trackId, ...(name && { name }), plan });
  }
  if (plans.length === 0) throw new Error("No tracks are available for stem export");
  return plans;
}

export const emptyTrackMessage = ({ trackId, trackName }: NonNullable<MediaExportRequest["bounce"]>): string =>
  `Track "${trackName || trackId}" has no content to export`;

export async function buildTrackRenderPlan(
  port: ExportProjectPort,
  { trackId, ...request }: RenderPlanRequest & { readonly trackId: string },
): Promise<ExportRenderPlan> {
  const song = readSong(port, request, "stem");
  const track = song.project.tracksById[trackId];
  if (!track) throw new Error(`Track "${trackId}" is not in the current project`);
  // A track that exists but plays nothing is refused by name, with the same text that
  // emptyTrackMessage gives elsewhere. A name of blanks is trimmed to nothing, so the id stands in
  // for it.
  if (!song.playingTrackIds.includes(trackId)) {
    throw new Error(emptyTrackMessage({ trackId, trackName: track.name.trim() }));
  }
  // An error about a lacking instrument passes unchanged here; only mix and stems add the names of
  // others.
  return oneTrackPlan(song, request, trackId);
}

/** An export ends at the first instrument that it lacks. The others would come up one by one, each after a download. */
async function nameAllMissing(error: Error, project: PlaybackProjectSnapshot, notes: NotesByTrack): Promise<never> {
  // If this search fails too, the list is empty and the first error is thrown as it was.
  const missing = await listMissingInstruments(project, notes).catch(() => []);
  // The error is tied to its instrument by its text alone, so listMissingInstruments must word it
  // exactly as the plan build does. An error of another kind finds no match and is passed on
  // unchanged.
  const named = missing.find(({ message }) => message === error.message);
  // The set names an instrument once, however many tracks use it, and leaves out the one that the
  // message already has.
  const others = new Set(missing.map(({ displayName }) => displayName).filter((name) => name !== named?.displayName));
  if (!named || others.size === 0) throw error;
  const names = new Intl.ListFormat("en").format([...others].map((name) => `“${name}”`));
  throw new Error(`${error.message} Also missing: ${names}.`, { cause: error });
}

/** The instruments that an export lacks here. It waits for those that are awaited already. */
export async function listMissingExportInstruments(
  port: Pick<ExportProjectPort, "getSnapshot">,
  kind: "mix" | "stems",
) {
  // Needs neither a player nor a matching generation, unlike the builds, so it can be asked before
  // a plan could be made.
  const { project, notesByTrack } = playedProject(port.getSnapshot());
  // The same choice as in the builds: a muted track's instrument is missed by stems, but not by a
  // mix.
  const trackIds = kind === "mix" ? listHeardTrackIds(project) : project.trackIds;
  const missing = await listMissingInstruments(onlyTracks(project, trackIds), pickTracks(notesByTrack, trackIds));
  if (missing.length === 0) return [];
  // Read after the search has ended, so that isAwaited is up to date when the answer is given.
  const awaited = new Set(listAwaitedInstruments().map(({ instrumentId }) => instrumentId));
  return missing.map((instrument) => ({ ...instrument, isAwaited: awaited.has(instrument.instrumentId) }));
}

interface Song {
  readonly project: PlaybackProjectSnapshot;
  /** Of tracks without clips, which play a text of their own. */
  readonly notesByTrack: NotesByTrack;
  /**
   * Tracks that have something to play. Whether they are muted isn't considered.
   */
  readonly playingTrackIds: readonly string[];
  readonly options: Pick<ExportRenderOptions, "player" | "resolveSamplePath">;
}

function readSong(port: ExportProjectPort, request: RenderPlanRequest, kind: "mix" | "stem"): Song {
  // Nothing is awaited between reading the snapshot and comparing the generation, so both belong
  // to the same state of the project.
  const snapshot = port.getSnapshot();
  if (!snapshot.projectId || snapshot.projectId !== request.projectId) {
    throw new Error(`Live project store is unavailable for ${kind} export`);
  }
  if (port.getWorkingGeneration() !== request.workingGeneration) {
    throw new Error(`Project changed before ${kind} export plan build`);
  }
  const player = readSharedMultiTrackPlayer();
  if (!player) throw new Error(`Playback engine is not ready for ${kind} export`);
  // Only where there is an audio host are samples resolved to paths; elsewhere the option is
  // absent.
  return {
    ...playedProject(snapshot),
    options: { player, ...(hasAudioHostBridge() && { resolveSamplePath: createSamplePathResolver() }) },
  };
}

function playedProject(snapshot: AgentProjectSnapshot): Omit<Song, "options"> {
  const project = buildPlaybackProjectSnapshot(snapshot);
  const { trackIds, clipsByTrack, timeSignature } = project;
  const tracks = trackIds.map((id) => ({ id, ravoscript: snapshot.entities.tracks.get(id)?.ravoscript ?? "" }));
  // A track's own text counts only while it has no clips, and a text of blanks counts as none. One
  // clip is enough to keep the text out of notesByTrack.
  const withoutClips = tracks.filter(({ id, ravoscript }) => !clipsByTrack[id]?.length && ravoscript.trim());
  return {
    project,
    notesByTrack: Object.fromEntries(
      withoutClips.map(({ id, ravoscript }) => [id, projectRavoScriptToNotesWithId(ravoscript, id, timeSignature)]),
    ),
    playingTrackIds: listExportableStemTrackIds({ tracks, clips: Object.values(clipsByTrack).flat() }),
  };
}

function listHeardTrackIds({ trackIds, tracksById }: PlaybackProjectSnapshot): readonly string[] {
  const unheard = listUnheardTrackIds(trackIds.map((id) => ({ ...tracksById[id], id })));
  return trackIds.filter((id) => !unheard.includes(id));
}

/**
 * Lanes whose trackId is null belong to no track and stay in every narrowed project, a single
 * stem's included. What isn't listed here, such as the time signature, is kept as it is.
 */
const onlyTracks = (project: PlaybackProjectSnapshot, trackIds: readonly string[]): PlaybackProjectSnapshot => ({
  ...project,
  trackIds,
  tracksById: pickTracks(project.tracksById, trackIds),
  clipsByTrack: pickTracks(project.clipsByTrack, trackIds),
  automationLanes: project.automationLanes.filter(({ trackId }) => trackId === null || trackIds.includes(trackId)),
});

/**
 * An id without an entry is skipped and gets no empty one.
 */
const pickTracks = <Value>(byTrack: Readonly<Record<string, Value>>, trackIds: readonly string[]) =>
  Object.fromEntries(Object.entries(byTrack).filter(([trackId]) => trackIds.includes(trackId)));

/** The limiter belongs to the mix: stems add up to what goes into it. */
const oneTrackPlan = ({ project, notesByTrack, options }: Song, request: RenderPlanRequest, trackId: string) =>
  renderPlanOf(onlyTracks(project, [trackId]), request, {
    ...options,
    notesByTrackFallback: pickTracks(notesByTrack, [trackId]),
    masterOutputLimiter: false,
  });

async function renderPlanOf(
  project: PlaybackProjectSnapshot,
  { projectId, workingGeneration, sampleRate = DEFAULT_EXPORT_AUDIO_SETTINGS.sampleRate }: RenderPlanRequest,
  options: ExportRenderOptions,
): Promise<ExportRenderPlan> {
  // The order matters: options may replace the measured length, as the mix does, but not the
  // sample rate, which is set last. The diagnostics are taken out so that they don't end up in the
  // plan.
  const { diagnostics: _, ...rendered } = await buildExportRenderRequest(project, {
    compositionLengthBars: clipsEndBar(project),
    ...options,
    sampleRate,
  });
  return {
    projectId,
    workingGeneration,
    ...rendered,
    sampleRate,
    channels: 2,
    workspacePolicy: "allow_configured_workspace",
  };
}

/** Where the last clip ends, so that a loop can be repeated elsewhere. Only a new song is longer, as room for music. */
function clipsEndBar({ clipsByTrack, timeSignature }: PlaybackProjectSnapshot): number {
  // Ends are counted in beats from the start of the song, so silence before a clip is part of the
  // length.
  const ends = Object.values(clipsByTrack).flatMap((clips) => clips.map((clip) => clip.startBeat + clip.lengthBeats));
  // The 0 keeps a project without clips at 0, where Math.max of nothing would be -Infinity. The
  // result isn't rounded to whole bars: in 4/4, an end at beat 8 gives 2 and one at beat 6 gives
  // 1.5.
  return Math.max(0, ...ends) / meterUnitsPerBar(timeSignature);
}

/*
 * Builds a playback plan from the project's state, together with the context that its sender
 * needs. build takes a snapshot of the project first, then gathers notes and synth sample buffers,
 * routes the samplers and hands everything to buildPlaybackPlanFromProject. Samples that are still
 * loading don't stop it: they are listed as unavailable, and a further plan is requested. Around
 * the build, latestOf tells whether the project is still the open one, registerAudio registers its
 * audio beforehand, and reportLeftOut tells the page which assets are missing. Nothing is kept
 * between calls; what they need comes from the arguments and the shared parts.
 */
import type { PlaybackPlan } from "@corvane/agent";
import { reportPlaybackAssets } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge, getWorkingAppView } from "@corvane/page/project/core";
import type { NotesByTrack, PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";
import {
  buildPlaybackPlanFromProject,
  type PlaybackPlanBuildResult,
} from "../../plans/build/buildPlaybackPlanFromProject.ts";
import { createPauses } from "../../plans/build/pauses.ts";
import { collectNotesByTrack, readNotesAhead } from "../../plans/notes/collectNotesByTrack.ts";
import { getLoopReplaceMute } from "../../plans/notes/loopReplace.ts";
import type { PlaybackProjectSnapshot } from "../../plans/playbackProjectSnapshot.ts";
import {
  buildPlaybackProjectSnapshot,
  type PlaybackProjectState,
} from "../../plans/project/buildPlaybackProjectSnapshot.ts";
import { type PlaybackStateOwners, readPlaybackStateOwners } from "../../plans/project/playbackStateOwners.ts";
import type { OscillatorBufferIds } from "../../plans/synth/engineSynthPatch.ts";
import { assetIdOfSampleKey } from "../../sampler/index.ts";
import {
  type LeftOutAssets,
  type ProjectAudioRegistration,
  registerProjectAudioAssets,
} from "../../sampler/projectAudio/registerProjectAudio.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { nextPlanSendGeneration } from "./planEnvelope.ts";
import type { PlanSendContext } from "./planSender.ts";

export type LivePlansParts = Pick<
  BridgeParts,
  "options" | "planInstaller" | "readiness" | "routingBuilder" | "sampleSession" | "wirePrep"
>;

interface LivePlanSource {
  readonly state: PlaybackProjectState;
  /** Read as they are now, when absent. */
  readonly owners?: PlaybackStateOwners;
  readonly player: MultiTrackPlayer;
  /** The project's notes, when absent. */
  readonly notesByTrack?: NotesByTrack;
  readonly notesMode: PlaybackPlanNotesMode;
  readonly omittedAssetIds: readonly string[];
  readonly tempoBpmOverride?: number;
  /**
   * While the song plays, its tracks are handed to the build for samplers that aren't ready yet.
   */
  readonly installedPlan: PlaybackPlan | null;
}

/**
 * A finished build and what has to travel with it. The epoch isn't known here, so whoever sends
 * the plan must add it.
 */
export interface LivePlan {
  readonly built: PlaybackPlanBuildResult;
  readonly context: Omit<PlanSendContext, "epoch"> & { readonly project: PlaybackProjectSnapshot };
}

/** The project's audio generation; null for what an agent was given of a project. */
export const generationOf = (state: PlaybackProjectState): number | null =>
  "audioGeneration" in state ? state.audioGeneration : null;

/** Makes plans of the open project, from what the host, the player and the project hold at that moment. */
export class LivePlans {
  readonly #parts: LivePlansParts;

  constructor(parts: LivePlansParts) {
    this.#parts = parts;
  }

  readProjectState(): PlaybackProjectState {
    // The reader is looked up and called anew each time, so two calls may give different states.
    const { readProjectState = getWorkingAppView } = this.#parts.options;
    return readProjectState();
  }

  /** The project that was handed over, as it is by now. Null when another one is open. */
  latestOf(given: PlaybackProjectState): PlaybackProjectState | null {
    const latest = this.readProjectState();
    // Without an ID there is no open project to compare with, and the given state stands. Given
    // project a, an open a returns its newer state and an open b returns null.
    if (!latest.projectId) return given;
    return latest.projectId === given.projectId ? latest : null;
  }

  registerAudio(state: PlaybackProjectState): Promise<ProjectAudioRegistration> {
    return registerProjectAudioAssets({
      store: state,
      registerSampleAsset: this.#parts.sampleSession.createRegisterSampleAssetHandler(),
      // An asset may be left out only when the local store doesn't have it. A project without an
      // ID is looked up as "local".
      isOmittable: async (assetId) => !(await this.#isAssetPresent(state.projectId || "local", assetId)),
    });
  }

  async build({ state, owners, notesMode, installedPlan, ...source }: LivePlanSource): Promise<LivePlan> {
    const { readiness, routingBuilder, wirePrep } = this.#parts;
    const { player, omittedAssetIds, tempoBpmOverride } = source;
    // Taken before the first await, so edits made while the build waits don't get into this plan.
    const project = buildPlaybackProjectSnapshot(state, readPlaybackStateOwners(owners));
    // Drawn before the first await as well, so that builds are numbered in the order in which they
    // begin, not the one in which they end.
    const sendGeneration = nextPlanSendGeneration();
    // Has to be done before the notes are collected below; with notes handed over, neither step is
    // needed.
    if (!source.notesByTrack) await readNotesAhead(project, createPauses());
    // Read once and used both for the notes and for the build, so that the two agree on what is
    // muted.
    const loopReplaceMute = getLoopReplaceMute();
    const notesByTrack = source.notesByTrack ?? collectNotesByTrack(project, {}, loopReplaceMute);
    // Filled by the callback while the next line waits, and complete only after that.
    const awaitedAssetIds: string[] = [];
    const synthSampleBufferIdsByTrack = await this.#resolveSynthSampleBufferIds(project, awaitedAssetIds);
    // The host has to hold a sampler's samples before it gets a plan that plays them.
    wirePrep.routeUnroutedSamplerTracks(player);
    // Looked at after the waiting, as playback may have stopped meanwhile. When nothing plays or
    // no plan is installed, the list is empty and there is no earlier track to fall back on.
    const soundingTracks = (player.isPlaying && installedPlan?.tracks) || [];
    const built = await buildPlaybackPlanFromProject({
      project,
      store: state,
      player,
      routingBuilder,
      synthSampleBufferIdsByTrack,
      omittedAssetIds,
      notesByTrackFallback: notesByTrack,
      playbackPlanNotesMode: notesMode,
      loopReplaceMute,
      tempoBpmOverride,
      sampleRate: readiness.sampleRate,
      failOpenUnreadySamplers: true,
      installedTracksForUnreadySamplers: new Map(soundingTracks.map((track) => [track.trackId, track])),
    });
    // Only a missing override counts as the project's tempo. PlanFollowUp relies on this to leave
    // plans with an override alone.
    const tempoFromProject = tempoBpmOverride === undefined;
    const generation = generationOf(state);
    // An ID may be in both lists; reportLeftOut removes duplicates before it reports.
    const unavailableUserSampleAssetIds = [...built.unavailableUserSampleAssetIds, ...awaitedAssetIds];
    return {
      built: { ...built, unavailableUserSampleAssetIds },
      context: { project, generation, sendGeneration, notesMode, tempoFromProject, omittedAssetIds },
    };
  }

  /** Adds the user's own samples that may still come. */
  #resolveSynthSampleBufferIds(
    project: PlaybackProjectSnapshot,
    awaitedAssetIds: string[],
  ): Promise<ReadonlyMap<string, OscillatorBufferIds>> {
    const { options, planInstaller, sampleSession } = this.#parts;
    return sampleSession.resolvePlanSampleBufferIds(project, (trackId, missingSampleIds, reason) => {
      const note = { trackId, missingSampleIds, reason };
      pageLogger.warn("[SidecarPlaybackBridge] Playback plan synth samples unavailable", note);
      options.onSynthSampleNoteOnBlocked?.({ ...note, voiceScope: "playback" });
      // Keys that give no asset ID drop out here, though the warning and the listener above still
      // name them.
      const assetIds = missingSampleIds.flatMap((key) => assetIdOfSampleKey(key) ?? []);
      // Only samples that are loading are added for the caller. For other reasons there is just
      // the warning, the listener's note and the request for another plan.
      if (reason === "loading") awaitedAssetIds.push(...assetIds);
      // A file that was deleted may be back by the next play, and so may the network.
      void planInstaller.request({ reason: "sampler-source", instrumentTrackIds: [] });
    });
  }

  /** Tells the page what the plan that plays has to do without. */
  async reportLeftOut(
    projectId: string,
    { unavailableUserSampleAssetIds: unavailable }: PlaybackPlanBuildResult,
    { omittedAssetIds, overCapacityAssetIds }: LeftOutAssets,
  ): Promise<void> {
    // When the store doesn't answer, the sample counts as present.
    const arePresent = await Promise.all(
      unavailable.map((id) => this.#isAssetPresent(projectId, id).catch(() => true)),
    );
    // The answers stand in the order of the IDs: for a and b with true and false, only b is gone.
    // A sample that is present but still loading is thus not reported as missing.
    const gone = unavailable.filter((_, index) => !arePresent[index]);
    const { reportAssets = reportPlaybackAssets } = this.#parts.options;
    // The set joins both sources without duplicates: b left out at registration and b and c gone
    // give b and c.
    reportAssets({ projectId, omittedAssetIds: [...new Set([...omittedAssetIds, ...gone])], overCapacityAssetIds });
  }

  #isAssetPresent(projectId: string, assetId: string): Promise<boolean> {
    const { isAssetLocallyPresent = isProjectAssetLocallyPresent } = this.#parts.options;
    return isAssetLocallyPresent(projectId, assetId);
  }
}

async function isProjectAssetLocallyPresent(projectId: string, assetId: string): Promise<boolean> {
  // Without a local bridge or a known asset this is undefined, which counts as not present, as
  // does any other local state.
  const asset = await getLocalProjectBridge()?.getProjectAsset(projectId, assetId);
  return asset?.localState === "present";
}

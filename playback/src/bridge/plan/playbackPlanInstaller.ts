import type { PlanTransportFence, PlaybackPlan } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { mergePlaybackAudioRequests, type PlaybackAudioRequest } from "../../host/commands/playbackAudioRequest.ts";
import type { NotesByTrack, PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";
import { playbackPlanRevisionId } from "../../plans/build/buildPlaybackPlanFromProject.ts";
import { nextTask } from "../../plans/build/pauses.ts";
import type { PlaybackProjectState } from "../../plans/project/buildPlaybackProjectSnapshot.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { BridgeResult, PlanIdentity, PlanRefreshRequest } from "../playbackBridge.ts";
import { LiveAdoptions } from "./liveAdoptions.ts";
import { generationOf, type LivePlan, LivePlans, type LivePlansParts } from "./livePlans.ts";
import { type PendingPlaybackTrack, pendingTracksOf } from "./pendingTracks.ts";
import { nextPlanSendGeneration } from "./planEnvelope.ts";
import { DISPOSED, PlanSender, type PlanSenderParts, type SendResult } from "./planSender.ts";
import { PLAYBACK_AUDIO_REQUEST_TIMING } from "./requestTiming.ts";
import { failure, OK } from "./results.ts";
import { SharedRuns } from "./sharedRuns.ts";

type Parts = LivePlansParts & PlanSenderParts & Pick<BridgeParts, "patches">;

/** Without notes, those of the project; owners that aren't given are read as they are now. */
type ProjectRefresh = Pick<PlanRefreshRequest, "store" | "player" | "playbackPlanNotesMode"> &
  Partial<PlanRefreshRequest>;

/** One attempt to bring a plan to the host. */
interface Attempt {
  readonly epoch: number;
  /** Sends the plan even if the host has one of the same revision, which doesn't tell all that can change. */
  readonly isForced: boolean;
}

/** After that many changes during a build, the plan of the last one is played: better late than never. */
const MAX_PLAN_BUILD_ATTEMPTS = 3;

/** Keeps the host's plan equal to the project: only this sends plans that are to be heard. */
export class PlaybackPlanInstaller {
  readonly #parts: Parts;
  readonly #sender: PlanSender;
  readonly #plans: LivePlans;
  readonly #builds: SharedRuns<BridgeResult>;
  readonly #adoptions: LiveAdoptions;
  /** All that was asked for and isn't in the host's plan. */
  #requested: PlaybackAudioRequest | null = null;
  #pending: readonly PendingPlaybackTrack[] = [];
  /** The notes of the last refresh. Before the first one, no plan can be built. */
  #notesByTrack: NotesByTrack | null = null;
  #notesMode: PlaybackPlanNotesMode = "full-project";
  #lastFailureReason: string | null = null;

  constructor(parts: Parts) {
    this.#parts = parts;
    this.#sender = new PlanSender(parts);
    this.#plans = new LivePlans(parts);
    this.#builds = new SharedRuns(async () => {
      // Lets the page draw the edit before its plan is built.
      await nextTask();
      const { serializePlanBuilds = (build) => build() } = this.#parts.options;
      return serializePlanBuilds(() => this.#buildRequested()).catch((error) =>
        failure(error, "Failed to rebuild playback plan"),
      );
    });
    this.#adoptions = new LiveAdoptions(
      // The song would take the place of notes that are only listened to.
      () => (this.#sender.playsIsolatedNotes ? null : (parts.options.adoptWhilePlaying?.() ?? null)),
      () => this.#builds.next(),
    );
  }

  async request(request: PlaybackAudioRequest): Promise<BridgeResult> {
    if (this.#parts.state.isDisposed) return DISPOSED;
    this.#requested = mergePlaybackAudioRequests(this.#requested, request);
    if (PLAYBACK_AUDIO_REQUEST_TIMING[request.reason] === "next-play") return OK;
    // Not what was asked for before: an adoption under way may wait for this very build.
    const adoption = request.geometry ? this.#adoptions.adopt() : null;
    return adoption ?? this.#builds.next();
  }

  async refreshFromProject(refresh: ProjectRefresh): Promise<BridgeResult> {
    return this.#settle(await this.#buildAndInstallFromProject(refresh));
  }

  hasCurrentPlan({ projectId, audioGeneration, tempoBpm, playbackPlanNotesMode: notesMode }: PlanIdentity): boolean {
    if (this.#parts.state.isDisposed || this.hasOutstandingRequest() || !projectId) return false;
    const revisionId = playbackPlanRevisionId({ projectId, audioGeneration });
    return this.#sender.matches({ revisionId, notesMode, tempoBpm, sampleRate: this.#parts.readiness.sampleRate });
  }

  install(plan: PlaybackPlan): Promise<BridgeResult> {
    return this.#sendWhole(plan, true);
  }

  replace(plan: PlaybackPlan): Promise<BridgeResult> {
    return this.#sendWhole(plan, false);
  }

  /** Takes the host's plan away. False when the host couldn't be asked. */
  async clearHostPlan(): Promise<boolean> {
    const outcome = await this.#sender.clear();
    if (outcome === "cleared") this.clearFingerprint();
    if (outcome !== null) this.#parts.state.plannedPresetIds = new Map();
    return outcome !== null;
  }

  /** Forgets the installed plan and all that was asked for, for a host that has lost its plan. */
  clearFingerprint(): void {
    this.#sender.forget();
    this.#requested = null;
    this.#pending = [];
  }

  /** Forgets how the last project was played. */
  clearRefreshContext(): void {
    this.#notesByTrack = null;
    this.#notesMode = "full-project";
    this.#lastFailureReason = null;
  }

  playFence(): PlanTransportFence | null {
    return this.#sender.playFence();
  }

  hasInstalledPlan(): boolean {
    return this.#sender.installedPlan !== null;
  }

  pendingTracks(): readonly PendingPlaybackTrack[] {
    return this.#pending;
  }

  hasOutstandingRequest(): boolean {
    return this.#requested !== null || this.#pending.length > 0;
  }

  getLastFailureReason(): string | null {
    return this.#lastFailureReason;
  }

  async #buildRequested(): Promise<BridgeResult> {
    if (!this.#requested) return OK;
    if (this.#parts.state.isDisposed) return DISPOSED;
    const { player } = this.#parts.state;
    if (!player || !this.#notesByTrack) {
      return { ok: false, reason: "Playback plan refresh context is not available" };
    }
    const store = this.#plans.readProjectState();
    const playbackPlanNotesMode = this.#notesMode;
    const notesByTrack = playbackPlanNotesMode === "trusted-isolated-notes" ? this.#notesByTrack : undefined;
    const refresh = { store, player, playbackPlanNotesMode, notesByTrack };
    const { tempoOverrideBpm } = this.#requested;
    if (tempoOverrideBpm === undefined) return this.refreshFromProject(refresh);
    return this.#settle(await this.#rebuildWithTempo(refresh, tempoOverrideBpm));
  }

  async #buildAndInstallFromProject(refresh: ProjectRefresh): Promise<BridgeResult> {
    if (this.#parts.state.isDisposed) return DISPOSED;
    this.#notesMode = refresh.playbackPlanNotesMode;
    this.#notesByTrack = refresh.notesByTrack ?? this.#notesByTrack;
    const state = this.#plans.latestOf(refresh.store);
    if (!state || this.#isPlayed(state)) return OK;
    return this.#serveRequest(async (attempt) => {
      try {
        return await this.#installLatest(state, refresh, attempt);
      } catch (error) {
        const result = failure(error, "Failed to build playback plan");
        pageLogger.warn(`[SidecarPlaybackBridge] refreshPlaybackPlanFromProject failed: ${result.reason}`);
        return result;
      }
    });
  }

  /** Starts again when the project has moved on meanwhile. */
  async #installLatest(first: PlaybackProjectState, refresh: ProjectRefresh, attempt: Attempt): Promise<BridgeResult> {
    let state = first;
    for (let pass = 1; ; pass++) {
      const isLast = pass === MAX_PLAN_BUILD_ATTEMPTS;
      const followed = (): PlaybackProjectState | null => {
        const latest = this.#plans.latestOf(refresh.store);
        const isSettled = isLast || (latest && generationOf(latest) === generationOf(state));
        return latest && isSettled ? state : latest;
      };
      const audio = await this.#plans.registerAudio(state);
      if (!audio.ok) return { ok: false, reason: audio.reason };
      let next = followed();
      if (next === state) {
        const omittedAssetIds = [...audio.omittedAssetIds, ...audio.overCapacityAssetIds];
        // The instruments follow each edit at once, and may no longer fit the project as it was. Of an edit that was stored
        // meanwhile, only the tracks tell.
        const plan = await this.#build(state, refresh, omittedAssetIds).catch((error) => {
          const latest = this.#plans.latestOf(refresh.store);
          if (followed() === state && (isLast || latest?.entities.tracks === state.entities.tracks)) throw error;
          return null;
        });
        next = plan ? followed() : this.#plans.latestOf(refresh.store);
        if (plan && next === state) {
          const sent = await this.#send(plan, attempt);
          if (!sent.installed) return sent;
          if (plan.context.generation === null || omittedAssetIds.length > 0) this.#deferAdoption();
          await this.#plans.reportLeftOut(plan.context.project.projectId, plan.built, audio);
          return OK;
        }
      }
      // Another project was opened, and will have a plan of its own.
      if (!next) return OK;
      state = next;
    }
  }

  #build(
    state: PlaybackProjectState,
    { store, owners, liveOwners, player, notesByTrack, playbackPlanNotesMode: notesMode }: ProjectRefresh,
    omittedAssetIds: readonly string[],
  ): Promise<LivePlan> {
    // Notes and owners that were handed over belong to the project as it was then.
    const isGiven = state === store;
    return this.#plans.build({
      state,
      player,
      notesMode,
      omittedAssetIds,
      installedPlan: this.#sender.installedPlan,
      owners: isGiven ? owners : liveOwners,
      notesByTrack: isGiven || notesMode === "trusted-isolated-notes" ? notesByTrack : undefined,
    });
  }

  /** Builds the plan for a tempo that is being dragged, without giving the host recordings anew. */
  #rebuildWithTempo(
    { store: state, player, notesByTrack, playbackPlanNotesMode: notesMode }: ProjectRefresh,
    tempoBpmOverride: number,
  ): Promise<BridgeResult> {
    return this.#serveRequest(async (attempt) => {
      try {
        const projectId = state.projectId || "local";
        const omittedAssetIds = this.#sender.omittedAssetIdsOf(projectId);
        const { installedPlan } = this.#sender;
        const source = { state, player, notesByTrack, notesMode, omittedAssetIds, tempoBpmOverride, installedPlan };
        const plan = await this.#plans.build(source);
        const basis = this.#sender.basisGenerationOf(projectId);
        const sent = await this.#send(plan, { ...attempt, isForced: true });
        if (!sent.installed) return sent;
        // Edits since the last whole build may play recordings that the host hasn't got.
        const { generation } = plan.context;
        const hasMovedOn = generation === null || basis === null || generation > basis;
        if (hasMovedOn || omittedAssetIds.length > 0) this.#deferAdoption();
        return OK;
      } catch (error) {
        return failure(error, "Failed to rebuild playback plan for tempo change");
      }
    });
  }

  async #send({ built, context }: LivePlan, { epoch, isForced }: Attempt): Promise<SendResult> {
    const sent = await this.#sender.send(built.plan, { ...context, epoch }, { isForced });
    if (sent.installed) this.#pending = pendingTracksOf(context.project.projectId, built);
    return sent;
  }

  async #sendWhole(plan: PlaybackPlan, mustInstall: boolean): Promise<BridgeResult> {
    const { ok, reason, installed } = await this.#serveRequest(async ({ epoch, isForced }): Promise<SendResult> => {
      const context = {
        project: null,
        generation: null,
        sendGeneration: nextPlanSendGeneration(),
        epoch,
        notesMode: this.#notesMode,
        tempoFromProject: false,
        omittedAssetIds: [],
      };
      try {
        return await this.#sender.send(plan, context, { isForced, mustInstall });
      } catch (error) {
        return failure(error, NOT_INSTALLED);
      }
    });
    if (installed) this.#pending = [];
    if (!this.#parts.state.isDisposed) this.#parts.patches.applyPatchOverlaysThePlanDidNotCarry();
    return reason === undefined ? { ok } : { ok, reason };
  }

  /** Makes an attempt that serves all that was asked for. If it fails, that is asked for again; it must not throw. */
  async #serveRequest<Result extends BridgeResult>(run: (attempt: Attempt) => Promise<Result>): Promise<Result> {
    const { epoch } = this.#sender;
    // The plan's revision doesn't tell that a sampler has become ready: unforced, its track would stay silent.
    const isForced = this.hasOutstandingRequest();
    const taken = this.#requested;
    this.#requested = null;
    const result = await run({ epoch, isForced });
    if (!result.ok && taken && epoch === this.#sender.epoch) {
      this.#requested = this.#requested ? mergePlaybackAudioRequests(taken, this.#requested) : taken;
    }
    return result;
  }

  #settle(result: BridgeResult): BridgeResult {
    if (this.#parts.state.isDisposed) return result;
    this.#parts.patches.applyPatchOverlaysThePlanDidNotCarry();
    // Nobody needs to know: the instruments have followed an edit at once, and the plan is asked for again when it is stored.
    if (!result.ok && this.#parts.options.isAheadOfStore?.()) return result;
    const reason = result.ok ? null : (result.reason ?? NOT_INSTALLED);
    if (reason !== this.#lastFailureReason) {
      this.#lastFailureReason = reason;
      this.#parts.options.onDiagnostics?.();
    }
    return result;
  }

  /** The plan lacks something that the next one may have. */
  #deferAdoption(): void {
    this.#requested = mergePlaybackAudioRequests(this.#requested, { reason: "adoption", instrumentTrackIds: [] });
  }

  #isPlayed(state: PlaybackProjectState): boolean {
    const audioGeneration = generationOf(state);
    if (audioGeneration === null) return false;
    const { tempo: tempoBpm = 120 } = state.activeCompositionSettings ?? {};
    const projectId = state.projectId ?? "";
    return this.hasCurrentPlan({ projectId, audioGeneration, tempoBpm, playbackPlanNotesMode: this.#notesMode });
  }
}

const NOT_INSTALLED = "Failed to install playback plan";

import type { AudioEngineCommand, PlanTransportFence, PlaybackPlan, SidecarDiagnostics } from "@corvane/agent";
import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import type {
  EngineHealth,
  NotesByTrack,
  PlaybackAudioRequest,
  PlaybackPlanNotesMode,
  SendOptions,
} from "../host/index.ts";
import type { EngineTrackRouting, PlaybackProjectState, PlaybackStateOwners, RoutingBuilder } from "../plans/index.ts";
import type { MultiTrackPlayer, PlayerBridge } from "./player/multiTrackPlayer.ts";

/** What was asked for is done, or why not, in words for the user. */
export interface BridgeResult {
  readonly ok: boolean;
  readonly reason?: string;
}

export interface TrackSyncRequest {
  readonly routings: readonly EngineTrackRouting[];
  /** True when absent. */
  readonly resetEngine?: boolean;
  readonly masterGain?: number;
  readonly tempoBpm?: number;
  readonly muteOutput?: boolean;
  /** For notes that are listened to by themselves: the solo of another track would silence them. */
  readonly ignoresSolo?: boolean;
}

export interface TrackWireRequest {
  readonly player: MultiTrackPlayer;
  readonly routings: readonly EngineTrackRouting[];
  readonly notesByTrack: NotesByTrack;
  /** Tracks of which every sound is loaded, since a hand may strike any key. */
  readonly fullPreloadTrackIds: readonly string[];
}

export interface MonitorTrackRequest {
  readonly player: MultiTrackPlayer;
  readonly trackId: string;
  readonly presetId: string;
  readonly effects: DeepReadonly<TrackEffects>;
  readonly tempoBpm: number;
  readonly masterGain: number;
  readonly muteOutput: boolean;
  readonly notesByTrack: NotesByTrack;
}

export interface PlanRefreshRequest {
  readonly store: PlaybackProjectState;
  /** The transport and the controls as they were when the refresh was asked for. */
  readonly owners: PlaybackStateOwners;
  readonly liveOwners: PlaybackStateOwners;
  readonly player: MultiTrackPlayer;
  readonly notesByTrack: NotesByTrack;
  readonly playbackPlanNotesMode: PlaybackPlanNotesMode;
}

/** What a plan was made for. */
export interface PlanIdentity {
  readonly projectId: string;
  readonly audioGeneration: number;
  readonly tempoBpm: number;
  readonly playbackPlanNotesMode: PlaybackPlanNotesMode;
}

export interface UtilityToneRequest {
  readonly frequencyHz: number;
  readonly gain: number;
  readonly durationSeconds: number;
  /** On the page's audio clock. */
  readonly startTimeSeconds: number;
  /** Tones of a group are taken back together. */
  readonly scheduleGroupId: string;
}

/**
 * All that the page asks of the audio host to play: one object, made when the engine is first needed. What answers with a
 * boolean says whether it succeeded, and never throws.
 */
export interface PlaybackBridge extends PlayerBridge, RoutingBuilder<MultiTrackPlayer> {
  readonly engineKind: "sidecar";

  // Readiness.
  isReady(): boolean;
  /** Ready, with its device open at the rate that the engine was configured for. */
  isLivePlaybackEngineReady(): boolean;
  isDisposed(): boolean;
  initialize(): Promise<boolean>;
  waitForProcessorRunning(timeoutMs?: number): Promise<boolean>;
  ensureProcessorRunningForMonitor(player: MultiTrackPlayer, timeoutMs?: number, force?: boolean): Promise<boolean>;
  refreshOutputConfiguration(timeoutMs?: number): Promise<boolean>;
  attachToPlayer(player: MultiTrackPlayer): void;
  getDiagnostics(): SidecarDiagnostics | null;
  getHealth(): EngineHealth;

  // The transport. Times are on the page's audio clock.
  updatePlaybackScheduleAnchor(audioStartTime: number, now: number): void;
  onPlaybackStart(positionBeats?: number, timeSeconds?: number): Promise<boolean>;
  /** The callback hears whether all voices have ended by then. */
  onPlaybackStop(onSettled?: (isClean: boolean) => void): void;
  awaitStopCleanup(): Promise<void>;
  playbackPlanFence(): PlanTransportFence | null;
  setPlaybackLoopRegion(isEnabled: boolean, startBeats: number, endBeats: number): void;

  // Live notes and controls.
  /** The velocity goes from 0 to 127. */
  noteOn(trackId: string, pitch: number, velocity: number): void;
  noteOff(trackId: string, pitch: number): void;
  prepareMonitorInstrument(trackId: string): void;
  setSynthModWheel(trackId: string, value: number): void;
  setSynthPitchBend(trackId: string, value: number): void;
  resyncDelaySyncEffects(tempoBpm: number): void;
  sendCommandsAndAwait(
    commands: readonly AudioEngineCommand[],
    label?: string,
    options?: Pick<SendOptions, "softDrop">,
  ): Promise<boolean>;

  // The track graph.
  getRoutingForTrack(trackId: string): EngineTrackRouting | undefined;
  syncProjectTracks(request: TrackSyncRequest): Promise<boolean>;
  wireTracksForPlayback(request: TrackWireRequest): Promise<BridgeResult>;
  wireChangedTracksForPlayback(
    request: TrackWireRequest & { readonly trackIds: readonly string[] },
  ): Promise<BridgeResult>;
  refreshNoteBuffersForPlayback(
    player: MultiTrackPlayer,
    notesByTrack: NotesByTrack,
    options?: Pick<TrackWireRequest, "fullPreloadTrackIds">,
  ): Promise<boolean>;
  prepareMonitorSamplerTrack(request: MonitorTrackRequest): Promise<BridgeResult>;
  prepareAuditionTrack(request: Pick<MonitorTrackRequest, "player" | "trackId" | "presetId">): Promise<boolean>;
  collectUnusedSampleAssets(player: MultiTrackPlayer): void;
  awaitSynthPatchesReady(trackIds: readonly string[]): Promise<void>;
  getMissingSynthSampleIds(trackId: string): readonly string[];

  // The plan.
  requestPlaybackAudio(request: PlaybackAudioRequest): Promise<BridgeResult>;
  refreshPlaybackPlanFromProject(request: PlanRefreshRequest): Promise<BridgeResult>;
  installPlaybackPlan(plan: PlaybackPlan): Promise<BridgeResult>;
  hasCurrentPlaybackPlan(identity: PlanIdentity): boolean;

  // Clicks.
  scheduleUtilitySyntheticTone(request: UtilityToneRequest): Promise<boolean>;
  stopUtilitySyntheticTones(scheduleGroupId: string): void;

  // The end of a graph.
  prepareForStructuralGraphReset(label?: string): Promise<boolean>;
  resetForProjectSwitch(): Promise<void>;
  disposeAsync(): Promise<void>;
}

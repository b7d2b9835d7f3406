import type { SidecarDiagnostics } from "@corvane/agent";
import type { reportPlaybackAssets } from "@corvane/page/appState";
import {
  CommandBatchQueue,
  DropoutWindow,
  type OutputIoPreferences,
  PlanApplyLagTracker,
  SidecarClient,
  type SidecarTransport,
} from "../host/index.ts";
import type { DesiredPlaybackRuntime, PlaybackProjectState, RoutingBuilder } from "../plans/index.ts";
import type { PlaybackRefreshResult, ResolveSamplePath } from "../sampler/index.ts";
import { BridgeState } from "./bridgeState.ts";
import { UtilityTonePlayer } from "./clicks/utilityTonePlayer.ts";
import { DeviceBootstrap } from "./device/deviceBootstrap.ts";
import { EngineReadiness } from "./device/engineReadiness.ts";
import { LiveControls } from "./live/liveControls.ts";
import { LiveEffects } from "./live/liveEffects.ts";
import { MonitorInput } from "./live/monitorInput.ts";
import { PlanFollowUp } from "./overlays/planFollowUp.ts";
import { SynthPatches } from "./overlays/synthPatches.ts";
import { PlaybackPlanInstaller } from "./plan/playbackPlanInstaller.ts";
import type { MultiTrackPlayer } from "./player/multiTrackPlayer.ts";
import { ScheduleAnchors } from "./start/scheduleAnchors.ts";
import { PlaybackStopController } from "./stop/playbackStopController.ts";
import { SidecarSynthSampleSession } from "./synth/sidecarSynthSampleSession.ts";
import { SynthPatchSidecarSync } from "./synth/synthPatchSidecarSync.ts";
import { type BlockedSynthNote, SynthVoiceSession } from "./synth/synthVoiceSession.ts";
import { GraphQuiet } from "./teardown/graphQuiet.ts";
import type { EngineEffectOptions } from "./tracks/engineEffects.ts";
import { EngineTrackIds } from "./tracks/engineTrackIds.ts";
import { ProjectTrackSync } from "./tracks/projectTrackSync.ts";
import { TrackWirePrep } from "./tracks/trackWirePrep.ts";

export interface SidecarPlaybackBridgeOptions extends EngineEffectOptions {
  readonly transport: SidecarTransport;
  readonly resolveSamplePath: ResolveSamplePath;
  readonly resolveOutputIo?: () => Promise<OutputIoPreferences | null>;
  /** In place of the one that the user prefers. */
  readonly sampleRate?: number;
  readonly readDesiredRuntime: () => DesiredPlaybackRuntime;
  /** In place of the project that is open in the page. */
  readonly readProjectState?: () => PlaybackProjectState;
  /** The page shows edits that no plan can have yet. */
  readonly isAheadOfStore?: () => boolean;
  readonly isAssetLocallyPresent?: (projectId: string, assetId: string) => Promise<boolean>;
  readonly reportAssets?: typeof reportPlaybackAssets;
  /** Plans are built in turn with whatever else changes the engine's tracks. */
  readonly serializePlanBuilds?: <Result>(build: () => Promise<Result>) => Promise<Result>;
  /** Null when nothing plays. */
  readonly adoptWhilePlaying?: () => Promise<PlaybackRefreshResult> | null;
  /** The engine has told of itself, or a plan has failed or no longer does. */
  readonly onDiagnostics?: () => void;
  /** Not called while the host starts anew by itself: the page says so already. */
  readonly onFatalError?: (error: Error) => void;
  readonly onSynthSampleNoteOnBlocked?: (
    note: BlockedSynthNote & { readonly reason?: "loading" | "unavailable" },
  ) => void;
}

/**
 * All parts of the bridge, by which they know each other. A part takes `Pick<BridgeParts, …>` of those that it uses. They
 * are made one after the other, so a part reads the others only when it needs them, and never in its constructor.
 */
export class BridgeParts {
  readonly options: SidecarPlaybackBridgeOptions;
  /** The bridge itself. */
  readonly routingBuilder: RoutingBuilder<MultiTrackPlayer>;
  readonly state = new BridgeState();
  readonly dropouts = new DropoutWindow();
  readonly planLag = new PlanApplyLagTracker();
  readonly client: SidecarClient;
  readonly sampleSession: SidecarSynthSampleSession;
  readonly commandBatch: CommandBatchQueue;
  readonly patchSync: SynthPatchSidecarSync;
  readonly patches: SynthPatches;
  readonly voices: SynthVoiceSession;
  readonly monitorInput: MonitorInput;
  readonly controls: LiveControls;
  readonly effects: LiveEffects;
  readonly engineTrackIds: EngineTrackIds;
  readonly trackSync: ProjectTrackSync;
  readonly playbackStop: PlaybackStopController;
  readonly quiet: GraphQuiet;
  readonly anchors: ScheduleAnchors;
  readonly utilityTone: UtilityTonePlayer;
  readonly wirePrep: TrackWirePrep;
  readonly planFollowUp: PlanFollowUp;
  readonly planInstaller: PlaybackPlanInstaller;
  readonly bootstrap: DeviceBootstrap;
  readonly readiness: EngineReadiness;

  constructor(options: SidecarPlaybackBridgeOptions, routingBuilder: RoutingBuilder<MultiTrackPlayer>) {
    this.options = options;
    this.routingBuilder = routingBuilder;
    this.client = new SidecarClient({
      transport: options.transport,
      onDiagnostics: (diagnostics) => this.#hearDiagnostics(diagnostics),
      onHostRestarted: () => {
        this.state.configuredSampleRate = null;
        this.effects.clear();
        this.planLag.reset();
      },
    });
    this.sampleSession = new SidecarSynthSampleSession(this);
    this.commandBatch = new CommandBatchQueue({
      client: this.client,
      isDisposed: () => this.state.isDisposed,
      isSampleSessionCurrent: (generation) => this.sampleSession.isSessionCurrent(generation),
      getScheduleTimes: () => this.anchors.times,
      onBatchFailure: (label, message) => this.readiness.reportCommandBatchFailure(label, message),
    });
    this.patchSync = new SynthPatchSidecarSync(this);
    this.patches = new SynthPatches(this);
    this.voices = new SynthVoiceSession(this);
    this.monitorInput = new MonitorInput(this);
    this.controls = new LiveControls(this);
    this.effects = new LiveEffects(this);
    this.engineTrackIds = new EngineTrackIds(this);
    this.trackSync = new ProjectTrackSync(this);
    this.playbackStop = new PlaybackStopController(this);
    this.quiet = new GraphQuiet(this);
    this.anchors = new ScheduleAnchors(this);
    this.utilityTone = new UtilityTonePlayer(this);
    this.wirePrep = new TrackWirePrep(this);
    this.planFollowUp = new PlanFollowUp(this);
    this.planInstaller = new PlaybackPlanInstaller(this);
    this.bootstrap = new DeviceBootstrap(this);
    this.readiness = new EngineReadiness(this);
  }

  #hearDiagnostics(diagnostics: SidecarDiagnostics): void {
    const now = performance.now();
    this.dropouts.record(diagnostics, now);
    this.planLag.record(diagnostics, now);
    this.utilityTone.observeDiagnostics(diagnostics);
    this.options.onDiagnostics?.();
  }
}

import type { AudioEngineCommand } from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import type { CommandBatchQueue, SendOptions, SidecarClient } from "../../host/index.ts";
import { PlaybackStopController } from "../stop/playbackStopController.ts";

interface GraphQuietOptions {
  readonly client: Pick<SidecarClient, "isStarted">;
  readonly commandBatch: Pick<CommandBatchQueue, "sendAndAwait">;
  readonly playbackStop: Pick<
    PlaybackStopController,
    | "buildPlaybackStopCommands"
    | "clearPendingStop"
    | "hasAnyVoiceResidue"
    | "hasPendingStop"
    | "waitForPlaybackResidueCleared"
  >;
  readonly buildSilenceSyntheticSourceCommands: () => readonly AudioEngineCommand[];
  readonly clearScheduleAnchors: () => void;
  readonly clearHostPlaybackPlan: () => Promise<void>;
  readonly isSampleSessionCurrent: (generation: number | undefined) => boolean;
  /** The engine holds samples, or hands hold notes. */
  readonly isInUse: () => boolean;
  readonly clearVoiceTracking: () => void;
}

type QuietOptions = Pick<SendOptions, "generation" | "allowDisposed">;

/** Silences the engine before its tracks are built anew, so that nothing of the old ones sounds on in the new ones. */
export class GraphQuiet {
  readonly #options: GraphQuietOptions;

  constructor(options: GraphQuietOptions) {
    this.#options = options;
  }

  async needsGraphMutationQuiesce(): Promise<boolean> {
    const { isInUse, playbackStop } = this.#options;
    return isInUse() || playbackStop.hasPendingStop() || (await playbackStop.hasAnyVoiceResidue());
  }

  async prepareForStructuralGraphReset(label = "structural-graph-reset"): Promise<boolean> {
    return !(await this.needsGraphMutationQuiesce()) || this.quiesceForGraphMutation(label);
  }

  /**
   * The master stays silent: whatever is played next opens it again. Of a sample session that is over, nothing is sent.
   */
  async quiesceForGraphMutation(label: string, options: QuietOptions = {}): Promise<boolean> {
    const { client, commandBatch, playbackStop, clearScheduleAnchors, clearHostPlaybackPlan } = this.#options;
    const send = (commands: readonly AudioEngineCommand[], step: string) =>
      commandBatch.sendAndAwait(commands, `${label}:${step}`, options);
    playbackStop.clearPendingStop();
    clearScheduleAnchors();
    if (!client.isStarted()) {
      this.#forgetVoices(options);
      return true;
    }
    const rampMs = PlaybackStopController.STOP_FADE_MS;
    const hasFaded = await send([{ type: "set_master", gain: 0, rampMs }], "fade-master");
    await sleep(PlaybackStopController.STOP_FLUSH_DELAY_MS);
    const hasStopped = await send(playbackStop.buildPlaybackStopCommands(), "playback-stop");
    await clearHostPlaybackPlan();
    await playbackStop.waitForPlaybackResidueCleared();
    const isEmpty = await send(this.#buildRemainingSessionTeardownCommands(), "session-teardown");
    this.#forgetVoices(options);
    return hasFaded && hasStopped && isEmpty;
  }

  #buildRemainingSessionTeardownCommands(): readonly AudioEngineCommand[] {
    return [
      { type: "clear_scheduled_commands" },
      ...this.#options.buildSilenceSyntheticSourceCommands(),
      ...(["monitor", "playback"] as const).flatMap((voiceScope): AudioEngineCommand[] => [
        { type: "kill_sampler_voices", voiceScope, resetTails: true },
        { type: "kill_synth_voices", voiceScope, resetTails: true },
      ]),
    ];
  }

  /** Unless they belong to a newer wiring by now. */
  #forgetVoices({ generation, allowDisposed }: QuietOptions): void {
    if (allowDisposed || this.#options.isSampleSessionCurrent(generation)) this.#options.clearVoiceTracking();
  }
}

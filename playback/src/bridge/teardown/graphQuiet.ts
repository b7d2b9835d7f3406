/*
 * Checks whether anything may still sound in the engine and, if so, brings it to silence in a
 * fixed order: fade the master, stop playback, clear the host's plan, wait for the residue to go,
 * then kill the remaining voices. A refused step doesn't end the sequence; it makes the final
 * result false.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import type { SendOptions } from "../../host/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import { PlaybackStopController } from "../stop/playbackStopController.ts";

type Parts = Pick<
  BridgeParts,
  | "anchors"
  | "client"
  | "commandBatch"
  | "monitorInput"
  | "planInstaller"
  | "playbackStop"
  | "sampleSession"
  | "utilityTone"
  | "voices"
>;

type QuietOptions = Pick<SendOptions, "generation" | "allowDisposed">;

/** Silences the engine before its tracks are built anew, so that nothing of the old ones sounds on in the new ones. */
export class GraphQuiet {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  async needsGraphMutationQuiesce(): Promise<boolean> {
    const { monitorInput, playbackStop, sampleSession, voices } = this.#parts;
    // These checks need no waiting. The voice residue is asked for last, and only if nothing
    // before it has settled the answer.
    const isInUse =
      sampleSession.registeredAssetCount > 0 || voices.trackedCount > 0 || monitorInput.heldTrackIds.size > 0;
    return isInUse || playbackStop.hasPendingStop() || (await playbackStop.hasAnyVoiceResidue());
  }

  async prepareForStructuralGraphReset(label = "structural-graph-reset"): Promise<boolean> {
    // True means that the reset may go ahead, also when there was nothing to silence.
    return !(await this.needsGraphMutationQuiesce()) || this.quiesceForGraphMutation(label);
  }

  /**
   * The master stays silent: whatever is played next opens it again. Of a sample session that is over, nothing is sent.
   */
  async quiesceForGraphMutation(label: string, options: QuietOptions = {}): Promise<boolean> {
    const { anchors, client, commandBatch, planInstaller, playbackStop } = this.#parts;
    const send = (commands: readonly AudioEngineCommand[], step: string) =>
      commandBatch.sendAndAwait(commands, `${label}:${step}`, options);
    playbackStop.clearPendingStop();
    anchors.clear();
    // An engine that isn't started has nothing to fade or stop, so dropping the page's own records
    // counts as success.
    if (!client.isStarted()) {
      this.#forgetVoices(options);
      return true;
    }
    const rampMs = PlaybackStopController.STOP_FADE_MS;
    const hasFaded = await send([{ type: "set_master", gain: 0, rampMs }], "fade-master");
    // Gives the fade time to run; stop commands sent at once would cut into it.
    await sleep(PlaybackStopController.STOP_FLUSH_DELAY_MS);
    const hasStopped = await send(playbackStop.buildPlaybackStopCommands(), "playback-stop");
    await planInstaller.clearHostPlan();
    await playbackStop.waitForPlaybackResidueCleared();
    const isEmpty = await send(this.#buildRemainingSessionTeardownCommands(), "session-teardown");
    this.#forgetVoices(options);
    return hasFaded && hasStopped && isEmpty;
  }

  /**
   * Covers both scopes, as monitored notes can sound without playback: two scopes with a sampler
   * and a synth command each make four kills.
   */
  #buildRemainingSessionTeardownCommands(): readonly AudioEngineCommand[] {
    return [
      { type: "clear_scheduled_commands" },
      ...this.#parts.utilityTone.buildSilenceSyntheticSourceCommands(),
      ...(["monitor", "playback"] as const).flatMap((voiceScope): AudioEngineCommand[] => [
        { type: "kill_sampler_voices", voiceScope, resetTails: true },
        { type: "kill_synth_voices", voiceScope, resetTails: true },
      ]),
    ];
  }

  /** Forgets the live voices, unless they belong to a newer wiring by now. */
  #forgetVoices({ generation, allowDisposed }: QuietOptions): void {
    const { monitorInput, sampleSession } = this.#parts;
    // With allowDisposed the generation isn't compared, and the tracking is cleared in any case.
    if (allowDisposed || sampleSession.isSessionCurrent(generation)) monitorInput.clearVoiceTracking();
  }
}

import type { AudioEngineCommand } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { BridgeState } from "../bridgeState.ts";
import type { SynthPatches } from "../overlays/synthPatches.ts";
import type { SynthVoiceSession } from "../synth/synthVoiceSession.ts";

interface MonitorInputOptions {
  readonly state: BridgeState;
  readonly voices: Pick<SynthVoiceSession, "sendNoteOn" | "sendNoteOff">;
  readonly patches: Pick<SynthPatches, "hasPending" | "ensureFlushed">;
  readonly sendCommands: (commands: readonly AudioEngineCommand[]) => void;
}

/** What hands play on the engine's tracks. */
export class MonitorInput {
  readonly #options: MonitorInputOptions;
  /** The pitches of each track. */
  readonly #held = new Map<string, Set<number>>();

  constructor(options: MonitorInputOptions) {
    this.#options = options;
  }

  get heldTrackIds(): ReadonlySet<string> {
    return new Set(this.#held.keys());
  }

  noteOn(trackId: string, pitch: number, velocity: number): void {
    const { state, voices, patches, sendCommands } = this.#options;
    if (state.isDisposed) return;
    const routing = state.wiredTracks.routingOf(trackId);
    if (!routing) {
      pageLogger.warn("[SidecarPlaybackBridge] noteOn ignored: track is not wired", { trackId, pitch });
      return;
    }
    this.#held.set(trackId, (this.#held.get(trackId) ?? new Set()).add(pitch));
    // A stop may have left it faded.
    sendCommands([{ type: "set_master", gain: state.masterGain, rampMs: 0 }]);
    if (routing.isSynthetic) {
      voices.sendNoteOn({
        trackId,
        pitch,
        velocity,
        voiceScope: "monitor",
        timeSeconds: this.#startSeconds(),
        ...(patches.hasPending(trackId) && { beforeDispatch: () => patches.ensureFlushed([trackId]) }),
      });
      return;
    }
    state.player?.getTrackState(trackId)?.node?.triggerAttack(pitch, velocity / 127, liveNoteId(trackId, pitch));
  }

  /** The track may have got another kind of instrument since, or have gone: the key is up all the same. */
  noteOff(trackId: string, pitch: number): void {
    const { state, voices } = this.#options;
    const pitches = this.#held.get(trackId);
    pitches?.delete(pitch);
    if (pitches?.size === 0) this.#held.delete(trackId);
    voices.sendNoteOff({ trackId, pitch, timeSeconds: this.#startSeconds() });
    state.player?.getTrackState(trackId)?.node?.triggerRelease(pitch, liveNoteId(trackId, pitch));
  }

  clear(): void {
    this.#held.clear();
  }

  /** At once; without a player, nothing tells the engine's clock from the page's. */
  #startSeconds(): number | undefined {
    return this.#options.state.player ? undefined : 0;
  }
}

const liveNoteId = (trackId: string, pitch: number): string => `${trackId}:live:${pitch}`;

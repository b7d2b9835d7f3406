import { pageLogger } from "@corvane/page/log";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<BridgeParts, "commandBatch" | "patches" | "state" | "voices">;

/** What hands play on the engine's tracks. */
export class MonitorInput {
  readonly #parts: Parts;
  /** By track, the pitches whose keys are down. */
  readonly #held = new Map<string, Set<number>>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get heldTrackIds(): ReadonlySet<string> {
    return new Set(this.#held.keys());
  }

  hasLiveMonitorInput(): boolean {
    return this.#held.size > 0 || this.#parts.voices.hasLiveMonitorInput();
  }

  noteOn(trackId: string, pitch: number, velocity: number): void {
    const { commandBatch, patches, state, voices } = this.#parts;
    if (state.isDisposed) return;
    const routing = state.wiredTracks.routingOf(trackId);
    if (!routing) {
      pageLogger.warn("[SidecarPlaybackBridge] noteOn ignored: track is not wired", { trackId, pitch });
      return;
    }
    this.#held.set(trackId, (this.#held.get(trackId) ?? new Set()).add(pitch));
    // A stop may have left the master faded out.
    commandBatch.send([{ type: "set_master", gain: state.masterGain, rampMs: 0 }]);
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
    const { state, voices } = this.#parts;
    const pitches = this.#held.get(trackId);
    pitches?.delete(pitch);
    if (pitches?.size === 0) this.#held.delete(trackId);
    voices.sendNoteOff({ trackId, pitch, timeSeconds: this.#startSeconds() });
    state.player?.getTrackState(trackId)?.node?.triggerRelease(pitch, liveNoteId(trackId, pitch));
  }

  /** Forgets every note that is played live, also those that have ended in the engine by themselves. */
  clearVoiceTracking(): void {
    this.#parts.voices.clearAll();
    this.#held.clear();
  }

  /** At once; without a player, nothing tells the engine's clock from the page's. */
  #startSeconds(): number | undefined {
    return this.#parts.state.player ? undefined : 0;
  }
}

const liveNoteId = (trackId: string, pitch: number): string => `${trackId}:live:${pitch}`;

import type { MultiTrackPlayer } from "./player/multiTrackPlayer.ts";
import { WiredTracks } from "./tracks/wiredTracks.ts";

/** Long enough that a turned control doesn't crackle. */
const RAMP_MS = 10;
const DEFAULT_TEMPO_BPM = 120;

/** What the bridge's parts share: the player, and what the engine has been told. */
export class BridgeState {
  player: MultiTrackPlayer | null = null;
  isDisposed = false;
  /** The master's level, to which every fade comes back. */
  masterGain = 0.9;
  /** The rate at which the engine is known to run. */
  configuredSampleRate: number | null = null;
  /** After a command has failed: whatever the engine says of itself, it has to be configured anew. */
  mustConfigure = false;
  readonly wiredTracks = new WiredTracks();
  /** By track, the preset that it has in the installed plan. */
  plannedPresetIds: ReadonlyMap<string, string> = new Map();

  get isPlaying(): boolean {
    return this.player?.isPlaying ?? false;
  }

  get tempoBpm(): number {
    return this.player?.transport.tempo ?? DEFAULT_TEMPO_BPM;
  }

  /** How long a live change takes. While nothing plays, there is nothing to smooth. */
  get rampMs(): number {
    return this.isPlaying ? RAMP_MS : 0;
  }
}

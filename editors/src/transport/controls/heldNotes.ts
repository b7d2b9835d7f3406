/*
 * Sounds notes on a track's monitor while their keys are held. noteOn stores a token for the
 * stroke, waits until the track is ready and plays only if that token is still current. noteOff
 * removes the token at once, so a wait that ends later finds its key up.
 */
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import {
  ensureMonitorTrackReady,
  getIdlePreloadInFlight,
  isMonitorTrackReady,
  isSidecarAudioEngineUnavailableError,
} from "@corvane/playback/player";

/** Notes that a hand plays. A key that goes up before its track is ready never sounds. */
export class HeldNotes {
  readonly #player: MultiTrackPlayer;
  /** Another stroke of the same key is another one. */
  readonly #strokes = new Map<string, symbol>();

  constructor(player: MultiTrackPlayer) {
    this.#player = player;
  }

  async noteOn(trackId: string, pitch: number, velocity = 100): Promise<void> {
    if (!trackId) return;
    // With a new symbol for each stroke, down, up and down again on one key leaves the first wait
    // with a token that no longer matches, and only the second stroke can sound.
    const [key, stroke] = [keyOf(trackId, pitch), Symbol()];
    this.#strokes.set(key, stroke);
    try {
      const isReady = await this.#makeReady(trackId, () => this.#strokes.get(key) === stroke);
      if (isReady) await this.#player.monitorNotes.noteOn(trackId, pitch, velocity);
    } catch (error) {
      if (isSidecarAudioEngineUnavailableError(error)) return;
      pageLogger.error("[useMultiTrackPlayback] monitor prep failed:", error);
    }
  }

  noteOff(trackId: string, pitch: number): void {
    this.#strokes.delete(keyOf(trackId, pitch));
    this.#player.monitorNotes.noteOff(trackId, pitch);
  }

  async #makeReady(trackId: string, isHeld: () => boolean): Promise<boolean> {
    await getIdlePreloadInFlight();
    const store = getAppView();
    // Asked before the preparation and again after it, since key, project and track list can all
    // change during the wait.
    const isWanted = () => isHeld() && getAppView().projectId === store.projectId && isInProject(trackId);
    if (!store.projectId || !isWanted()) return false;
    if (isMonitorTrackReady(this.#player, trackId)) return true;
    return (await ensureMonitorTrackReady({ player: this.#player, trackId, store })) && isWanted();
  }
}

const keyOf = (trackId: string, pitch: number) => `${trackId}:${pitch}`;

function isInProject(trackId: string): boolean {
  const { projectId, lists } = getAppView();
  return lists.tracksByProject.get(projectId)?.includes(trackId) === true;
}

import { resumePageAudioClock } from "../../host/transport/pageAudioClock.ts";
import type { MultiTrackPlayer } from "./multiTrackPlayer.ts";

/** A key that is held. Another stroke of the same key is another note. */
export interface MonitorNote {
  /** From 0 to 127. */
  readonly velocity: number;
  /** False while the track's instrument is still loading: nothing has to be released yet. */
  isSent: boolean;
}

/** What hands play on the tracks at this moment. */
export class MonitorNotes {
  readonly #player: MultiTrackPlayer;
  readonly #notes = new Map<string, Map<number, MonitorNote>>();

  constructor(player: MultiTrackPlayer) {
    this.#player = player;
  }

  get trackIds(): readonly string[] {
    return [...this.#notes.keys()];
  }

  pitchesOf(trackId: string): readonly number[] {
    return [...(this.#notes.get(trackId)?.keys() ?? [])];
  }

  getMonitorNote(trackId: string, pitch: number): MonitorNote | undefined {
    return this.#notes.get(trackId)?.get(pitch);
  }

  /** Ends when the note was sent to the engine, or its key has gone up before. */
  async noteOn(trackId: string, pitch: number, velocity = 100): Promise<void> {
    if (trackId && !this.getMonitorNote(trackId, pitch)) await this.#strike(trackId, pitch, velocity);
  }

  noteOff(trackId: string, pitch: number): void {
    const note = this.getMonitorNote(trackId, pitch);
    this.#forget(trackId, pitch);
    if (note?.isSent) this.#player.getAudioEngineBridge()?.noteOff(trackId, pitch);
  }

  release(trackId: string): void {
    for (const pitch of this.pitchesOf(trackId)) this.noteOff(trackId, pitch);
  }

  releaseAll(): void {
    for (const trackId of this.trackIds) this.release(trackId);
  }

  /** What is held sounds on with the track's next instrument. */
  reattack(trackId: string): void {
    for (const pitch of this.pitchesOf(trackId)) {
      const { velocity } = this.getMonitorNote(trackId, pitch)!;
      this.noteOff(trackId, pitch);
      void this.#strike(trackId, pitch, velocity);
    }
  }

  async #strike(trackId: string, pitch: number, velocity: number): Promise<void> {
    const note: MonitorNote = { velocity, isSent: false };
    const notes = this.#notes.get(trackId) ?? new Map<number, MonitorNote>();
    this.#notes.set(trackId, notes.set(pitch, note));
    const isHeld = () => this.getMonitorNote(trackId, pitch) === note;
    const { counts } = this.#player;

    await resumePageAudioClock();
    // Only now does a track whose instrument is being replaced have the new one. One that was removed must stay so.
    if (isHeld()) await this.#player.prepareTrack(trackId);
    if (!isHeld()) {
      counts.monitor_drop_epoch += 1;
      return;
    }
    const state = this.#player.getTrackState(trackId);
    if (!state?.node && !state?.engineSynthetic) {
      this.#forget(trackId, pitch);
      counts.monitor_drop_no_node += 1;
      return;
    }
    note.isSent = true;
    const bridge = this.#player.getAudioEngineBridge();
    bridge?.prepareMonitorInstrument(trackId);
    bridge?.noteOn(trackId, pitch, velocity);
  }

  #forget(trackId: string, pitch: number): void {
    const notes = this.#notes.get(trackId);
    notes?.delete(pitch);
    if (notes?.size === 0) this.#notes.delete(trackId);
  }
}

import type { SharedVoices } from "./instrument.ts";
import { Track, type TrackFeed } from "./track.ts";

/** The engine's tracks. Each is created when its id is first used. */
export class TrackList {
  /** In the order in which they are mixed. Tracks that have been removed stay until they have faded out. */
  all: readonly Track[] = [];
  readonly #byId = new Map<number, Track>();
  readonly #shared: SharedVoices;
  readonly #plays: (trackId: number) => boolean;
  readonly #feedOf: (trackId: number) => TrackFeed | undefined;
  #latencyFrames = 0;

  constructor(
    shared: SharedVoices,
    plays: (trackId: number) => boolean,
    feedOf: (trackId: number) => TrackFeed | undefined,
  ) {
    this.#shared = shared;
    this.#plays = plays;
    this.#feedOf = feedOf;
  }

  get(id: number): Track {
    const present = this.#byId.get(id);
    if (present) return present;
    const feed = this.#feedOf(id);
    const track = new Track(id, this.#shared, !feed && this.#plays(id));
    if (feed) {
      // A removed track with the same id may still be fading out. Its sound comes from the same feed.
      for (const other of this.all) if (other.id === id) other.endFeed();
      track.feed = feed;
    }
    track.alignBy(this.#latencyFrames);
    this.#byId.set(id, track);
    this.all = [...this.all, track];
    return track;
  }

  /** How far their sound is behind the transport. */
  get latencyFrames(): number {
    return this.#latencyFrames;
  }

  find(id: number): Track | undefined {
    return this.#byId.get(id);
  }

  remove(id: number): void {
    this.#byId.get(id)?.leave();
    this.#byId.delete(id);
    this.settle();
  }

  clear(): void {
    for (const id of [...this.#byId.keys()]) this.remove(id);
  }

  /** How a sum is rounded depends on the order, so a project's tracks are always mixed in the same one. */
  putFirst(ids: readonly number[]): void {
    const first = ids.map((id) => this.get(id));
    this.all = [...first, ...this.all.filter((track) => !first.includes(track))];
  }

  /** Applies the solo and the latency compensation. To be called whenever a mixer or an effect has changed. */
  settle(): void {
    const present = [...this.#byId.values()];
    const hasSolo = present.some(({ fader }) => fader.mix.solo);
    const planned = Math.max(0, ...present.map(({ plannedLatency }) => plannedLatency ?? 0));
    const longest = Math.max(0, ...present.map((track) => track.unplannedLatency(planned)));
    this.#latencyFrames = planned + longest;
    for (const track of present) {
      // Metronomes and auditions don't stand in the mixer, so nobody could give them the solo too.
      track.fader.isOutsideSolo = hasSolo && track.hasMixer && !track.fader.mix.solo;
      track.instrument.isUnheard = track.fader.isShut;
      track.alignBy(longest - track.unplannedLatency(planned));
    }
  }

  setTempo(beatsPerMinute: number): void {
    this.#shared.beatsPerMinute = beatsPerMinute;
    for (const { instrument } of this.all) instrument.followTempo();
  }

  dropGone(): void {
    // Asked after every block, and hardly ever true.
    if (!this.all.some(({ isGone }) => isGone)) return;
    const { gone = [], present = [] } = Object.groupBy(this.all, ({ isGone }) => (isGone ? "gone" : "present"));
    this.all = present;
    for (const track of gone) track.release();
  }
}

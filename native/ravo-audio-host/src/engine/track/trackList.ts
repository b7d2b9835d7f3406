import type { SharedVoices } from "./instrument.ts";
import { Track, type TrackFeed } from "./track.ts";

/** The engine's tracks. One that is named for the first time is there from then on. */
export class TrackList {
  /** In the order in which they are added up. Those that have been taken away stay until they have faded out. */
  all: readonly Track[] = [];
  readonly #byId = new Map<number, Track>();
  readonly #shared: SharedVoices;
  readonly #plays: (trackId: number) => boolean;
  readonly #feedOf: (trackId: number) => TrackFeed | undefined;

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
      // What is left of one that had the number before comes the same way.
      for (const other of this.all) if (other.id === id) other.endFeed();
      track.feed = feed;
    }
    this.#byId.set(id, track);
    this.all = [...this.all, track];
    return track;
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

  /** Sums depend on their order, so a project's tracks have the same one wherever it is played. */
  putFirst(ids: readonly number[]): void {
    const first = ids.map((id) => this.get(id));
    this.all = [...first, ...this.all.filter((track) => !first.includes(track))];
  }

  /** To be called whenever a mixer or an effect has changed. */
  settle(): void {
    const present = [...this.#byId.values()];
    const hasSolo = present.some(({ fader }) => fader.mix.solo);
    const longest = Math.max(0, ...present.map(({ unplannedLatency }) => unplannedLatency));
    for (const track of present) {
      // Metronomes and auditions have no mixer in which they could be given the solo.
      track.fader.isOutsideSolo = hasSolo && track.hasMixer && !track.fader.mix.solo;
      track.alignBy(longest - track.unplannedLatency);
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

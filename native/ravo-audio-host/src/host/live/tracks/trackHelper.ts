import { type MessagePort, receiveMessageOnPort } from "node:worker_threads";
import type { AudioEngineCommandBatch, PlanTransportFence } from "@corvane/agent/audioEngine";
import { narrowTracks } from "../../../engine/offline/narrowTracks.ts";
import type { PreparedPlan } from "../../../engine/plan/preparePlan.ts";
import type { StereoBlock } from "../../../engine/stereoBlock.ts";
import type { Track, TrackFeed } from "../../../engine/track/track.ts";
import type { InstrumentSample } from "../../../sampler/samplerVoice.ts";
import type { EngineState } from "../engineState.ts";
import {
  ANSWERS,
  DONE,
  newTrackShare,
  ORDERED,
  ORDERS,
  type SharedTrack,
  type TrackShare,
  tell,
} from "./trackShare.ts";

/** What a helper is told, in the order in which the engine itself was told it. */
export type HelperMessage =
  | { task: "start"; state: EngineState; share: TrackShare }
  | { task: "rest" }
  | { task: "skipBlocks"; blocks: number }
  | { task: "applyBatch"; batch: AudioEngineCommandBatch }
  | { task: "prepareTracks"; tracks: readonly Pick<PreparedPlan["tracks"][number], "id" | "effects" | "instrument">[] }
  | { task: "setPlan"; plan: PreparedPlan | null; fence: PlanTransportFence }
  | { task: "addSample"; sample: InstrumentSample }
  | { task: "removeSample"; id: number }
  | { task: "clearMemory" }
  | { task: "describe" };

/** The ends of the line to a helper. */
export interface HelperLine {
  readonly port: MessagePort;
  readonly counters: Int32Array;
}

/**
 * A helper that has made no progress at so many checks hangs. Checks are counted and not time, since machines sleep.
 */
const MAX_LOOKS = 5;
const LOOK_MS = 1000;
/** How often a wait polls before it blocks the thread: blocking and waking up takes longer than most waits. */
const SPINS = 2000;

/** The engine's side of a thread that plays some of its tracks. */
export class TrackHelper {
  readonly feeds = new Map<number, TrackFeed>();
  readonly #port: MessagePort;
  readonly #counters: Int32Array;
  #ordered = 0;
  #orderStart = 0;
  /** The block that is being played. */
  #block = 0;
  /** The block's first frame in the shared memory. */
  #from = 0;
  #looks = 0;

  constructor({ port, counters }: HelperLine) {
    this.#port = port;
    this.#counters = counters;
  }

  start(state: EngineState, ids: readonly number[]): void {
    const share = newTrackShare(ids);
    this.feeds.clear();
    for (const [index, track] of share.tracks.entries()) this.feeds.set(track.id, this.#feedOf(track, share, index));
    const plan = state.plan && narrowTracks(state.plan, (id) => this.feeds.has(id));
    this.tell({ task: "start", state: { ...state, plan }, share });
  }

  tell(message: HelperMessage): void {
    this.#port.postMessage(message);
    tell(this.#counters, ORDERS);
  }

  /** Waits for the helper's answer to the last message. */
  answer<Answer>(): Answer {
    for (;;) {
      const seen = Atomics.load(this.#counters, ANSWERS);
      const received = receiveMessageOnPort(this.#port);
      if (received) return received.message as Answer;
      this.#wait(ANSWERS, seen);
    }
  }

  /** Orders blocks from the helper. All of them have to be played before the next order. */
  order(blocks: number): void {
    if (this.#block < this.#ordered) return;
    this.#from = 0;
    this.#orderStart = this.#ordered;
    this.#ordered += blocks;
    Atomics.store(this.#counters, ORDERED, this.#ordered);
    tell(this.#counters, ORDERS);
  }

  beginBlock(): void {
    if (this.#block === this.#ordered) this.order(1);
    this.#block++;
  }

  /** Ends the current block, even if its sound wasn't used: the next message applies after it. */
  endBlock(frames: number): void {
    this.#awaitBlock();
    this.#from += frames;
  }

  #feedOf({ sound, returns }: SharedTrack, { sounding, tracks }: TrackShare, index: number): TrackFeed {
    const isSounding = () => {
      const block = Math.max(0, this.#block - this.#orderStart - 1);
      return Atomics.load(sounding, block * tracks.length + index) === 1;
    };
    return {
      get isSounding() {
        return isSounding();
      },
      read: (track: Track, frames: number) => {
        this.#awaitBlock();
        take(track.sound, sound, this.#from, frames);
        if (!track.returns) return;
        for (let bus = 0; bus < returns.length; bus++) take(track.returns[bus], returns[bus], this.#from, frames);
      },
    };
  }

  #awaitBlock() {
    const counters = this.#counters;
    for (let spin = 0; spin < SPINS; spin++) if (Atomics.load(counters, DONE) >= this.#block) return;
    for (let done = Atomics.load(counters, DONE); done < this.#block; done = Atomics.load(counters, DONE)) {
      this.#wait(DONE, done);
    }
  }

  #wait(place: number, seen: number) {
    if (Atomics.wait(this.#counters, place, seen, LOOK_MS) !== "timed-out") this.#looks = 0;
    // A helper can't be replaced while it plays. The studio restarts the program.
    else if (++this.#looks === MAX_LOOKS) process.exit(1);
  }
}

function take({ left, right }: StereoBlock, long: StereoBlock, from: number, frames: number) {
  for (let frame = 0; frame < frames; frame++) {
    left[frame] = long.left[from + frame];
    right[frame] = long.right[from + frame];
  }
}

import type { PlanContinuity, SetTransportCommand, SidecarTransportDiagnostics } from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { BLOCK_FRAMES } from "./parts.ts";
import { PlanStamps } from "./plan/planStamps.ts";
import type { PreparedPlan } from "./plan/preparePlan.ts";
import { steadyTempo } from "./tempoMap.ts";
import { hushFrames } from "./track/hush.ts";
import type { TrackList } from "./track/trackList.ts";
import { Transport } from "./transport.ts";

/** When the transport stops, notes may go on with their release for so long. */
const RELEASE_SECONDS = 0.2;

/** How long a start waits for its plan. The studio gives up after 3 s. */
const MAX_PLAN_WAIT_SECONDS = 2.5;

interface AwaitedStart {
  command: SetTransportCommand;
  clock: number;
  isDeferred: boolean;
}

/** Starts, stops and moves the project that is played. Its times are frames of the engine's clock. */
export class Playback {
  readonly transport: Transport;
  readonly stamps = new PlanStamps();
  fencedPlayDeferrals = 0;
  playIntentsDropped = 0;
  readonly #tracks: TrackList;
  readonly #sampleRate: number;
  readonly #isShared: boolean;
  #hasPlan = false;
  #start: AwaitedStart | null = null;
  /** The frame of the engine's clock at which notes that still sound after a stop are cut. */
  #cutClock = Number.POSITIVE_INFINITY;
  /** False while some effects of the last start may have to be made anew for the next one. */
  #isFresh = false;
  /** Until this frame of the clock, the tails of the last playback fade out; a start waits for it. */
  #hushClock = 0;
  #beatsPerSecond = 0;

  constructor(tracks: TrackList, sampleRate: number, isShared: boolean) {
    this.#tracks = tracks;
    this.#isShared = isShared;
    this.#sampleRate = sampleRate;
    this.transport = new Transport(sampleRate);
  }

  /** The next frame of the timeline; null while the transport stands still. */
  get frame(): number | null {
    return this.transport.isPlaying ? this.transport.frame : null;
  }

  /** The command of a start that still waits for its time or for its plan. */
  get awaitedStart(): SetTransportCommand | null {
    return this.#start?.command ?? null;
  }

  /** Nothing plays, nor is about to. */
  get isAtRest(): boolean {
    return !this.transport.isPlaying && this.#start === null;
  }

  /** Nothing of the last playback is left to be done, either. */
  get isSettled(): boolean {
    return this.isAtRest && this.#isFresh && this.#cutClock === Number.POSITIVE_INFINITY;
  }

  /** Takes the place of any start that is still waiting. Until its time has come, nothing plays. */
  start(command: SetTransportCommand, clock: number): void {
    this.#halt();
    for (const track of this.#tracks.all) {
      track.cutProject();
      track.effects.renew();
    }
    this.#place(command);
    const at = Math.round((command.timeSeconds ?? 0) * this.#sampleRate);
    this.#start = { command, clock: Math.max(clock, at), isDeferred: false };
  }

  /** `command` may hold the position from which the next start is to go on. */
  stop(clock: number, command?: SetTransportCommand): void {
    // A second stop must not put the cut off.
    const cutClock = Math.min(this.#cutClock, clock + Math.round(RELEASE_SECONDS * this.#sampleRate));
    this.#halt();
    for (const track of this.#tracks.all) track.stop();
    if (command) this.#place(command);
    this.#cutClock = cutClock;
  }

  /** Fades out all effect tails. */
  hush(clock: number): void {
    // Other threads may have tails that this engine doesn't know of.
    let rings = this.#isShared;
    for (const track of this.#tracks.all) if (track.hush()) rings = true;
    if (rings) this.#hushClock = clock + hushFrames(this.#sampleRate);
  }

  /** Changes over to a plan at once, also during playback. */
  setPlan(plan: PreparedPlan | null): PlanContinuity {
    const continuity = { continued: 0, retriggered: 0, released: 0, started: 0 };
    this.#hasPlan = plan !== null;
    if (plan) {
      const { frame } = this.transport;
      // A start that comes to lie a frame behind its beat would leave out the metronome's click.
      this.transport.setTempo(plan.tempo, this.#start?.command.positionBeats);
      // In another tempo, the same beat falls on another moment of a recording, even of one that stays in its place.
      if (this.transport.frame !== frame) for (const { instrument } of this.#tracks.all) instrument.regions.cutAll();
      this.#tracks.putFirst(plan.tracks.map(({ id }) => id));
    }
    const planned = new Map(plan?.tracks.map((track) => [track.id, track]));
    for (const track of this.#tracks.all) {
      if (!track.isLeaving) track.setPlan(planned.get(track.id) ?? null, this.frame, continuity);
    }
    this.#tracks.settle();
    return continuity;
  }

  /** Does what is due before a block, and returns how many frames the block may have. */
  begin(clock: number, frames: number): number {
    if (clock >= this.#cutClock) {
      this.#cutClock = Number.POSITIVE_INFINITY;
      for (const track of this.#tracks.all) track.cutProject();
    }
    if (this.#start) this.#begin(this.#start, clock);
    if (this.transport.isPlaying) this.#isFresh = false;
    else if (!this.#isFresh)
      this.#isFresh = !this.#tracks.all.some((each) => !each.isSounding && each.effects.renewOne());
    this.#followTempo();
    if (this.transport.isPlaying) return Math.min(frames, this.transport.framesToJump);
    const untilStart = this.#start ? Math.max(this.#start.clock, this.#hushClock) - clock : 0;
    return untilStart > 0 ? Math.min(frames, untilStart) : frames;
  }

  /** How many whole blocks pass, up to `most`, before something happens that concerns all tracks. */
  blocksToChange(clock: number, most: number): number {
    if (this.#start) return 1;
    const untilCut = Math.ceil((this.#cutClock - clock) / BLOCK_FRAMES);
    if (!this.transport.isPlaying) return Math.min(most, untilCut);
    return Math.min(most, untilCut, this.transport.blocksToChange(most));
  }

  end(frames: number): void {
    if (this.transport.isPlaying && this.transport.advance(frames)) this.#locate();
  }

  read(): SidecarTransportDiagnostics {
    const { isPlaying, seconds, beats } = this.transport;
    return {
      playing: isPlaying,
      transportSeconds: seconds,
      transportBeats: beats,
      fencedPlayDeferrals: this.fencedPlayDeferrals,
      playIntentsDropped: this.playIntentsDropped,
      ...this.stamps.read(),
    };
  }

  #halt() {
    this.transport.isPlaying = false;
    this.#start = null;
    this.#cutClock = Number.POSITIVE_INFINITY;
  }

  #begin(start: AwaitedStart, clock: number) {
    const { command } = start;
    if (clock < Math.max(start.clock, this.#hushClock)) return;
    if (command.planFence && !this.stamps.allows(command.planFence)) {
      if (!start.isDeferred) this.fencedPlayDeferrals++;
      start.isDeferred = true;
      if (clock - start.clock < MAX_PLAN_WAIT_SECONDS * this.#sampleRate) return;
      this.playIntentsDropped++;
      this.#start = null;
      return;
    }
    this.#start = null;
    this.transport.isPlaying = true;
    this.#locate();
  }

  #place({ positionBeats, positionSeconds, tempoBpm }: SetTransportCommand) {
    const { transport } = this;
    // A plan brings its own tempo.
    if (!this.#hasPlan && tempoBpm) transport.setTempo(steadyTempo(clampNumber(tempoBpm, 1, 999, 120)));
    if (positionBeats !== undefined) transport.frame = transport.frameAt(Math.max(0, positionBeats));
    else if (positionSeconds !== undefined) {
      transport.frame = Math.round(Math.max(0, positionSeconds) * this.#sampleRate);
    }
  }

  #locate() {
    const { frame, seconds, beats } = this.transport;
    this.#followTempo();
    for (const track of this.#tracks.all) track.locate(frame, seconds, beats);
  }

  /** Tells the tracks when the tempo has changed. */
  #followTempo() {
    const { beatsPerSecond } = this.transport;
    if (beatsPerSecond === this.#beatsPerSecond) return;
    this.#beatsPerSecond = beatsPerSecond;
    this.#tracks.setTempo(60 * beatsPerSecond);
  }
}

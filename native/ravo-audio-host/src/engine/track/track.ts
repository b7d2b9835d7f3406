import {
  EFFECT_BUS_IDS,
  type EffectDescriptor,
  type HeldAutomation,
  type PlanContinuity,
  type PlaybackAutomationTarget,
  playbackAutomationTargetIdentityKey,
  type TrackMixParams,
  type VoiceScope,
} from "@corvane/agent/audioEngine";
import { effectKindFromInstanceId } from "@corvane/sound-catalog";
import { MAX_BLOCKS_AHEAD } from "../blocksAhead.ts";
import { faderGain } from "../decibels.ts";
import { LevelMeter } from "../levelMeter.ts";
import { RenderCost, type RenderMonitor } from "../load/renderMonitor.ts";
import { BLOCK_FRAMES } from "../parts.ts";
import { NO_NOTES, type PlannedSound } from "../plan/plannedNotes.ts";
import type { PlannedTrack } from "../plan/preparePlan.ts";
import { newStereoBlock, releaseBlock, type StereoBlock, silence } from "../stereoBlock.ts";
import type { Transport } from "../transport.ts";
import { AlignmentDelay } from "./alignmentDelay.ts";
import { AUTOMATION_FRAMES, Automation, type MoveParameter } from "./automation.ts";
import { EffectChain } from "./effectChain.ts";
import { Fader } from "./fader.ts";
import { Hush } from "./hush.ts";
import { effectIdentity } from "./installedEffect.ts";
import { DEFAULT_SCOPE, Instrument, type SharedVoices } from "./instrument.ts";
import { NotePlayer } from "./notePlayer.ts";
import { readEffect } from "./readEffect.ts";
import { VoiceSchedule } from "./voiceSchedule.ts";

/** Receives a track's sound at a point on its way. */
export interface SoundSink {
  write(left: Float32Array, right: Float32Array, from: number, to: number): void;
}

/** The points at which it can be tapped: before the effects, after them, and after the fader. */
export type TrackTap = "preFx" | "postFx" | "postFader";

/** The sound of a track that another thread renders. */
export interface TrackFeed {
  readonly isSounding: boolean;
  read(track: Track, frames: number): void;
}

/** An instrument with its effects and its fader. */
export class Track {
  readonly id: number;
  readonly instrument: Instrument;
  readonly effects: EffectChain;
  readonly fader: Fader;
  readonly meter: LevelMeter;
  readonly schedule: VoiceSchedule;
  /** The latest block, or the one that is being rendered. */
  sound: StereoBlock;
  /** What the track sends to the shared buses, by the ids of these. Null until one of its effects has been on a bus. */
  returns: readonly StereoBlock[] | null = null;
  taps: Partial<Record<TrackTap, SoundSink>> = {};
  feed: TrackFeed | null = null;
  readonly voiceCost = new RenderCost();
  readonly effectCost = new RenderCost();
  /** True for tracks that stand in the mixer, unlike those for metronomes and auditions. */
  hasMixer = false;
  /** True once the track has been removed and only fades out. */
  isLeaving = false;

  /** False where another thread makes the sound: then only the settings are kept. */
  readonly isPlayed: boolean;
  readonly #monitor: RenderMonitor;
  /** One for each of the blocks that can be rendered in a row. */
  readonly #sounds: readonly StereoBlock[];
  #returns: readonly (readonly StereoBlock[])[] = [];
  readonly #notes: NotePlayer;
  readonly #automation: Automation;
  readonly #held = new Map<string, { readonly target: PlaybackAutomationTarget; readonly value: HeldAutomation }>();
  readonly #delay: AlignmentDelay;
  readonly #hush: Hush;
  /** Null until the track is first in a plan. */
  #plan: PlannedTrack | null = null;
  /** Null while the present plan doesn't have the track: it has nothing to play. */
  #planned: Pick<PlannedTrack, "latencyFrames" | "delayFrames"> | null = null;

  constructor(id: number, shared: SharedVoices, isPlayed: boolean) {
    this.id = id;
    this.isPlayed = isPlayed;
    this.#monitor = shared.monitor;
    this.#sounds = this.#newBlocks(newStereoBlock);
    this.sound = this.#sounds[0];
    this.instrument = new Instrument(shared);
    this.effects = new EffectChain(shared.sampleRate, shared.monitor, isPlayed);
    this.fader = new Fader(shared.sampleRate);
    this.#automation = new Automation(shared.sampleRate);
    this.meter = new LevelMeter(shared.sampleRate);
    this.schedule = new VoiceSchedule(this.instrument);
    this.#notes = new NotePlayer(this.instrument);
    this.#delay = new AlignmentDelay(shared.sampleRate);
    this.#hush = new Hush(shared.sampleRate);
  }

  get isSounding(): boolean {
    if (this.feed) return this.feed.isSounding;
    const isHeard = this.instrument.isSounding || !this.fader.isSilent || this.#hush.isActive;
    return isHeard || this.effects.isRinging || this.#delay.isRinging;
  }

  get isGone(): boolean {
    if (this.feed) return this.isLeaving && !this.feed.isSounding;
    return this.isLeaving && !this.#hush.isActive && !this.instrument.isSounding;
  }

  /** The frame at which the plan's next note begins; infinite when there is none. */
  get nextStart(): number {
    return this.#notes.nextStart;
  }

  /** How many of the plan's notes of a kind are still to begin before a frame of the timeline. */
  countStarts(kind: PlannedSound["kind"], end: number): number {
    return this.#notes.countStarts(kind, end);
  }

  /** How far the plan lets its tracks be behind; null for one that isn't in it. */
  get plannedLatency(): number | null {
    return this.#planned && this.#planned.latencyFrames + this.#planned.delayFrames;
  }

  /** The latency of the effects beyond what the plan has allowed for: for other tracks, all that it lets its own have. */
  unplannedLatency(plannedLatency: number): number {
    return this.effects.latencyFrames - (this.#planned?.latencyFrames ?? plannedLatency);
  }

  /** True once it has been in a plan. The studio tells a track's mix before. */
  get isPlanned(): boolean {
    return this.#plan !== null;
  }

  alignBy(frames: number): void {
    const delayFrames = (this.#planned?.delayFrames ?? 0) + frames;
    this.#delay.setFrames(delayFrames, !this.fader.isSilent);
    this.#automation.latencyFrames = this.effects.latencyFrames + delayFrames;
  }

  setMix(mix: Partial<TrackMixParams>, rampMs: number, isPlaying: boolean): void {
    if (!isPlaying) this.#automation.letGo(({ kind }) => kind === "track");
    this.hasMixer = true;
    this.fader.set(mix, rampMs);
  }

  /** Puts an effect into a slot. False when there is no such slot or no such effect. */
  setEffect(slot: number, effect: unknown, isPlaying: boolean): boolean {
    const descriptor = readEffect(effect);
    if (effect && !descriptor) return false;
    if (!isPlaying) this.#automation.letGo((target) => target.kind === "effect" && target.slot === slot);
    return this.#installEffect(slot, descriptor);
  }

  /** Makes ahead what a plan needs that is to take over soon. */
  prepare({ effects, instrument }: Pick<PlannedTrack, "effects" | "instrument">): void {
    this.effects.prepare(effects.map(readEffect));
    if (this.isPlayed && instrument.kind === "synth") this.instrument.prepareSynth();
  }

  setPatch(patch: Parameters<Instrument["setPatch"]>[0], rampMs: number, isPlaying: boolean): void {
    if (!isPlaying) this.#automation.letGo(({ kind }) => kind === "instrument");
    this.instrument.setPatch(patch, rampMs);
  }

  setMacro(param: string, value: number, rampMs: number, isPlaying: boolean): boolean {
    if (!isPlaying) this.#automation.letGo((target) => target.kind === "instrument" && target.param === param);
    return this.instrument.setMacro(param, value, rampMs);
  }

  /** Lets a hand's value be heard in place of what the plan automates. Without a value, the plan's counts again. */
  holdAutomation(target: PlaybackAutomationTarget, value: HeldAutomation | undefined): void {
    const key = playbackAutomationTargetIdentityKey(target);
    if (value === undefined) this.#held.delete(key);
    else this.#held.set(key, { target, value });
    const known = this.#withEffectSlot(target);
    if (this.isPlayed && known) this.#automation.hold(known, value, (each) => this.#moverOf(each));
  }

  /** What hands hold. */
  get held(): Iterable<{ readonly target: PlaybackAutomationTarget; readonly value: HeldAutomation }> {
    return this.#held.values();
  }

  /** Cuts samples and regions, of one scope or of all. `frame` is that of the timeline, or null. */
  cutSampled(scope: VoiceScope | undefined, frame: number | null): void {
    this.instrument.cutSampled(scope);
    if (scope !== undefined && scope !== DEFAULT_SCOPE) return;
    if (frame === null) this.instrument.regions.cutAll();
    else this.instrument.regions.killAll(frame);
  }

  /**
   * Changes over to the track's part of a plan; null when the plan doesn't have it. Settings that were changed live
   * stay. The plan's own count the first time, for an effect or an instrument that has been exchanged, and for what
   * automation no longer moves. `frame` is that of the timeline, or null while the transport stands still.
   */
  setPlan(plan: PlannedTrack | null, frame: number | null, continuity: PlanContinuity): void {
    this.#planned = plan;
    if (plan) this.#takeSettings(plan);
    if (!this.isPlayed) return;
    this.#automation.endHolds(({ kind }) => kind === "effect");
    const released = this.#automation.setCurves(plan?.automation ?? [], (target) => this.#moverOf(target));
    if (plan) for (const target of released) this.#restore(target, plan);
    // Effects may have changed their slots.
    for (const { target, value } of this.#held.values()) {
      if (target.kind === "effectInstance" || target.kind === "effect") this.holdAutomation(target, value);
    }
    const regions = this.instrument.regions.setRegions(plan?.regions ?? []);
    continuity.continued += regions.continued;
    continuity.released += regions.released;
    this.#notes.setNotes(plan?.notes ?? NO_NOTES, frame, continuity);
  }

  /** To be called when the transport starts or jumps. */
  locate(frame: number, seconds: number, beats: number): void {
    this.instrument.regions.cutAll();
    this.#automation.repeat();
    this.#automation.moveTo(frame);
    this.effects.locate(frame);
    this.instrument.locate(seconds, beats);
    this.#notes.locate(frame);
  }

  /** Releases the project's notes, and what hands hold. What still sounds a little later is to be cut. */
  stop(): void {
    this.#held.clear();
    this.#automation.endHolds();
    this.#notes.endAll();
    this.instrument.regions.cutAll();
  }

  cutProject(): void {
    this.#notes.forget();
    this.instrument.cutSampled(DEFAULT_SCOPE);
    this.instrument.cutSynth(DEFAULT_SCOPE);
    this.instrument.regions.cutAll();
  }

  /** Silences everything that rings on. False when nothing does. */
  hush(): boolean {
    if (!this.effects.isRinging && !this.#delay.isRinging && this.fader.isSilent) return false;
    this.#hush.begin();
    return true;
  }

  /** Clears all sound after a part of it has failed. What comes next is played as usual. */
  dropSound(frames: number): void {
    this.#notes.forget();
    this.instrument.clear();
    this.effects.clear();
    this.#delay.clear();
    for (const block of [this.sound, ...(this.returns ?? [])]) silence(block, 0, frames);
  }

  /** Ends the feed from another thread, which now goes to another track. */
  endFeed(): void {
    this.feed = null;
    for (const block of [this.sound, ...(this.returns ?? [])]) silence(block, 0, BLOCK_FRAMES);
  }

  /** Gives its memory back. It must not be used any more. */
  release(): void {
    this.effects.release();
    for (const block of [...this.#sounds, ...this.#returns.flat()]) releaseBlock(block);
  }

  leave(): void {
    this.isLeaving = true;
    this.schedule.clear();
    this.cutProject();
    this.instrument.cutSampled();
    this.instrument.cutSynth();
    this.instrument.setTone({ enabled: false });
    this.hush();
  }

  /** Changes over to the sound of one of the blocks that were rendered in a row. */
  turnTo(block: number): void {
    this.sound = this.#sounds[block];
    if (this.returns) this.returns = this.#returns[block];
  }

  /**
   * Renders the next block. `clock` is the engine's own time, `frame` that of the timeline, or null while it stands
   * still.
   */
  render(frames: number, clock: number, frame: number | null, transport?: Transport): void {
    if (!this.isPlayed) {
      this.feed?.read(this, frames);
      this.#tap("postFader", 0, frames);
      return;
    }
    silence(this.sound, 0, frames);
    if (frame !== null || this.schedule.nextFrame < clock + frames || this.isSounding) {
      const step = frame !== null && this.#automation.isActive ? AUTOMATION_FRAMES : frames;
      for (let from = 0; from < frames; from += step) {
        this.#renderStep(from, Math.min(from + step, frames), clock, frame, transport);
      }
      this.#send(frames);
      if (this.#hush.isFalling) this.#fadeAll(frames);
      this.meter.read(this.sound, frames);
    } else {
      for (const bus of this.returns ?? []) silence(bus, 0, frames);
      this.#tap("preFx", 0, frames);
      this.#tap("postFx", 0, frames);
      this.meter.rest(frames);
    }
    this.#tap("postFader", 0, frames);
  }

  #renderStep(from: number, to: number, clock: number, frame: number | null, transport?: Transport) {
    const monitor = this.#monitor;
    const begun = monitor.isMeasuring ? monitor.now() : 0;
    if (frame !== null) this.#automation.moveTo(frame + from, transport);
    for (let start = from; start < to; ) {
      this.schedule.doUntil(clock + start);
      let end = Math.min(to, this.schedule.nextFrame - clock);
      if (frame !== null) {
        this.#notes.play(frame + start);
        end = Math.min(end, start + this.#notes.framesToNext(frame + start));
      }
      this.instrument.add(this.sound, start, end, frame === null ? null : frame + start);
      start = end;
    }
    if (this.#hush.isRising) this.#hush.rise(this.sound, from, to);
    const sounded = monitor.isMeasuring ? monitor.now() : 0;
    this.#tap("preFx", from, to);
    this.effects.process(this.sound, from, to);
    this.#tap("postFx", from, to);
    this.#delay.process(this.sound, from, to);
    this.fader.process(this.sound, from, to);
    if (!monitor.isMeasuring) return;
    this.voiceCost.add(sounded - begun);
    this.effectCost.add(monitor.now() - sounded);
  }

  #tap(place: TrackTap, from: number, to: number) {
    this.taps[place]?.write(this.sound.left, this.sound.right, from, to);
  }

  #send(frames: number) {
    if (!this.returns) return;
    for (const bus of this.returns) silence(bus, 0, frames);
    this.effects.send(this.sound, this.returns, frames);
  }

  #fadeAll(frames: number) {
    this.#hush.fall(this.sound, frames);
    for (const bus of this.returns ?? []) this.#hush.fall(bus, frames);
    if (!this.#hush.endFall(frames, this.instrument.isSounding)) return;
    this.effects.clear();
    this.#delay.clear();
  }

  #installEffect(slot: number, descriptor: EffectDescriptor | null): boolean {
    const isInstalled = this.effects.set(slot, descriptor, !this.fader.isSilent || this.effects.isRinging);
    this.#automation.repeat();
    if (this.effects.hasSends && !this.returns) {
      this.#returns = this.#newBlocks(() => Object.values(EFFECT_BUS_IDS).map(newStereoBlock));
      this.returns = this.#returns[this.#sounds.indexOf(this.sound)];
    }
    return isInstalled;
  }

  #newBlocks<Block>(make: () => Block): Block[] {
    return Array.from({ length: this.isPlayed ? MAX_BLOCKS_AHEAD : 1 }, make);
  }

  #takeSettings(plan: PlannedTrack) {
    const before = this.#plan;
    this.#plan = plan;
    this.hasMixer = true;
    if (!before) this.fader.set(plan.mix, 0);
    if (presetOf(before) !== presetOf(plan)) this.#takePatch(plan);
    const { slots } = this.effects;
    for (let slot = 0; slot < Math.max(slots.length, plan.effects.length); slot++) {
      const effect = readEffect(plan.effects[slot]);
      const isOther = effectIdentity(effect) !== effectIdentity(slots[slot] ?? null);
      if (!before || isOther) this.#installEffect(slot, effect);
    }
  }

  #takePatch({ instrument }: PlannedTrack) {
    if (this.isPlayed && instrument.kind === "synth") this.instrument.setPatch(instrument.patch, 0);
  }

  /** As plans name it. Null for an effect that the track doesn't have. */
  #withEffectSlot(target: PlaybackAutomationTarget): PlaybackAutomationTarget | null {
    if (target.kind !== "effectInstance") return target;
    const { trackId, param, effectInstanceId } = target;
    const kind = effectKindFromInstanceId(effectInstanceId);
    const slot = this.effects.slots.findIndex((effect) => effect?.kind === kind);
    return slot < 0 ? null : { kind: "effect", trackId, slot, param };
  }

  #moverOf(target: PlaybackAutomationTarget): MoveParameter {
    switch (target.kind) {
      case "track":
        if (target.param === "pan") return (value) => this.fader.automatePan(value);
        return (db) => this.fader.automateGain(db === undefined ? undefined : faderGain(db));
      case "effect": {
        const { slot, param } = target;
        const kind = this.#plan?.effects[slot]?.kind;
        return (value) => {
          // Until the next plan comes, another effect may have taken the slot.
          if (this.effects.slots[slot]?.kind === kind) this.effects.automate(slot, param, value, !this.fader.isSilent);
        };
      }
      case "instrument":
        return (value) => this.instrument.automate(target.param, value);
      case "midi":
        return (value) => this.instrument.automateController(target.controller, value);
      default:
        return () => {};
    }
  }

  /**
   * Sets a parameter that is no longer automated to the plan's value. The studio counts on that, and sends only what
   * differs from the plan.
   */
  #restore(target: PlaybackAutomationTarget, plan: PlannedTrack) {
    if (target.kind === "track") {
      this.fader.set(target.param === "pan" ? { pan: plan.mix.pan } : { gain: plan.mix.gain }, 0);
    } else if (target.kind === "effect") {
      this.#installEffect(target.slot, readEffect(plan.effects[target.slot]));
    } else if (target.kind === "instrument") {
      this.#takePatch(plan);
    }
  }
}

function presetOf(plan: PlannedTrack | null): string {
  if (!plan) return "";
  return plan.instrument.kind === "audio" ? "audio" : `${plan.instrument.kind}:${plan.instrument.presetId}`;
}

import {
  type EffectDescriptor,
  effectLatencyFrames,
  SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK,
} from "@corvane/agent/audioEngine";
import type { RenderMonitor } from "../load/renderMonitor.ts";
import type { StereoBlock } from "../stereoBlock.ts";
import { effectIdentity, InstalledEffect, isSend } from "./installedEffect.ts";

/**
 * Effects whose sound depends on the time since they were made, through an LFO or a division into spans. Made anew for
 * each start, they always sound the same.
 */
const CLOCKED_KINDS: readonly string[] = ["compressor", "limiter", "chorus", "reverb"];

/** The effects of a track, or of the output, by their slots. */
export class EffectChain {
  readonly #sampleRate: number;
  readonly #monitor: RenderMonitor;
  /** False where another thread makes the sound: then only the settings are kept. */
  readonly #isPlayed: boolean;
  readonly #descriptors: (EffectDescriptor | null)[] = [];
  /** In the order of their slots. An effect that is fading out stands before the one that takes its place. */
  #effects: InstalledEffect[] = [];
  /** Effects that were made ahead, for a plan that is on its way. */
  #prepared: InstalledEffect[] = [];

  constructor(sampleRate: number, monitor: RenderMonitor, isPlayed = true) {
    this.#sampleRate = sampleRate;
    this.#monitor = monitor;
    this.#isPlayed = isPlayed;
  }

  /** Without those that are only fading out. */
  get effects(): readonly InstalledEffect[] {
    return this.#effects.filter(({ isLeaving }) => !isLeaving);
  }

  get slots(): readonly (EffectDescriptor | null)[] {
    return this.#descriptors;
  }

  get hasSends(): boolean {
    return this.#descriptors.some((descriptor) => descriptor !== null && isSend(descriptor));
  }

  /** The latency of the inserts. An effect keeps its latency when it is switched off. */
  get latencyFrames(): number {
    let frames = 0;
    for (const descriptor of this.#descriptors) {
      if (descriptor) frames += effectLatencyFrames(descriptor, this.#sampleRate);
    }
    return frames;
  }

  get isRinging(): boolean {
    for (const { effect } of this.#effects) if (effect.isRinging) return true;
    return false;
  }

  /**
   * Puts an effect into a slot, or empties it. False when there is no such slot. In a chain that sounds, effects come
   * and go without a click.
   */
  set(slot: number, descriptor: EffectDescriptor | null, isSounding: boolean): boolean {
    if (!Number.isInteger(slot) || slot < 0 || slot >= SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK) return false;
    while (this.#descriptors.length <= slot) this.#descriptors.push(null);
    const isSame = effectIdentity(descriptor) === effectIdentity(this.#descriptors[slot]);
    this.#descriptors[slot] = descriptor;
    if (!this.#isPlayed) return true;
    const present = this.#at(slot);
    if (isSame && descriptor) present?.configure(descriptor, isSounding);
    else if (!isSame) this.#replace(present, descriptor && this.#create(slot, descriptor), isSounding);
    return true;
  }

  automate(slot: number, param: string, value: number | undefined, isSounding: boolean): void {
    this.#at(slot)?.automate(param, value, isSounding);
  }

  /** Makes the effects that a plan brings, so that there is less to do when it takes over. */
  prepare(descriptors: readonly (EffectDescriptor | null)[]): void {
    for (const { effect } of this.#prepared) effect.release();
    this.#prepared = [];
    if (!this.#isPlayed) return;
    for (const [slot, descriptor] of descriptors.entries()) {
      if (!descriptor || effectIdentity(descriptor) === effectIdentity(this.#descriptors[slot] ?? null)) continue;
      this.#prepared.push(this.#create(slot, descriptor));
    }
  }

  /** Makes the effects in `CLOCKED_KINDS` anew, except those that still ring. */
  renew(): void {
    while (this.renewOne());
  }

  /** Makes one such effect anew. False when there is none left. */
  renewOne(): boolean {
    const used = this.#effects.find(({ descriptor, isLeaving, effect }) => {
      return !isLeaving && !effect.isNew && CLOCKED_KINDS.includes(descriptor.kind) && !effect.isRinging;
    });
    if (!used) return false;
    this.#replace(used, this.#create(used.slot, used.descriptor), false);
    return true;
  }

  /** In the middle of the song, an LFO that starts anew is where it comes to from the song's start. */
  locate(frame: number): void {
    for (const { effect } of this.#effects) if (effect.isNew) effect.passTime(frame);
  }

  process(block: StereoBlock, from: number, to: number): void {
    for (const effect of this.#effects) {
      if (effect.bus === null && !effect.effect.isGone) effect.process(block, from, to);
    }
  }

  /** Sends a track's finished sound to the buses that its effects are on. */
  send(sound: StereoBlock, buses: readonly StereoBlock[], frames: number): void {
    for (const effect of this.#effects) {
      if (effect.bus !== null && !effect.effect.isGone) effect.send(sound, buses[effect.bus], frames);
    }
  }

  clear(): void {
    for (const { effect } of this.#effects) effect.clear();
  }

  /** Gives their memory back. They must not be used any more. */
  release(): void {
    for (const { effect } of [...this.#effects, ...this.#prepared]) effect.release();
    this.#effects = [];
    this.#prepared = [];
  }

  #at(slot: number): InstalledEffect | undefined {
    return this.#effects.find((effect) => effect.slot === slot && !effect.isLeaving);
  }

  #create(slot: number, descriptor: EffectDescriptor): InstalledEffect {
    const place = this.#prepared.findIndex((effect) => {
      return effect.slot === slot && effectIdentity(effect.descriptor) === effectIdentity(descriptor);
    });
    if (place >= 0) {
      const [prepared] = this.#prepared.splice(place, 1);
      prepared.configure(descriptor, false);
      return prepared;
    }
    return new InstalledEffect(slot, descriptor, this.#sampleRate, this.#monitor);
  }

  #replace(present: InstalledEffect | undefined, next: InstalledEffect | null, isSounding: boolean) {
    if (isSounding) {
      present?.leave();
      next?.effect.fadeIn();
    }
    const others: InstalledEffect[] = [];
    for (const other of this.#effects) {
      const stays = (other !== present || isSounding) && !(other.isLeaving && other.effect.isGone);
      if (stays) others.push(other);
      else other.effect.release();
    }
    this.#effects = (next ? [...others, next] : others).sort((a, b) => a.slot - b.slot);
  }
}

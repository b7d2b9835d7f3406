import {
  type EffectDescriptor,
  effectLatencyFrames,
  SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK,
} from "@corvane/agent/audioEngine";
import type { RenderMonitor } from "../load/renderMonitor.ts";
import type { StereoBlock } from "../stereoBlock.ts";
import { effectIdentity, InstalledEffect, isSend } from "./installedEffect.ts";

/** Effects that sway, or divide the time by themselves: each start would find them elsewhere. */
const CLOCKED_KINDS: readonly string[] = ["compressor", "limiter", "chorus", "reverb"];

/** The effects of a track, or of the output, by their slots. */
export class EffectChain {
  readonly #sampleRate: number;
  readonly #monitor: RenderMonitor;
  /** False where another thread makes the sound: then only the settings are kept. */
  readonly #isPlayed: boolean;
  readonly #descriptors: (EffectDescriptor | null)[] = [];
  /** In the order of their slots. One that leaves stands before the one that takes its place. */
  #effects: InstalledEffect[] = [];
  /** Made ahead of the plan that they are for. */
  #prepared: InstalledEffect[] = [];

  constructor(sampleRate: number, monitor: RenderMonitor, isPlayed = true) {
    this.#sampleRate = sampleRate;
    this.#monitor = monitor;
    this.#isPlayed = isPlayed;
  }

  /** Those that leave are still heard, but nobody needs to know of them. */
  get effects(): readonly InstalledEffect[] {
    return this.#effects.filter(({ isLeaving }) => !isLeaving);
  }

  get slots(): readonly (EffectDescriptor | null)[] {
    return this.#descriptors;
  }

  get hasSends(): boolean {
    return this.#descriptors.some((descriptor) => descriptor !== null && isSend(descriptor));
  }

  /** What the inserts hold the sound back by. An effect does so when it is switched off, too. */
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

  /** False for a slot that there isn't. In a chain that sounds, effects come and go without a click. */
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

  /** Brings those that keep a time of their own back to its beginning, unless they can still be heard. */
  renew(): void {
    while (this.renewOne());
  }

  /** False when there is none left. */
  renewOne(): boolean {
    const used = this.#effects.find(({ descriptor, isLeaving, effect }) => {
      return !isLeaving && !effect.isNew && CLOCKED_KINDS.includes(descriptor.kind) && !effect.isRinging;
    });
    if (!used) return false;
    this.#replace(used, this.#create(used.slot, used.descriptor), false);
    return true;
  }

  process(block: StereoBlock, from: number, to: number): void {
    for (const effect of this.#effects) {
      if (effect.bus === null && !effect.effect.isGone) effect.process(block, from, to);
    }
  }

  /** Gives a track's finished sound to the buses that its effects are on. */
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

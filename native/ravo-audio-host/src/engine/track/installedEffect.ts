import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { Gain } from "../../dsp/gain.ts";
import { copyStretch } from "../../effects/copyStretch.ts";
import { createEffect } from "../../effects/createEffect.ts";
import type { SlotEffect } from "../../effects/slotEffect.ts";
import { RenderCost, type RenderMonitor } from "../load/renderMonitor.ts";
import { addSound, newStereoBlock, type StereoBlock, silence } from "../stereoBlock.ts";

/** A new send level is reached in this time. */
const LEVEL_GLIDE_SECONDS = 0.01;

// The input of an effect on a bus. Shared, since effects run one after the other.
const sent = newStereoBlock();

/** The same for two descriptors when one effect can go from one to the other by changing its settings. */
export function effectIdentity(descriptor: EffectDescriptor | null): string {
  if (!descriptor) return "";
  return isSend(descriptor) ? `${descriptor.kind}:send` : descriptor.kind;
}

/**
 * An effect in a track's slot, with its automation. On a shared bus, each track keeps an effect of its own with its own
 * settings. Where these agree, it sounds as if the tracks shared one effect.
 */
export class InstalledEffect {
  readonly slot: number;
  readonly effect: SlotEffect;
  readonly bus: number | null;
  descriptor: EffectDescriptor;
  isLeaving = false;
  readonly cost = new RenderCost();
  /** The descriptor with its automated values. It stays the same record, since it changes during playback. */
  readonly #settings: EffectDescriptor;
  readonly #moved: Partial<Record<string, number | string>> = {};
  readonly #sampleRate: number;
  readonly #monitor: RenderMonitor;
  readonly #level = new Gain();

  constructor(slot: number, descriptor: EffectDescriptor, sampleRate: number, monitor: RenderMonitor) {
    this.#monitor = monitor;
    this.slot = slot;
    this.descriptor = descriptor;
    this.bus = isSend(descriptor) ? descriptor.busId : null;
    this.#sampleRate = sampleRate;
    this.#settings = { ...descriptor };
    this.effect = createEffect(descriptor, sampleRate, this.bus === null ? "insert" : "bus");
    this.#aimLevel(0);
  }

  configure(descriptor: EffectDescriptor, isSounding: boolean): void {
    this.descriptor = descriptor;
    this.#apply(isSounding);
  }

  /** Without a value, the descriptor's own counts again. */
  automate(param: string, value: number | undefined, isSounding: boolean): void {
    const field = fieldOf(param);
    if (value === undefined) delete this.#moved[field];
    else this.#moved[field] = field === "timeMode" ? (value >= 0.5 ? "tape" : "digital") : value;
    this.#apply(isSounding);
  }

  /** Fades out, to make room for another effect or for none. */
  leave(): void {
    this.isLeaving = true;
    this.effect.fadeOut();
  }

  process(block: StereoBlock, from: number, to: number): void {
    const monitor = this.#monitor;
    const begun = monitor.isMeasuring ? monitor.now() : 0;
    this.effect.process(block.left, block.right, from, to);
    if (monitor.isMeasuring) this.cost.add(monitor.now() - begun);
    // In an effect, a sample that isn't a number spoils all that follow, so the last frame shows it.
    if (Number.isFinite(block.left[to - 1] + block.right[to - 1])) return;
    monitor.brokenBlocks++;
    this.effect.clear();
    silence(block, from, to);
  }

  /** Sends the track's finished sound through the effect and adds the result to the bus. */
  send(sound: StereoBlock, bus: StereoBlock, frames: number): void {
    copyStretch(sound.left, sound.right, 0, frames, sent.left, sent.right);
    this.#level.process(sent.left, sent.right, 0, frames);
    this.process(sent, 0, frames);
    addSound(bus, sent, frames);
  }

  #apply(isSounding: boolean) {
    const settings = Object.assign(this.#settings, this.descriptor, this.#moved);
    if (settings.kind === "compressor" && settings.autoMakeup && settings.ratio > 1) {
      // The automatic make-up gain, by the same formula as in the studio.
      settings.makeupDb = -settings.thresholdDb * (1 - 1 / settings.ratio) * 0.5;
    }
    this.effect.configure(settings);
    this.#aimLevel(isSounding ? LEVEL_GLIDE_SECONDS * this.#sampleRate : 0);
  }

  #aimLevel(frames: number) {
    const settings = this.#settings;
    this.#level.glideTo("sendLevel" in settings ? settings.wet : 0, frames);
  }
}

export function isSend(descriptor: EffectDescriptor): descriptor is Extract<EffectDescriptor, { busId: number }> {
  return "route" in descriptor && descriptor.route === "send";
}

/** Automation uses the studio's names for parameters. The send level is in the field in which an insert has its mix. */
function fieldOf(param: string): string {
  if (param === "cutoffHz") return "frequencyHz";
  return param === "sendLevel" ? "wet" : param;
}

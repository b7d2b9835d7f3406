/*
 * Adds up the tracks and the shared buses into one stereo block, then gives it its level and
 * effects. `mix` runs once per block and overwrites `sound` and `buses`, so their content holds
 * only until its next call. Gain set by hand and gain from an automation curve meet in the same
 * fader; the metronome comes before that fader, preview and calibration tone after it. The
 * master's effects process all of these, and a block that isn't finite is silenced before the
 * master tap and the meter get it.
 */
import { EFFECT_BUS_IDS, type SidecarDiagnostics } from "@corvane/agent/audioEngine";
import { sumOf } from "../../dsp/sumOf.ts";
import { faderGain } from "../decibels.ts";
import { LevelMeter } from "../levelMeter.ts";
import type { RenderMonitor } from "../load/renderMonitor.ts";
import type { AutomationCurve } from "../plan/automationCurve.ts";
import { addSound, newStereoBlock, releaseBlock, type StereoBlock, silence } from "../stereoBlock.ts";
import { AUTOMATION_FRAMES, Automation } from "../track/automation.ts";
import { EffectChain } from "../track/effectChain.ts";
import { Fader } from "../track/fader.ts";
import { Tone } from "../track/tone.ts";
import type { SoundSink } from "../track/track.ts";
import type { TrackList } from "../track/trackList.ts";
import type { Transport } from "../transport.ts";
import { Metronome } from "./metronome.ts";
import { Preview } from "./preview.ts";

const MASTER = { kind: "master", param: "gain" } as const;

/** The mix of all tracks, with the shared buses and the master. */
export class Output {
  /** The mix of the latest block. */
  readonly sound = newStereoBlock();
  /** What the tracks send to the shared buses, by the ids of these. */
  readonly buses: readonly StereoBlock[] = Object.values(EFFECT_BUS_IDS).map(newStereoBlock);
  readonly fader: Fader;
  readonly effects: EffectChain;
  readonly calibration: Tone;
  readonly metronome: Metronome;
  readonly meter: LevelMeter;
  /**
   * `buses` needs a sink for each bus, in the same order, as each index is written to without a
   * check. The arrays passed on are reused for the next block.
   */
  taps: { master?: SoundSink; buses?: readonly SoundSink[] } = {};
  readonly #automation: Automation<typeof MASTER>;
  readonly #sampleRate: number;
  readonly #monitor: RenderMonitor;
  /** Created when it is first needed: nothing is previewed while a file is rendered. */
  #preview: Preview | null = null;

  constructor(sampleRate: number, monitor: RenderMonitor) {
    this.#sampleRate = sampleRate;
    this.#automation = new Automation(sampleRate);
    this.#monitor = monitor;
    this.fader = new Fader(sampleRate);
    this.effects = new EffectChain(sampleRate, monitor);
    this.calibration = new Tone(sampleRate);
    this.metronome = new Metronome(sampleRate);
    this.meter = new LevelMeter(sampleRate);
  }

  get preview(): Preview {
    this.#preview ??= new Preview(this.#sampleRate, this.#monitor);
    return this.#preview;
  }

  describePreview(): SidecarDiagnostics["preview"] {
    return { startId: this.#preview?.startId ?? 0, state: this.#preview?.state ?? "idle" };
  }

  /**
   * The metronome isn't asked: it passes through the fader, so a silent fader silences it too.
   * Preview and tone are added behind the fader and have to be asked themselves.
   */
  get isSounding(): boolean {
    const isHeardBeside = this.calibration.isSounding || this.#preview?.isSounding === true;
    return !this.fader.isSilent || this.effects.isRinging || isHeardBeside;
  }

  setGain(gain: number, rampMs: number, isPlaying: boolean): void {
    if (!isPlaying) this.#automation.letGo(() => true);
    this.fader.set({ gain }, rampMs);
  }

  setAutomation(curve: AutomationCurve | null): void {
    this.#automation.setCurves(curve ? [{ target: MASTER, curve }] : [], () => (db) => {
      this.fader.automateGain(db === undefined ? undefined : faderGain(db));
    });
  }

  /** `frame` is that of the timeline; null while the transport stands still. */
  mix({ all: tracks, latencyFrames }: TrackList, frames: number, frame: number | null, transport?: Transport): void {
    const { sound, buses } = this;
    this.#automation.latencyFrames = latencyFrames;
    silence(sound, 0, frames);
    for (const bus of buses) silence(bus, 0, frames);
    for (const track of tracks) {
      addSound(sound, track.sound, frames);
      if (!track.returns) continue;
      for (let bus = 0; bus < buses.length; bus++) addSound(buses[bus], track.returns[bus], frames);
    }
    // Waits until each track has added its share, so the tap gets the whole bus, still ahead of
    // the master's gain.
    for (let bus = 0; bus < buses.length; bus++) {
      addSound(sound, buses[bus], frames);
      this.taps.buses?.[bus].write(buses[bus].left, buses[bus].right, 0, frames);
    }
    this.metronome.add(sound, frames);
    this.#turnDown(frames, frame, transport);
    // Preview and calibration tone don't follow the master's gain, which may be turned down while they are wanted.
    this.#preview?.add(sound, frames);
    this.calibration.add(sound, 0, frames);
    this.effects.process(sound, 0, frames);
    // Has to follow the effects, so that their output is checked too, and precede tap and meter,
    // so that neither gets a NaN.
    this.#check(frames);
    this.taps.master?.write(sound.left, sound.right, 0, frames);
    this.meter.read(sound, frames);
  }

  release(): void {
    this.effects.release();
    for (const block of [this.sound, ...this.buses]) releaseBlock(block);
  }

  #turnDown(frames: number, frame: number | null, transport?: Transport) {
    // Without an active curve one pass does. Otherwise the last step is cut to the block: 128
    // frames in steps of 48, for example, would run 0 to 48, 48 to 96 and 96 to 128.
    const step = frame !== null && this.#automation.isActive ? AUTOMATION_FRAMES : frames;
    for (let from = 0; from < frames; from += step) {
      if (frame !== null) this.#automation.moveTo(frame + from, transport);
      this.fader.process(this.sound, from, Math.min(from + step, frames));
    }
  }

  #check(frames: number) {
    // One NaN or infinity in either channel makes the whole sum non-finite, so a single test
    // covers the block. The effects are cleared as well, since a NaN kept in a feedback path would
    // spoil the blocks that follow.
    if (Number.isFinite(sumOf(this.sound.left, this.sound.right, 0, frames))) return;
    this.#monitor.brokenBlocks++;
    this.effects.clear();
    silence(this.sound, 0, frames);
  }
}

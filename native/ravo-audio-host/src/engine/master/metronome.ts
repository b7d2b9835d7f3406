import type { MetronomeClicks } from "@corvane/agent/audioEngine";
import type { StereoBlock } from "../stereoBlock.ts";
import { Tone } from "../track/tone.ts";
import type { Transport } from "../transport.ts";

/** Times are in frames of the metronome's own clock. */
interface DueClick {
  readonly at: number;
  readonly isAccent: boolean;
}

/**
 * Clicks on the beats of the song that plays. The engine makes them itself: only here is it known to the frame where the
 * song is, whatever it jumps over and however far ahead it is rendered.
 */
export class Metronome {
  clicks: MetronomeClicks | null = null;
  readonly #sampleRate: number;
  readonly #tone: Tone;
  #clock = 0;
  #due: DueClick[] = [];
  #end = Number.POSITIVE_INFINITY;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#tone = new Tone(sampleRate);
  }

  set(clicks: MetronomeClicks | null): void {
    this.clicks = clicks;
    if (clicks) return;
    this.#due = [];
    this.#end = this.#clock;
  }

  /** Finds the beats in the next frames of the song, which sound as much later as its tracks do. */
  follow(transport: Transport, frames: number, latencyFrames: number): void {
    if (!this.clicks) return;
    const { absoluteUnitPerFeltBeat: unit, feltBeatsPerBar } = this.clicks;
    const { frame } = transport;
    let index = Math.floor(transport.beats / unit);
    let distance = transport.frameAt(index * unit) - frame;
    for (; distance < frames; distance = transport.frameAt(++index * unit) - frame) {
      if (distance < 0) continue;
      this.#due.push({ at: this.#clock + distance + latencyFrames, isAccent: index % feltBeatsPerBar === 0 });
    }
  }

  add(sound: StereoBlock, frames: number): void {
    const blockEnd = this.#clock + frames;
    for (let from = 0; from < frames; ) {
      if (this.#clock >= this.#end) this.#silence();
      while (this.clicks && this.#due[0]?.at <= this.#clock) this.#click(this.clicks, this.#due.shift()!);
      const next = Math.min(blockEnd, this.#end, this.#due[0]?.at ?? blockEnd);
      const to = from + next - this.#clock;
      this.#tone.add(sound, from, to);
      this.#clock = next;
      from = to;
    }
  }

  #click({ accent, beat }: MetronomeClicks, { isAccent }: DueClick) {
    const { durationSeconds, ...tone } = isAccent ? accent : beat;
    this.#tone.set({ ...tone, enabled: true, waveform: "sine" });
    this.#end = this.#clock + Math.max(1, Math.round(durationSeconds * this.#sampleRate));
  }

  #silence() {
    this.#tone.set({ enabled: false });
    this.#end = Number.POSITIVE_INFINITY;
  }
}

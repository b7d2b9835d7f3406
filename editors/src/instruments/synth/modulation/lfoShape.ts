import { clamp01 } from "@corvane/page/ui";
import { noteDivisionSeconds } from "@corvane/playback/host";
import type { SynthLfoParams } from "@corvane/sound-catalog";

export const LFO_VIEW = { width: 160, height: 80 } as const;
export const LFO_RATE_HZ = { min: 0.01, max: 40 } as const;
export const DEFAULT_SYNC_DIVISION = "1/4";
/** A synced LFO is drawn as it is at this tempo. */
const DRAWN_TEMPO = 120;
const POINTS = 240;
/** How much of the view's height a full swing takes to either side. */
const SWING = 0.35;
const STEPS = [0.2, 0.8, 0.35, 0.65, 0.15, 0.75];

export type LfoShape = Pick<SynthLfoParams, "waveform" | "rateHz" | "phaseDeg" | "fadeInMs">;

export const drawnLfoRateHz = ({ rateMode, rateHz, syncDivision = DEFAULT_SYNC_DIVISION }: SynthLfoParams): number =>
  rateMode === "sync" ? 1 / noteDivisionSeconds(syncDivision, DRAWN_TEMPO) : rateHz;

/** Faster LFOs show more cycles, though not as many more as they are faster. */
export function lfoCycles(rateHz: number): number {
  const { min, max } = LFO_RATE_HZ;
  const rate = Math.min(max, Math.max(min, rateHz));
  return 0.75 + (Math.log(rate / min) / Math.log(max / min)) * 5.25;
}

const cyclePart = (phase: number): number => phase - Math.floor(phase);
const phaseOffset = (phaseDeg: number): number => cyclePart(phaseDeg / 360);

/** From -1 to 1. The triangle rises with the sine, as it sounds. */
export function lfoWave(waveform: SynthLfoParams["waveform"], phase: number): number {
  const q = cyclePart(phase);
  switch (waveform) {
    case "sine":
      return Math.sin(2 * Math.PI * q);
    case "triangle":
      return 1 - 4 * Math.abs(q - 0.25 - Math.floor(q + 0.25));
    case "saw":
      return 2 * q - 1;
    case "square":
      return q < 0.5 ? 1 : -1;
    case "sampleHold":
      return (STEPS[Math.floor(phase) % STEPS.length]! - 0.5) * 2;
  }
}

/** The LFO's value at a place of its graph, from 0 to 1 across. */
export function lfoValueAt({ waveform, rateHz, phaseDeg, fadeInMs }: LfoShape, x: number): number {
  const fadeShare = Math.min(0.9, (Math.max(0, fadeInMs) / 5000) * 0.9);
  const gain = fadeShare === 0 ? 1 : Math.min(1, x / fadeShare);
  return lfoWave(waveform, x * lfoCycles(rateHz) + phaseOffset(phaseDeg)) * gain;
}

export function lfoPath(shape: LfoShape): string {
  const { width, height } = LFO_VIEW;
  const points = Array.from({ length: POINTS + 1 }, (_, index) => {
    const x = index / POINTS;
    const y = height / 2 - lfoValueAt(shape, x) * height * SWING;
    return `${(x * width).toFixed(2)} ${y.toFixed(2)}`;
  });
  return `M${points.join("L")}`;
}

/** Where the LFO is now, in percent of its graph: within the first cycle. */
export function lfoLivePoint(shape: LfoShape, phase: number, value: number): { left: number; top: number } {
  const left = cyclePart(phase - phaseOffset(shape.phaseDeg)) / lfoCycles(shape.rateHz);
  return { left: clamp01(left) * 100, top: 50 - value * SWING * 100 };
}

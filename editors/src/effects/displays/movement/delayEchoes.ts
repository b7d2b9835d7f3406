/*
 * Gives two views of one delay. `delayTaps` is a still pattern made from the settings alone, with
 * spacing that hints at the time rather than measuring it. `delayEchoes` follows a sound by its
 * age on a true axis of 2 seconds, where an echo moves right from the moment it is heard.
 */
import { clamp01 } from "@corvane/page/ui";
import { noteDivisionSeconds } from "@corvane/playback/host";
import type { DelayMode, DelayTimeMode } from "@corvane/sound-catalog";
import { limit, shareOf } from "../drawing/points.ts";

export interface DelayShape {
  readonly feedback: number;
  readonly wet: number;
  /** What is heard, also of a delay that follows the tempo. */
  readonly timeSeconds: number;
  readonly tempoBpm: number;
  readonly mode: DelayMode;
  readonly dampingHz: number;
  readonly stereoOffsetMs: number;
  readonly timeMode: DelayTimeMode;
}

export const [DELAY_WIDTH, DELAY_HEIGHT] = [180, 82];
const [LEFT, RIGHT] = [7, 173];
const LONGEST_SECONDS = 2;
const LANE_Y = { left: 28, right: 54 };

const timeX = (seconds: number) => LEFT + (limit(seconds, 0, LONGEST_SECONDS) / LONGEST_SECONDS) * (RIGHT - LEFT);

interface DelayTap {
  readonly x: number;
  readonly width: number;
  readonly height: number;
  readonly opacity: number;
}

/** What the delay would make of one short sound. */
export function delayTaps({ feedback, wet, timeSeconds, tempoBpm }: DelayShape): DelayTap[] {
  const [repeated, mixed] = [clamp01(feedback), clamp01(wet)];
  // Used when the time isn't a finite number: an eighth note at the tempo, or 0.25 s if the tempo
  // isn't finite either.
  const fallback = Number.isFinite(tempoBpm) ? noteDivisionSeconds("1/8", tempoBpm) : 0.25;
  const seconds = Number.isFinite(timeSeconds) ? Math.max(0.01, timeSeconds) : fallback;
  const spacing = 7 + shareOf(seconds, 0.01, LONGEST_SECONDS) * 14;
  const count = limit(Math.floor((RIGHT - LEFT) / spacing) + 1, 1, 18);
  return Array.from({ length: count }, (_, index) => {
    // Kept between 0.2 and 0.98, so that taps always shrink, yet some show without feedback. Fully
    // wet with no feedback, the heights are 82, 16.4, 3.28 and 0.66; the next falls below the
    // filter's 0.65.
    const level = (0.2 + repeated * 0.78) ** index;
    return {
      x: LEFT + index * spacing,
      width: 2.25 + mixed * 1.5 + (index === 0 ? 0.5 : 0),
      height: DELAY_HEIGHT * (0.42 + mixed * 0.58) * level,
      opacity: index === 0 ? 0.45 + mixed * 0.44 : (0.12 + mixed * 0.5) * (0.28 + 0.72 * level),
    };
  }).filter(({ height }) => height >= 0.65);
}

interface DelayEcho {
  readonly x: number;
  readonly y: number;
  readonly opacity: number;
}

const MOST_ECHOES = 12;
const SOFTEST = 0.03;

/** Where the echoes of a sound are that began `age` seconds ago. */
export function delayEchoes(shape: DelayShape, age: number): DelayEcho[] {
  const time = limit(shape.timeSeconds, 0.01, LONGEST_SECONDS);
  const [feedback, wet] = [clamp01(shape.feedback), clamp01(shape.wet)];
  const brightness = shareOf(shape.dampingHz, 2000, 10_000);
  // `timeX(0)` is taken off to turn a position into a distance: 500 ms is 41.5 units.
  const rightOffset = timeX(limit(shape.stereoOffsetMs, 0, 500) / 1000) - timeX(0);
  const echoes: DelayEcho[] = [];
  for (let index = 0; index < MOST_ECHOES; index += 1) {
    const level = feedback ** index * wet;
    // A tape never runs quite evenly.
    const flutter = shape.timeMode === "tape" ? Math.sin(2.3 * index) * time * 0.04 : 0;
    const travel = age - index * time - flutter;
    // Later echoes are softer or equal and, as flutter is at most 4% of the time, always younger,
    // so the loop can stop here. With a time of 0.5 s and an age of 1.2 s, echoes 0 to 2 have
    // travelled 1.2, 0.7 and 0.2 s, and echo 3 isn't due yet.
    if (!(level >= SOFTEST && travel >= 0)) break;
    // This echo has left the picture, but later ones may still be in it.
    if (travel > LONGEST_SECONDS) continue;
    const opacity = level * (0.55 + 0.45 * Math.exp(-index * (1 - brightness)));
    const x = timeX(travel);
    const isBoth = shape.mode !== "pingPong";
    if (isBoth || index % 2 === 0) echoes.push({ x, y: LANE_Y.left, opacity });
    if (isBoth || index % 2 === 1) echoes.push({ x: x + rightOffset, y: LANE_Y.right, opacity });
  }
  // The stereo offset can push a dot of the right lane past the edge.
  return echoes.filter(({ x }) => x <= RIGHT);
}

/*
 * Turns a drag or an arrow key on a corner of the envelope into the values it changes. Both work
 * on control positions from 0 to 1 and convert to a share of the longest time at the end, so equal
 * movements are equal steps on the control. A drag is prepared once at the press, and the function
 * it returns is then called with each place of the pointer.
 */
import { clamp01, type EnvelopeStage, envelopeFractionFromPosition, envelopeTimeToPosition } from "@corvane/page/ui";
import { type AdsrGeometry, type AdsrValues, adsrGraphGeometry } from "./adsrGeometry.ts";

/** What changed: the times as shares of the longest ones, the sustained level from 0 to 1. */
export type AdsrChange = Partial<Record<"attack" | "decay" | "sustain" | "release", number>>;
export type AdsrHandle = "attack" | "decay" | "sustain";

/**
 * The time that a handle moves sideways. The sustain has no time of its own, so its corner sets
 * the release that begins there.
 */
const STAGES = { attack: "attack", decay: "decay", sustain: "release" } as const;

interface GraphBox {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

interface PointerPlace {
  readonly clientX: number;
  readonly clientY: number;
  readonly shiftKey: boolean;
}

/** The corner follows the pointer as the graph was when it was grabbed: its width changes with the time itself. */
export function startAdsrDrag(handle: AdsrHandle, values: AdsrValues, isCompact: boolean, startX: number) {
  const geometry = adsrGraphGeometry(values, isCompact);
  const stage = STAGES[handle];
  const startPosition = envelopeTimeToPosition(stage, values[`${stage}Ms`]);
  const segmentWidth = stageWidth(geometry, stage);
  return ({ clientX, clientY, shiftKey }: PointerPlace, box: GraphBox): AdsrChange => {
    // Pixels for one graph unit: 0.5 for a box 500 wide over 1000 units, where 50 pixels are 100
    // units. A box without width counts as no travel.
    const perUnit = box.width / geometry.width;
    const travel = perUnit > 0 ? ((clientX - startX) / perUnit) * (shiftKey ? 0.25 : 1) : 0;
    // A travel as long as the stage was at the press changes the position by 1, the whole range.
    const share = segmentWidth > 0 ? travel / segmentWidth : 0;
    // The release begins at the sustain corner and shrinks as that moves right, hence the minus.
    const position = clamp01(startPosition + (handle === "sustain" ? -share : share));
    const time = { [stage]: envelopeFractionFromPosition(stage, position) };
    // The attack's corner stays at the top, so its height says nothing about the sustain.
    return handle === "attack" ? time : { ...time, sustain: levelAt(clientY, box, geometry) };
  };
}

function stageWidth({ start, attackEnd, decayEnd, sustainEnd, releaseEnd }: AdsrGeometry, stage: EnvelopeStage) {
  if (stage === "attack") return attackEnd.x - start.x;
  // The plateau is left out, as no time stands behind its width.
  return stage === "decay" ? decayEnd.x - attackEnd.x : releaseEnd.x - sustainEnd.x;
}

function levelAt(clientY: number, box: GraphBox, { top, base, height }: AdsrGeometry): number {
  const y = Number.isFinite(clientY) && box.height > 0 ? ((clientY - box.top) / box.height) * height : 0;
  // In the normal graph the top is 16 and the base 204, so y = 110 gives 1 - 94 / 188 = 0.5.
  // Places above or below the graph stop at 1 and 0.
  return clamp01(1 - (y - top) / (base - top));
}

/** Nothing for a key that doesn't move the handle. */
export function adsrAfterKey(
  handle: AdsrHandle,
  values: AdsrValues,
  { key, shiftKey }: { readonly key: string; readonly shiftKey: boolean },
): AdsrChange | undefined {
  const step = shiftKey ? 0.01 : 0.04;
  const stage = STAGES[handle];
  const moveTime = (by: number): AdsrChange => {
    // Starts from the current time's position, so a key moves as far for a short time as for a
    // long one.
    const position = clamp01(envelopeTimeToPosition(stage, values[`${stage}Ms`]) + by);
    return { [stage]: envelopeFractionFromPosition(stage, position) };
  };
  // The corner before the release moves to the right when the release becomes shorter.
  const right = handle === "sustain" ? -step : step;
  if (key === "ArrowRight") return moveTime(right);
  if (key === "ArrowLeft") return moveTime(-right);
  if (handle === "attack") return undefined;
  if (key === "ArrowUp") return { sustain: clamp01(values.sustain + step) };
  if (key === "ArrowDown") return { sustain: clamp01(values.sustain - step) };
  return undefined;
}

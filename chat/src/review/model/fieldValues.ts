/*
 * Turns the raw value of a changed field into the text a reader sees, and lists how two sets of
 * automation points differ. `formatFieldValue` settles absent values and booleans itself, passes
 * numbers and arrays to helpers that choose by key, and treats the rest as text. Points are
 * compared as formatted text rather than as raw data, so a difference that the formatting hides
 * yields no entry. Both paths name positions through `formatBarBeatLabel`, and nothing is kept
 * between calls.
 */
import { formatPresetLabel } from "@corvane/editors/instruments";
import { parseMeterInfo } from "@corvane/midi-shared";
import { faderPositionToDbRaw, formatDbLabel, formatPanLabel } from "@corvane/page/project/read";
import { isRecord, SYNTH_MOD_DESTINATIONS } from "@corvane/sound-catalog";
import type { EntityNames } from "./changeGroups.ts";
import { isBlankText } from "./clipPreviews.ts";
import { fieldLabel } from "./fieldLabels.ts";

export type EntityKind = "track" | "clip" | "automation_lane" | "project";

/** What one automation point was and is. */
export interface PointDiff {
  /** `"Bar 2 · beat 3"` */
  readonly timeLabel: string;
  readonly before: string;
  readonly after: string;
}

export interface ValueContext {
  readonly names: EntityNames;
  readonly meter?: string;
}

export const NO_VALUE = "—";

/**
 * The ending must match with its capital letter: -3 under `gainDb` reads "-3 dB". Only the unit is
 * added, the value isn't converted.
 */
const UNIT_ENDINGS = [
  [/Beats?$/, "beats"],
  [/Db$/, "dB"],
  [/Seconds$/, "s"],
  [/Ms$/, "ms"],
  [/Hz$/, "Hz"],
] as const;

/** The kind is that of the entity whose own field it is; null further down, where a "volume" may be anything. */
export function formatFieldValue(
  value: unknown,
  key: string,
  kind: EntityKind | null,
  { names, meter }: ValueContext,
): string {
  // Tests for absence, not falsiness, so that 0, false and "" still get their own wording below.
  if (value === undefined || value === null) return NO_VALUE;
  if (typeof value === "boolean") return value ? "On" : "Off";
  if (typeof value === "number") return formatNumber(value, key, kind);
  if (Array.isArray(value)) return formatList(value, key, meter);
  if (key === "trackId") return names.get(`track:${value}`) ?? "Track";
  // `JSON.stringify` returns undefined for a function or a symbol, hence the second fallback.
  const text = typeof value === "string" ? value : (JSON.stringify(value) ?? "");
  if (key === "presetId" || key === "instrumentId") return formatPresetLabel(text) || "None";
  return text || "Empty";
}

const TRACK_COLOR_NAMES = ["Grey", "Red", "Orange", "Yellow", "Turquoise", "Blue", "Purple", "Green"];

function formatNumber(value: number, key: string, kind: EntityKind | null): string {
  // Volume and pan are read this way only as the track's own fields; with a null kind they fall
  // through to the plain number.
  if (kind === "track" && key === "volume") return `${formatDbLabel(faderPositionToDbRaw(value))} dB`;
  if (kind === "track" && key === "pan") return value === 0 ? "Center" : formatPanLabel(value);
  const number = rounded(value, 3);
  if (key === "tempo" || key === "bpm") return `${number} BPM`;
  if (key === "orderIndex") return String(number + 1);
  // An index past the eight names is counted from 1, like `orderIndex`: 8 reads "9".
  if (key === "colorIndex") return TRACK_COLOR_NAMES[number] ?? String(number + 1);
  const unit = UNIT_ENDINGS.find(([ending]) => ending.test(key))?.[1];
  return unit ? `${number} ${unit}` : String(number);
}

function formatList(items: readonly unknown[], key: string, meter?: string): string {
  if (key === "points") return items.map((item) => formatPoint(item, meter)).join("\n") || "No points";
  if (key === "modMatrix") return items.map(formatModulation).join("\n") || "None";
  if (key === "insertOrder") return items.map((kind) => fieldLabel(String(kind))).join(" → ") || "None";
  // `every` holds for an empty list, which therefore reads "None". A single object among the items
  // sends the whole list to JSON.
  const isPlain = items.every((item) => typeof item === "string" || typeof item === "number");
  return isPlain ? items.join(" → ") || "None" : JSON.stringify(items);
}

/** `"LFO 1 → Filter Cutoff: 0.5"` */
function formatModulation(route: unknown): string {
  const { source, target, depth } = isRecord(route) ? route : {};
  const destination = SYNTH_MOD_DESTINATIONS.find(({ id }) => id === target)?.title ?? fieldLabel(String(target));
  return `${fieldLabel(String(source))} → ${destination}: ${typeof depth === "number" ? rounded(depth, 3) : NO_VALUE}`;
}

function formatPoint(point: unknown, meter?: string): string {
  if (!isRecord(point)) return String(point);
  if (typeof point.timeBeats !== "number") return JSON.stringify(point);
  const curve = point.curveToNext ? ` (${point.curveToNext})` : "";
  return `${formatBarBeatLabel(point.timeBeats, meter)}: ${point.value}${curve}`;
}

/** `"Bar 2"`, `"Bar 2 · beat 3.5"` */
export function formatBarBeatLabel(beats: number, meter = "4/4"): string {
  const { absoluteUnitsPerBar, absoluteUnitPerFeltBeat } = parseMeterInfo(meter);
  // A position that sums of thirds have put a hair before the bar line stands on it.
  const bar = Math.floor(beats / absoluteUnitsPerBar + 1e-9);
  // Beats count from 1 within the bar. With 4 units per bar and 1 per felt beat, position 6 lies
  // in bar index 1 with 2 units left over, which gives "Bar 2 · beat 3".
  const beat = rounded((beats - bar * absoluteUnitsPerBar) / absoluteUnitPerFeltBeat + 1, 2);
  return beat === 1 ? `Bar ${bar + 1}` : `Bar ${bar + 1} · beat ${beat}`;
}

export function automationPointDiffs(before: unknown, after: unknown, meter?: string): readonly PointDiff[] {
  const [old, next] = [pointTexts(before), pointTexts(after)];
  // Points are matched by their exact time, so a point moved from 4 to 5 gives two entries: one
  // that ends in `NO_VALUE` and one that starts from it.
  const times = [...new Set([...old.keys(), ...next.keys()])].sort((one, other) => one - other);
  return times.flatMap((time) => {
    const [was, is] = [old.get(time) ?? NO_VALUE, next.get(time) ?? NO_VALUE];
    return was === is ? [] : { timeLabel: formatBarBeatLabel(time, meter), before: was, after: is };
  });
}

/** By time; of several points at one time, the last holds. */
function pointTexts(points: unknown): ReadonlyMap<number, string> {
  const texts = new Map<number, string>();
  for (const point of Array.isArray(points) ? points : []) {
    if (isRecord(point) && typeof point.timeBeats === "number") texts.set(point.timeBeats, pointText(point));
  }
  return texts;
}

function pointText({ value, curveToNext }: Record<string, unknown>): string {
  // Rounding makes 0.50001 and 0.50002 the same text, so such a change isn't listed.
  const text = typeof value === "number" ? String(rounded(value, 3)) : isBlankText(value) ? NO_VALUE : String(value);
  // A linear curve goes unmentioned, which makes it equal to a point that names no curve.
  return typeof curveToNext === "string" && curveToNext !== "linear" ? `${text} ${curveToNext}` : text;
}

/**
 * `Number` drops the trailing zeros of `toFixed`, and adding 0 turns a -0 left by rounding into 0.
 */
const rounded = (value: number, decimals: number): number => Number(value.toFixed(decimals)) + 0;
